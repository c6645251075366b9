/*
 * Runs a body of model work under a charge carried by its async context, so that calls deep inside
 * find it without being handed it. The first inference has the operation admitted, and later ones
 * join that admission. How a call ended becomes a row on the task, and the rows are summed into
 * the completion sent after the body. The phase on the task goes from admitting to running,
 * completing and settled, or to terminal when the server says that the operation is over.
 */
import { AsyncLocalStorage } from 'node:async_hooks'
import type { BillingCapability } from '../../shared/account/billing.ts'
import type {
  InferenceRecord,
  LocalBilling,
  LocalOperationAdmission,
  LocalOperationCompletion,
  LocalOperationRecord,
} from '../../shared/tasks/local-billing.ts'
import type { CallContext, Task } from '../../shared/tasks/task.ts'
import type { Account } from '../account/account.ts'
import { hash, stable } from '../base/digest.ts'
import type { LocalMetering } from '../models/local-execution.ts'
import type { ChargedRecord } from '../models/scope.ts'
import { fingerprint } from '../tasks/local-routing.ts'

// Work on this machine is paid like work in the cloud: admitted before its first model call, settled once after it. Every
// step is on the task before the server hears of it, so that after a crash the same step is told again, and never another.

const SERVICE = '/api/vocaret/local/operations'
/**
 * A call with a new key beyond 140 still runs but leaves no row; a repeated key still replaces its
 * own.
 */
const MOST_CALLS = 140

/**
 * With localPartial set, run doesn't settle the operation, whether the body succeeds or fails.
 */
type Charged = ChargedRecord & Pick<Task, 'localBilling' | 'media' | 'outputId'> & { localPartial?: boolean }

/** Whose work is charged. */
export interface ChargeOwner {
  readonly device: string
  capabilityOf(task: ChargedRecord): BillingCapability | undefined
  /** Fails while this machine can't do the work. */
  prepareInference(task: ChargedRecord): Promise<void>
  save(): Promise<void>
}

/** The charge of the running body. */
interface Charge {
  task: Charged
  capability: BillingCapability
  admitted: boolean
  /** How each model call ended; one that is still open counts as unknown. */
  ends: Map<string, InferenceRecord['state']>
  assertCurrent(): void
  begin(): Promise<void>
}

const charges = new AsyncLocalStorage<Charge>()

export interface Usage {
  prompt_tokens?: number
  completion_tokens?: number
  total_tokens?: number
}

export interface LocalCharging extends LocalMetering {
  /**
   * One call of a model. Its key names it among the calls of its task, so that a repeated one counts once. The task may be
   * a part of the one that is charged.
   */
  inference<T extends { usage?: Usage }>(
    task: Pick<Task, 'id'>,
    key: string,
    model: string,
    call: () => Promise<T>,
  ): Promise<T>
}

export const localCharging = (owner: ChargeOwner): LocalCharging => ({
  async run(account, task: Charged, body, callContext) {
    const capability = owner.capabilityOf(task)
    // A nested run of the same capability joins the outer charge, so that the work isn't admitted
    // twice.
    if (!capability || charges.getStore()?.capability === capability) return body()
    const charge = open(owner, account, task, capability, callContext)
    const value = await charges.run(charge, body).catch(async (error: Error) => {
      await noteFailure(owner, charge, error)
      // One call FAILED and another UNKNOWN leaves the operation open for a later run, unless the
      // error itself is definitive.
      const isSettled = charge.admitted && !task.localPartial && isOver(charge, error)
      if (isSettled) await complete(owner, account!, charge, error).catch(() => {}) // told again later
      throw error
    })
    // Read from the task, not from charge.admitted: a resumed body may find its results stored and
    // call no model, yet its operation still has to be settled.
    const isOpen = task.localBilling?.phase === 'running' || task.localBilling?.phase === 'completing'
    if (isOpen && !task.localPartial) await complete(owner, account!, charge)
    return value
  },
  current: () => charges.getStore(),
  inScope: () => !!charges.getStore(),

  async inference({ id }, key, model, call) {
    const charge = charges.getStore()
    if (!charge) throw new Error('缺少本机创作计费上下文，已阻止模型调用')
    // Calls after the first get the finished admission and skip the checks in admit, so the
    // account is checked here too.
    charge.assertCurrent()
    await charge.begin()
    // The id is that of the task passed in, so two parts using the same key still get separate
    // rows.
    const request_key = hash(stable({ task: id, key }))
    // Set before the call starts, so that a body failing beside an open call finds UNKNOWN and
    // isn't settled too early.
    charge.ends.set(request_key, 'UNKNOWN')
    const started = Date.now()
    const note = async (state: InferenceRecord['state'], usage?: Usage) => {
      charge.ends.set(request_key, state)
      const row = { model: model.slice(0, 160), ...tokens(usage), elapsed_ms: Date.now() - started, state }
      keep(charge.task.localBilling!, { request_key, ...row })
      await owner.save()
    }
    try {
      const answer = await call()
      // An answer without usage is noted with zero tokens, whereas a failed call gets no token
      // fields.
      await note('SUCCEEDED', answer.usage ?? {})
      return answer
    } catch (error) {
      await note(isDefinitive(error) ? 'FAILED' : 'UNKNOWN')
      throw error
    }
  },
})

async function noteFailure(owner: ChargeOwner, { task: { localBilling } }: Charge, { message }: Error): Promise<void> {
  if (!localBilling || localBilling.phase === 'settled') return
  localBilling.lastError = message.slice(0, 500)
  await owner.save()
}

const tokens = (usage?: Usage) =>
  usage && {
    input_tokens: usage.prompt_tokens ?? 0,
    output_tokens: usage.completion_tokens ?? 0,
    total_tokens: usage.total_tokens ?? 0,
  }

/**
 * A repeated key overwrites its row in place, so a call that failed and then succeeded enters the
 * token sums once, with the later figures.
 */
function keep(billing: LocalBilling, row: InferenceRecord): void {
  const rows = (billing.requests ??= [])
  const at = rows.findIndex(({ request_key }) => request_key === row.request_key)
  if (at >= 0) rows[at] = row
  else if (rows.length < MOST_CALLS) rows.push(row)
}

/** Marks a failure after which trying the same again is of no use. */
export const definitive = (message: string): Error =>
  Object.assign(new Error(message), { code: 'LOCAL_INFERENCE_FAILED', localDefinitive: true })

/**
 * The mark may sit on an inner error that was wrapped, so the causes are followed. The bound of
 * eight levels also ends a chain that loops.
 */
function isDefinitive(error: unknown): boolean {
  for (let cause = error, level = 0; cause && level < 8; cause = (cause as Error).cause, level++) {
    if ((cause as { localDefinitive?: boolean }).localDefinitive) return true
  }
  return false
}

/** Has a failed run come to an end that is certain? What may still bring a result stays open. */
const isOver = ({ ends }: Charge, error: unknown): boolean =>
  isDefinitive(error) || (ends.size > 0 && ![...ends.values()].includes('UNKNOWN'))

type CallContextOf = (task: ChargedRecord) => Promise<CallContext>

/**
 * Fails before the body starts when nobody is signed in or the task belongs to another account.
 * Otherwise it ties the task to this user; admission waits for begin.
 */
function open(
  owner: ChargeOwner,
  account: Account | undefined,
  task: Charged,
  capability: BillingCapability,
  callContext: CallContextOf,
): Charge {
  if (!account) throw new Error('缺少创作计费账号，已阻止模型调用')
  const user = account.token ? account.user : null
  if (!user) throw new Error('请先登录岚音')
  if (task.billingOwner && task.billingOwner !== user.id) throw new Error('请使用原账号继续任务')
  task.billingOwner = user.id
  let admission: Promise<void> | undefined
  const charge: Charge = {
    task,
    capability,
    admitted: false,
    ends: new Map(),
    assertCurrent: account.guard('账号已变化，请使用原账号继续任务'),
    // Parallel first calls share one promise, so the operation is ordered once. A failed admission
    // is cleared, and the next call tries anew instead of getting the old error.
    begin() {
      admission ??= admit(owner, account, charge, callContext).catch(error => {
        admission = undefined
        throw error
      })
      return admission
    },
  }
  return charge
}

/**
 * Has the operation admitted, or picks up one that an earlier run left on the task. The account
 * may change during a wait, hence the repeated checks.
 */
async function admit(owner: ChargeOwner, account: Account, charge: Charge, callContext: CallContextOf): Promise<void> {
  const { task, capability, assertCurrent } = charge
  assertCurrent()
  await owner.prepareInference(task)
  assertCurrent()
  let record: LocalOperationRecord | undefined
  if (task.localBilling) {
    const { request } = task.localBilling
    const now = { device_id: owner.device, request_key: task.id, capability, input_hash: inputHash(task) }
    // A payload edited since the first admission gives another input_hash and stops here, before a
    // model runs under the old one.
    if (Object.entries(now).some(([name, value]) => request[name as keyof typeof now] !== value))
      throw new Error('原操作内容或设备已变化，已阻止模型调用')
    // An operation that the server doesn't know gives undefined, and order then sends the stored
    // request again.
    record = await lookUp(account, request)
  } else {
    const request = await describe(owner, account, task, capability, callContext)
    task.localBilling = { phase: 'admitting', request, startedAt: Date.now(), requests: [] }
    await owner.save()
  }
  record ??= await order(owner, account, task, task.localBilling)
  assertCurrent()
  accept(task.localBilling, record)
  // Saved before the refusal below, so that a later run sees the phase terminal and doesn't try to
  // settle the operation.
  task.localBilling.phase = record.terminal ? 'terminal' : 'running'
  await owner.save()
  await account.refreshBalance().catch(() => {}) // the accepted record stands
  assertCurrent()
  if (record.terminal || !record.execution_allowed)
    throw Object.assign(new Error('原操作已结束；仅可读取已保存结果，请勿重复执行'), {
      code: 'LOCAL_OPERATION_TERMINAL',
    })
  charge.admitted = true
}

/** Has an operation admitted. An answer that got lost is looked up; the key stays the same whatever happens. */
async function order(
  owner: ChargeOwner,
  account: Account,
  task: Charged,
  { request }: LocalBilling,
): Promise<LocalOperationRecord> {
  try {
    return await account.request(SERVICE, request)
  } catch (error) {
    let known: LocalOperationRecord | undefined
    try {
      // The request may have arrived although its answer was lost. If the lookup fails as well,
      // the first error is thrown and the stored request stays for the next try.
      known = await lookUp(account, request)
    } catch {
      throw error
    }
    if (known) return known
    // Reached only when the server doesn't know the operation, so no admitted one is dropped. The
    // billingContext has to go too, because describe prefers its priceVersion to the current one.
    if ((error as { code?: string }).code === 'VOCARET_PRICE_CONFLICT') {
      delete task.localBilling // the next try is described by the prices of its own time
      delete task.billingContext
      await owner.save()
      await account.refresh().then(account.onChanged, () => {})
    }
    throw error
  }
}

const NOT_FOUND = new Set<unknown>([404, 'NOT_FOUND', 'VOCARET_OPERATION_NOT_FOUND'])

/** What the server knows of an operation; nothing when it never heard of it. */
async function lookUp(
  account: Account,
  { request_key, device_id }: Pick<LocalOperationAdmission, 'request_key' | 'device_id'>,
): Promise<LocalOperationRecord | undefined> {
  try {
    return await account.request(`${SERVICE}/${request_key}?device_id=${encodeURIComponent(device_id)}`)
  } catch (error) {
    // An outage must not pass for an unknown operation, so other errors are thrown on.
    const { status, code } = error as { status?: number; code?: string }
    if (NOT_FOUND.has(status) || NOT_FOUND.has(code)) return undefined
    throw error
  }
}

/** Keeps a record that speaks of this very operation. */
function accept(billing: LocalBilling, record: LocalOperationRecord): void {
  // Checked before the record is stored, so a mismatch leaves the last accepted response in place.
  // The first accepted record fixes the operation_id for later ones.
  for (const name of ['request_key', 'device_id', 'capability'] as const)
    if (record[name] !== billing.request[name]) throw new Error(`操作计费回执不匹配：${name}`)
  if (billing.response && billing.response.operation_id !== record.operation_id)
    throw new Error('原操作编号已变化，已阻止模型调用')
  billing.response = record
}

const inputHash = ({ operation, payload }: ChargedRecord) => fingerprint(operation, payload)

const isVersion = (version: unknown): version is number => Number.isSafeInteger(version) && (version as number) >= 1

/**
 * Builds the admission request and keeps its basis in billingContext. Values already there win:
 * with an earlier priceVersion of 7 and current prices at 8, the request still says 7.
 */
async function describe(
  owner: ChargeOwner,
  account: Account,
  task: Charged,
  capability: BillingCapability,
  callContext: CallContextOf,
): Promise<LocalOperationAdmission> {
  const { payload, operation, billingContext: earlier } = task
  if (!isVersion(account.prices?.version)) await account.refresh()
  const version = earlier?.priceVersion ?? account.prices?.version
  if (!isVersion(version)) throw new Error('计费规则未加载，请联网同步后再生成')
  const source = operation === 'talk' || operation === 'align' ? payload.speechId : payload.mainId
  const text = earlier?.speechText ?? (capability === 'SPEECH' ? payload.text : undefined)
  const speech = text && {
    speechText: text,
    pronunciationVersion: earlier?.pronunciationVersion ?? payload.pronunciationVersion,
  }
  task.callContext ??= await callContext(task)
  const sourceKey = earlier?.sourceKey ?? source
  task.billingContext = { ...earlier, capability, priceVersion: version, sourceKey, ...speech }
  return {
    device_id: owner.device,
    request_key: task.id,
    capability,
    price_version: version,
    source_key: sourceKey,
    duration: payload.duration ?? task.sourceSeconds,
    asset_units: payload.assetUnits,
    ...(speech && { speech_text: speech.speechText, pronunciation_version: speech.pronunciationVersion }),
    input_hash: inputHash(task),
    context: task.callContext,
  }
}

const UNSETTLED = '生成结果已保留，扣费回执待同步；请继续原任务'

/** Tells the server how an operation ended, with the same words however often it takes. */
async function complete(
  owner: ChargeOwner,
  account: Account,
  { task, capability, assertCurrent }: Charge,
  error?: Error,
): Promise<void> {
  const billing = task.localBilling!
  assertCurrent()
  // A stored completion is sent unchanged. Built anew it would differ at least in elapsed_ms:
  // 60,000 after one minute, 120,000 after two.
  const completion =
    billing.phase === 'completing' && billing.completion
      ? billing.completion
      : completionOf(task, billing, capability, error)
  Object.assign(billing, { phase: 'completing', completion })
  await owner.save()
  const unsettled = (cause?: unknown) =>
    Object.assign(new Error(UNSETTLED, { cause }), { code: 'LOCAL_SETTLEMENT_UNKNOWN' })
  // If the answer is lost, a lookup may still bring the record. If that finds nothing or fails,
  // the caller gets LOCAL_SETTLEMENT_UNKNOWN with the first cause, and the phase stays completing.
  const record = await account
    .request<LocalOperationRecord>(`${SERVICE}/complete`, completion)
    .catch(async cause => (await lookUp(account, billing.request).catch(() => undefined)) ?? Promise.reject(cause))
    .catch(cause => Promise.reject(unsettled(cause)))
  assertCurrent()
  accept(billing, record)
  if (!record.terminal) throw unsettled()
  billing.phase = 'settled'
  task.billing = { ...record, settled: true }
  await owner.save()
  await account.refreshBalance().catch(() => {})
}

function completionOf(
  task: Charged,
  { request, requests = [], startedAt = Date.now() }: LocalBilling,
  capability: BillingCapability,
  error?: Error,
): LocalOperationCompletion {
  // Rows without token counts add 0: 120, none and 80 give 200.
  const sum = (name: 'input_tokens' | 'output_tokens' | 'total_tokens') =>
    requests.reduce((total, row) => total + (Number(row[name]) || 0), 0)
  const { outputId, media, plan } = task
  const alignment = 'alignment' in task ? task.alignment : undefined
  return {
    device_id: request.device_id,
    request_key: task.id,
    status: error ? 'FAILED' : 'SUCCEEDED',
    elapsed_ms: Date.now() - startedAt,
    ...(media?.duration && { actual_seconds: media.duration }),
    usage: {
      input_tokens: sum('input_tokens'),
      output_tokens: sum('output_tokens'),
      total_tokens: sum('total_tokens'),
    },
    model: requests.at(-1)?.model,
    ...(capability === 'MOTION' && { motion_fallback: !!plan?.generatedArtworkFallback }),
    result_hash: hash(stable({ outputId, alignment, requests: requests.map(({ request_key }) => request_key) })),
    requests,
    ...(error && { error: error.message.slice(0, 500) }),
  }
}
