import { randomUUID } from 'node:crypto'
import { basename } from 'node:path'
import type { Delivery, PublishReceipt, PublishSubmission } from '../../../shared/publishing/delivery.ts'
import type { DraftContent } from '../../../shared/publishing/draft.ts'
import type { LateCheckResult } from '../../../shared/publishing/operations.ts'
import * as schedule from '../../../shared/publishing/schedule.ts'
import type { ApiReadiness, BridgeSubmission, ChosenFile, UploadTaskStatus } from './api-operations.ts'
import { hasSentPublication, servicesOf, serviceValues } from './evidence.ts'
import { endManualWatch, watchManualPublication } from './manual-publication.ts'
import type { PublishPage, PublishRun } from './publish-run.ts'
import type { VerificationState } from './publish-verification.ts'
import { needsPublishReview } from './review.ts'
import { confirmPublication, isSettled, submitOnce, unconfirmed } from './send-once.ts'
import { waitFor } from './waiting.ts'
import { sourceFile, stampOf } from './work-file.ts'

// Publishes through the services of the platform's own page: the page signs and sends, we tell it what and read small
// receipts. A platform is one `ApiRoute`.

/** What is the platform's own on this way. */
export interface ApiRoute<Media> {
  label: string
  /** Where its page for posts is. */
  uploadPage: string
  /** The script that reaches the page's services. */
  bridge: string
  /** How long the page may take until its services are there, and how often it is asked. */
  ready: { limit: number; every: number }
  messages: ApiMessages
  draftIssues(draft: DraftContent): string[]
  /** Uploads what the post needs, as far as it isn't there yet. */
  media(api: ApiPage): Promise<Media>
  /** Has the page write the post. Names what will be sent, for the record and for the page. */
  build(api: ApiPage, media: Media): Promise<Record<string, string>>
  probe(run: PublishRun): Promise<VerificationState>
  /** The platform's id of the new post, if this record proves that there is one. */
  accepts(record: BridgeSubmission): Partial<PublishReceipt> | undefined
}

export interface ApiMessages {
  preparing: string
  login: string
  notReady: string
  uploading(kind: string, percent: number): string
  uploadFailed(code: string): string
  uploadLate: string
  sourceChanged: string
  review: string
  sending: string
  otherAttempt: string
  published: string
  scheduled(time: string): string
  unknown(reason: string): string
  late: string
}

/** The page's services, for one delivery and the person whom the page has seen. */
export interface ApiPage {
  readonly run: PublishRun
  readonly uid: string
  /** What only asks may do so while the account has to wait. */
  ask<Answer>(op: string, argument?: object): Promise<Answer>
  tell<Answer>(op: string, argument?: object): Promise<Answer>
  /** Sends a file up and answers the platform's receipt for it. */
  upload<Receipt>(kind: string, file: string): Promise<Receipt>
}

const UPLOAD = { every: 1000, limit: 15 * 60_000 }

export async function publishByApi<Media>(run: PublishRun, route: ApiRoute<Media>): Promise<void> {
  const issues = route.draftIssues(run.delivery.draft)
  if (issues.length) return run.update({ status: 'review', message: issues.join('；') })
  endManualWatch(run.delivery.id)
  try {
    await publish(run, route)
  } catch (error) {
    // Without a login the page fails in many ways.
    const isLoggedOut = !hasSentPublication(run.delivery) && (await askServices(run, route)).login
    if (!isLoggedOut) throw error
    await stopForLogin(run, route)
  }
  const { delivery, page } = run
  if (page) await watchManualPublication(run, page, servicesOf(delivery).uid ?? '')
}

interface Readiness {
  uid?: string
  login?: boolean
  failure?: unknown
}

/** Whether the page's services are there, and for whom. */
async function askServices<Media>(run: PublishRun, { bridge }: ApiRoute<Media>): Promise<Readiness> {
  const argument = { op: 'init', jobId: run.delivery.id, uid: servicesOf(run.delivery).uid }
  try {
    return await run.page!.call<ApiReadiness>(bridge, argument, { readOnly: true })
  } catch (failure) {
    // Without a login the page is another one, and has no such services.
    const identity = await run.identity().catch(() => undefined)
    return { login: identity?.loggedOut, failure }
  }
}

async function stopForLogin<Media>(run: PublishRun, { messages }: ApiRoute<Media>): Promise<void> {
  run.loginLost()
  run.update({ status: 'login_required', message: messages.login })
  await run.page?.show()
}

async function publish<Media>(run: PublishRun, route: ApiRoute<Media>): Promise<void> {
  const { messages } = route
  const { platform } = run.delivery
  sourceFile(run, messages.sourceChanged)
  const page = await open(run, route)
  const uid = await findServices(run, route)
  if (!uid) return
  run.update({ status: 'uploading', ...serviceValues(platform, { uid }) })
  const api = connect(run, route, page, uid)
  const media = await route.media(api)
  const named = await run.critical(() => {
    run.assertCanSubmit()
    return route.build(api, media)
  })

  const { delivery } = run
  if (needsPublishReview(delivery)) {
    const reason = { reviewReason: 'native_prepare', preparedForReview: false } as const
    return run.update({ status: 'review', ...reason, message: messages.review })
  }
  sourceFile(run, messages.sourceChanged)
  const late = schedule.issues(delivery.platform, delivery.draft.settings.scheduleAt)
  if (late.length) return run.update({ status: 'review', message: late.join('；') })
  await run.guard()
  await send(api, route, page, named)
}

async function open<Media>(run: PublishRun, { messages, uploadPage }: ApiRoute<Media>): Promise<PublishPage> {
  const url = new URL(uploadPage, run.site.origin).href
  const page = await run.openPage(url)
  const { platform, workId } = run.delivery
  run.update({
    status: 'preparing',
    uploadSession: page.id,
    uploadWorkId: workId,
    ...serviceValues(platform, { mode: 'api', stage: 'init' }),
    message: messages.preparing,
  })
  await page.navigate(url)
  return page
}

/** Waits for the page's services, and answers who is logged in. Without anybody, the user has to log in. */
async function findServices<Media>(run: PublishRun, route: ApiRoute<Media>): Promise<string | undefined> {
  let failure: unknown
  const found = await waitFor(run, route.ready, async () => {
    const answer = await askServices(run, route)
    failure = answer.failure ?? failure
    return (answer.uid || answer.login) && answer
  })
  if (!found) throw failure ?? new Error(route.messages.notReady)
  if (found.login) await stopForLogin(run, route)
  return found.uid
}

function connect<Media>(run: PublishRun, route: ApiRoute<Media>, page: PublishPage, uid: string): ApiPage {
  const { bridge } = route
  const { id: jobId } = run.delivery
  const call =
    (readOnly: boolean) =>
    <Answer>(op: string, argument: object = {}) =>
      page.call<Answer>(bridge, { ...argument, op, jobId, uid }, { readOnly })
  const [ask, tell] = [call(true), call(false)]
  return { run, uid, ask, tell, upload: (kind, file) => upload({ run, ask, tell }, route, page, kind, file) }
}

async function upload<Receipt, Media>(
  { run, ask, tell }: Pick<ApiPage, 'run' | 'ask' | 'tell'>,
  { messages }: ApiRoute<Media>,
  page: PublishPage,
  kind: string,
  file: string,
): Promise<Receipt> {
  const { size, mtime } = stampOf(file) ?? { size: 0, mtime: 0 }
  const { selector } = await tell<{ selector: string }>('file', { kind })
  await page.setFile(selector, file)
  const chosen: ChosenFile = { name: basename(file), size, mtime: Math.floor(mtime) }
  await tell('upload', { kind, ...chosen })
  const { platform } = run.delivery
  const done = await waitFor(run, UPLOAD, async () => {
    const task = await ask<UploadTaskStatus<Receipt>>('uploadStatus', { kind })
    if (task.phase === 'error') throw new Error(messages.uploadFailed(task.error ?? ''))
    if (task.phase === 'complete') return task
    const message = messages.uploading(kind, Math.round(task.progress))
    run.update({ ...serviceValues(platform, { stage: `upload_${kind}` }), message })
  })
  if (!done) throw new Error(messages.uploadLate)
  return done.result!
}

async function send<Media>(
  api: ApiPage,
  route: ApiRoute<Media>,
  page: PublishPage,
  named: Record<string, string>,
): Promise<void> {
  const { run, uid, tell } = api
  const { messages } = route
  const { platform } = run.delivery
  const submission: PublishSubmission = { attemptId: randomUUID(), ...named, uid, startedAt: Date.now() }
  const { attemptId } = submission
  const sent = await run.critical(() => {
    run.assertCanSubmit()
    // Without this on disk nothing leaves.
    run.update({
      status: 'submitting',
      publicationConfirmation: { phase: 'sending', attemptId, startedAt: submission.startedAt },
      ...serviceValues(platform, { stage: 'submit', submission }),
      message: messages.sending,
    })
    return submitOnce(run, page, () => tell<object>('submit', { ...named, attemptId }))
  })
  const uncertain = 'submissionUncertain' in sent
  const { record, receipt } = await confirm(api, route, page, submission, uncertain)
  if (receipt) {
    const { startedAt: _, ...attempt } = submission
    run.update({
      status: 'published',
      ...serviceValues(platform, {
        stage: 'published',
        receipt: { ...receipt, ...attempt, confirmedAt: Date.now() },
      }),
      message: publishedMessage(run.delivery, messages),
    })
    return run.closePage()
  }
  if (isSettled(run)) return
  const reason = record?.message || record?.error || '未收到明确回执'
  const result: BridgeSubmission = { ...record, sent: true, attemptId, phase: 'unknown', confirmationExpired: true }
  run.update({ ...unconfirmed(run.delivery, messages.unknown(reason)), ...serviceValues(platform, { result }) })
}

/** Reads the page's own record of this attempt until it proves a post. */
async function confirm<Media>(
  { run, ask }: ApiPage,
  route: ApiRoute<Media>,
  page: PublishPage,
  submission: PublishSubmission,
  uncertain: boolean,
): Promise<{ record?: BridgeSubmission; receipt?: Partial<PublishReceipt> }> {
  let record: BridgeSubmission | undefined
  let told = false
  const receipt = await confirmPublication(run, page, {
    label: route.label,
    every: 3000,
    look: async () => {
      const read = await ask<BridgeSubmission | null>('result')
      // After a send without an answer the page may have nothing to tell yet.
      if (read ? read.attemptId !== submission.attemptId : !uncertain) throw new Error(route.messages.otherAttempt)
      record = read ?? undefined
      const answer = record && route.accepts(record)
      if (answer) return { answer }
      if (!told && run.delivery.status === 'submitting') run.update(confirming(submission))
      told = true
      return { page: await route.probe(run) }
    },
  })
  return { record, receipt }
}

const confirming = ({ attemptId, startedAt }: PublishSubmission): Partial<Delivery> => ({
  publicationConfirmation: { phase: 'confirming', attemptId, startedAt },
  message: '平台处理中，正在自动确认结果，请勿重复提交',
})

function publishedMessage({ draft }: Delivery, messages: ApiMessages): string {
  const { scheduleAt } = draft.settings
  return scheduleAt ? messages.scheduled(new Date(scheduleAt).toLocaleString('zh-CN')) : messages.published
}

/** Looks once more into the window that sent a post without getting its answer. It sends nothing. */
export async function checkByApi<Media>(run: PublishRun, route: ApiRoute<Media>): Promise<LateCheckResult> {
  const { delivery, page } = run
  const { submission } = servicesOf(delivery)
  if (delivery.status === 'published') return { published: true }
  const here = page?.open && page.id === delivery.uploadSession && delivery.uploadWorkId === delivery.workId
  if (delivery.status !== 'unknown' || !submission || !here) return { published: false, reason: 'manual' }
  const { attemptId, uid } = submission
  const argument = { op: 'result', jobId: delivery.id, uid }
  const record = await page
    .call<BridgeSubmission | null>(route.bridge, argument, { readOnly: true })
    .catch(() => undefined)
  if (record === undefined) return { published: false, reason: 'manual' }
  const receipt = record?.attemptId === attemptId ? route.accepts(record) : undefined
  if (!record || !receipt || run.stopped || run.delivery.status !== 'unknown')
    return { published: false, reason: 'pending' }
  run.update({
    status: 'published',
    ...serviceValues(delivery.platform, {
      result: record,
      receipt: { ...submission, ...record, confirmedAt: Date.now() },
    }),
    message: route.messages.late,
  })
  await run.closePage()
  return { published: true }
}
