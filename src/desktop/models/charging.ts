import { type BillingCapability, paidWork } from '../../shared/account/billing.ts'
import type { StoredState } from '../../shared/page-state.ts'
import type { Billing } from '../../shared/tasks/task.ts'
import type { Account } from '../account/account.ts'
import { describeOperation } from './admission.ts'
import { callContext } from './call-context.ts'
import { type ChargedRecord, current, currentCharge, runCharged } from './scope.ts'

// Each paid operation is admitted before its first model call and settled after its last one. "Pending" is on disk
// before a byte leaves, so that neither a crash nor a lost answer ever loses a charge or makes a second one.

/** Whose work is charged, and by which rules. The engine is one. */
export interface ChargedOwner {
  readonly account?: Account
  readonly kinds: { [operation: string]: { capability?(payload: object): BillingCapability | undefined } | undefined }
  /** What the page has named. */
  pageState?(): Promise<StoredState | null>
  save(): Promise<void>
}

/** The charge that the running body belongs to. */
export interface Charge {
  readonly key: string
  readonly capability: BillingCapability
  readonly materialKey?: string
  /** Admits the operation at the account server: once, however many calls wait for it. */
  begin(): Promise<void>
  assertCurrent(): void
  /** Resolves when the charge is on disk as pending; only then may a model call be sent. */
  markUsed(): Promise<void>
  isUsed(): boolean
}

const ACCOUNT_CHANGED = '账号已变化，请使用原账号继续任务'
const REFUSALS = new Set<unknown>(['INSUFFICIENT_BALANCE', 'VOCARET_PRICE_CONFLICT'])

/** Runs a task's body and settles what it used. An empty body only settles what an earlier run left open. */
export async function runTask<T>(owner: ChargedOwner, task: ChargedRecord, body: () => Promise<T>): Promise<T> {
  const { account } = owner
  const capability = owner.kinds[task.operation]?.capability?.(task.payload)
  if (capability === 'AVATAR_VIDEO') return body()
  const here = current()
  if (here?.executionMode === 'local')
    return here.manager.metering.run(account, task, body, record => readCallContext(owner, record))
  if (!account || !capability || paidWork[capability].chargedElsewhere) return body()

  const outer = currentCharge()
  if (outer?.capability === capability) return keepUnsent(task, outer, body)

  const charge = openCharge(owner, account, task, capability)
  const outcome = await runCharged(charge, () => keepUnsent(task, charge, body)).then(
    value => ({ value }),
    (error: unknown) => ({ error }),
  )
  if (charge.isUsed() || task.billing?.pending) {
    const settled = await settle(owner, account, task, charge)
    if (!settled && !('error' in outcome)) throw new Error('生成结果已保留，积分结算待核对。请保留原任务，勿重复生成')
  }
  if ('error' in outcome) throw outcome.error
  return outcome.value
}

/** A run that was refused before anything was sent leaves its task as unsubmitted as it was. */
async function keepUnsent<T>(task: ChargedRecord, charge: Charge, body: () => Promise<T>): Promise<T> {
  const { submitted, remoteId } = task
  try {
    return await body()
  } catch (error) {
    const refused = REFUSALS.has((error as { code?: unknown }).code)
    // an id that came back in this run belongs to work that goes on, whatever was refused after it
    if (!charge.isUsed() || (refused && task.remoteId === remoteId)) Object.assign(task, { submitted, remoteId })
    throw error
  }
}

function openCharge(owner: ChargedOwner, account: Account, task: ChargedRecord, capability: BillingCapability): Charge {
  const user = account.token ? account.user : null
  if (!user) throw new Error('请先登录岚音口播')
  if (task.billingOwner && task.billingOwner !== user.id) {
    if (task.billing) throw new Error('此任务属于其他账号，请使用原账号继续')
    delete task.billingContext // nothing was sent yet: whoever tries next does so by prices of their own
  }
  task.billingOwner = user.id
  const assertCurrent = account.guard(ACCOUNT_CHANGED)
  let used = false
  let admission: Promise<void> | undefined
  return {
    key: task.id,
    capability,
    assertCurrent,
    isUsed: () => used,
    begin: () => (admission ??= admit(owner, account, task, capability, assertCurrent)),
    async markUsed() {
      if (used && task.billing?.pending) return
      task.billing = { ...task.billing, pending: true }
      await owner.save()
      used = true
    },
  }
}

async function admit(
  owner: ChargedOwner,
  account: Account,
  task: ChargedRecord,
  capability: BillingCapability,
  assertCurrent: () => void,
): Promise<void> {
  assertCurrent()
  if (!hasVersion(account.prices)) await account.refresh()
  const catalog = account.prices
  if (!hasVersion(catalog)) throw new Error('计费规则未加载，请刷新账号后再生成')
  task.callContext ??= await readCallContext(owner, task)
  const earlier = task.billingContext
  const { admission, remembered } = describeOperation(task, capability, { catalog, access: account.access })
  task.billingContext = remembered
  await owner.save()
  assertCurrent()
  try {
    await account.request('/api/vocaret/operations', admission)
  } catch (error) {
    if ((error as { code?: string }).code === 'VOCARET_PRICE_CONFLICT' && !earlier) {
      delete task.billingContext // the next attempt is described by the prices of its own time
      await owner.save()
      await showAccount(account)
    }
    throw error
  }
}

const hasVersion = (catalog: Account['prices']): catalog is { version: number } =>
  Number.isSafeInteger(catalog?.version) && catalog!.version! >= 1

/** Is a storyboard all that has come, or can come, of a render that was to have graphics of its own? */
const lacksGraphics = ({ plan, needsNewCall }: ChargedRecord): boolean =>
  !!plan?.generatedArtworkFallback || (!!needsNewCall && !plan?.generatedArtwork?.validated)

/** Asks the account server to close the operation, and keeps its answer; false leaves the charge pending. */
async function settle(owner: ChargedOwner, account: Account, task: ChargedRecord, charge: Charge): Promise<boolean> {
  try {
    charge.assertCurrent()
    const completion = { request_key: task.id, motion_fallback: charge.capability === 'MOTION' && lacksGraphics(task) }
    const receipt = await account.request<Billing | undefined>('/api/vocaret/operations/complete', completion)
    charge.assertCurrent()
    if (!receipt) throw new Error('账号服务暂不可用，请稍后重试')
    task.billing = receipt
    await owner.save()
  } catch (error) {
    task.billing = { pending: true, message: (error as Error).message }
    await owner.save()
    return false
  }
  await showAccount(account)
  return true
}

/** Tells the page the new balance and prices. What can't be read now is read later: it changes nothing of a charge. */
const showAccount = (account: Account): Promise<void> =>
  account.refresh().then(
    snapshot => account.onChanged(snapshot),
    () => {},
  )

/** The account server keeps an operation open: the service has a model call of it. */
export class StillOpen extends Error {
  constructor() {
    super('原任务仍待核对，没有重新提交')
  }
}

/** Closes an operation of which the service never received a model call. Only then may the work be sent anew. */
export async function cancelUnsubmitted(account: Account | undefined, task: ChargedRecord): Promise<unknown> {
  const user = account?.token ? account.user : null
  if (!account || !user || (task.billingOwner && task.billingOwner !== user.id))
    throw new Error('请使用原账号核对这条任务')
  const assertCurrent = account.guard(ACCOUNT_CHANGED)
  const answer = await account.request<{ cancelled?: boolean; safe_to_retry?: boolean; request_key?: string }>(
    '/api/vocaret/operations/cancel-unsubmitted',
    { request_key: task.id },
  )
  assertCurrent()
  if (answer?.cancelled !== true || answer.safe_to_retry !== true || answer.request_key !== task.id)
    throw new StillOpen()
  return answer
}

async function readCallContext(owner: ChargedOwner, task: ChargedRecord) {
  const page = await owner.pageState?.().catch(() => null) // names are a courtesy: no charge waits for them
  return callContext(task, page ?? {})
}
