import { randomUUID } from 'node:crypto'
import type { Delivery, PublishReceipt, PublishSubmission } from '../../../shared/publishing/delivery.ts'
import type { DraftContent } from '../../../shared/publishing/draft.ts'
import type { LateCheckResult } from '../../../shared/publishing/operations.ts'
import { usesApi } from '../../../shared/publishing/prepared-page.ts'
import type { BridgeSubmission, PageReview, RefusedSend, UploadTaskStatus } from './api-operations.ts'
import { unprepared, unsent } from './attempt-archive.ts'
import { servicesOf, serviceValues } from './evidence.ts'
import { endManualWatch, watchManualPublication } from './manual-publication.ts'
import { bindLook, notPassed, preparing } from './page-look.ts'
import { type ApiPage, connect, findServices, isLoggedOut, type MirrorMessages, type Ready } from './page-services.ts'
import { type PersonStop, strangerStop, waitForLogin, whoIsThere } from './person.ts'
import type { PublishPage, PublishRun } from './publish-run.ts'
import type { VerificationState } from './publish-verification.ts'
import {
  approvedApiReviewToken,
  type FilledPage,
  mountedApiReviewReady,
  needsPublishReview,
  tooLate,
} from './review.ts'
import { confirmPublication, isRefused, isSettled, submitOnce, unconfirmed } from './send-once.ts'
import { refusedByPage, unread } from './transient-failure.ts'
import { isForUser } from './user-words.ts'
import { sourceFile } from './work-file.ts'

// Publishes through the services of the platform's own page: the page signs and sends, we tell it what and read small
// receipts. A platform is one `ApiRoute`.

export type { ApiPage } from './page-services.ts'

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
  /** Why a draft can't go this way; said at once, before a window opens. */
  draftIssues(draft: DraftContent): string[]
  /** The draft holds something that only the form can say. */
  needsForm?(draft: DraftContent): boolean
  /** Uploads what the post needs, as far as it isn't there yet. */
  media(api: ApiPage): Promise<Media>
  /** Has the page write the post. Names what will be sent, for the record and for the page. */
  build(api: ApiPage, media: Media): Promise<object>
  /** How the page shows the post that its services have written. Where it does, the user looks at it there. */
  shown?(run: PublishRun): Promise<FilledPage>
  /** What `build` has named, as the delivery's records tell it: what the user has approved is not built again. */
  built?(delivery: Delivery): object
  probe(run: PublishRun): Promise<VerificationState>
  /** What names the new post, if this record proves that there is one: of the same file, sent in the same way. */
  accepts(record: BridgeSubmission, submission: PublishSubmission): Partial<PublishReceipt> | undefined
  /** Why the platform has not taken it, when this record proves that. Any other answer leaves open whether it is there. */
  refuses?(record: BridgeSubmission): Refusal | undefined
  /** Reads what came of a post long after; without it, the record of the page that sent it. */
  late?: LateRead
}

export interface Refusal {
  /** For the user. */
  message: string
  /** What it lacks can be chosen in the page's form: there it goes on. */
  byForm?: boolean
}

export interface LateRead {
  /** It needs no window that is still open: it reads the platform's own list, in one of its own. */
  alone?: true
  read(run: PublishRun, submission: PublishSubmission): Promise<BridgeSubmission | null | undefined>
}

export interface ApiMessages extends MirrorMessages {
  preparing: string
  login: string
  /** `stage` is the part that the page lacks, or empty. */
  notReady(stage: string): string
  waiting?(stage: string): string
  uploading(kind: string, percent: number): string
  uploadFailed(failure: { kind: string } & UploadTaskStatus): string
  uploadLate: string
  sourceChanged: string
  /** The user wants to look first, and the page has to be filled for that. */
  review: string
  /** The user can look at the page. */
  ready?: string
  sending: string
  otherAttempt: string
  published: string
  scheduled(time: string): string
  unknown(reason: string, code?: number): string
  late: string
}

export async function publishByApi<Media>(run: PublishRun, route: ApiRoute<Media>): Promise<void> {
  endManualWatch(run.delivery.id)
  try {
    await publish(run, route)
  } catch (error) {
    if (!(await isLoggedOut(run, route))) throw error
    await stopForLogin(run, { message: route.messages.login })
  }
  const { delivery, page } = run
  if (page) await watchManualPublication(run, page, servicesOf(delivery).uid ?? '')
}

async function stopForLogin(run: PublishRun, stop: PersonStop, signs?: { verification: boolean }): Promise<void> {
  run.loginLost(signs)
  run.update(waitForLogin(stop))
  await run.page?.show()
}

async function publish<Media>(run: PublishRun, route: ApiRoute<Media>): Promise<void> {
  const { messages } = route
  const { platform } = run.delivery
  sourceFile(run, messages.sourceChanged)
  const page = await open(run, route)
  const found = await findServices(run, route, page)
  const login = { message: messages.login }
  if (!found) return stopForLogin(run, login)
  const state = await route.probe(run).catch(() => undefined)
  if (state?.verificationRequired) return stopForLogin(run, login, { verification: true })
  const stop = await personStop(run, found, login)
  if (stop) return stopForLogin(run, stop)
  run.update(serviceValues(platform, { uid: found.uid }))
  const api = connect(run, route, page, found)

  // What the user has approved is sent as it stands: nothing is uploaded or written again.
  const approved = approvedApiReviewToken(run.delivery, page.id)
  const named = approved ? (route.built?.(run.delivery) ?? {}) : await prepare(api, route)
  if (!(await isLookedAt(api, route, approved))) return
  sourceFile(run, messages.sourceChanged)
  const late = tooLate(run.delivery)
  if (late) return run.update(late)
  await run.guard()
  await send(api, route, named, approved)
}

/** The services tell an id; where nobody has told one before, the page has to say the name. */
async function personStop(run: PublishRun, { uid, name }: Ready, login: PersonStop): Promise<PersonStop | undefined> {
  const { person, account } = run
  const isKnown = person.id ? person.id === uid : !person.name
  const said = name || (isKnown ? account.platformName || '' : undefined)
  const seen = said === undefined ? await whoIsThere(run) : { loggedIn: true, loggedOut: false, name: said }
  if (seen?.loggedOut || seen?.verificationRequired) return login
  return strangerStop(run, seen && { ...seen, platformUserId: uid })
}

async function prepare<Media>(api: ApiPage, route: ApiRoute<Media>): Promise<object> {
  api.run.update({ status: 'uploading' })
  const media = await preparing(route.label, 'media', route.media(api))
  return preparing(route.label, 'content', route.build(api, media))
}

async function open<Media>(run: PublishRun, { messages, uploadPage }: ApiRoute<Media>): Promise<PublishPage> {
  const url = new URL(uploadPage, run.site.origin).href
  const known = run.page
  const page = await run.openPage(url)
  const { platform, workId, uploadSession, uploadWorkId } = run.delivery
  const isOurs = uploadSession === page.id && uploadWorkId === workId && usesApi(run.delivery)
  run.update({
    status: 'preparing',
    uploadSession: page.id,
    uploadWorkId: workId,
    ...serviceValues(platform, { mode: 'api', stage: 'init' }),
    message: messages.preparing,
  })
  page.resetMirrors()
  // A page that was used for anything else, or in vain, keeps what it was given.
  await page.navigate(url, { force: known !== undefined && !isOurs })
  return page
}

/** False when the user has to look at something first. */
async function isLookedAt<Media>(api: ApiPage, route: ApiRoute<Media>, approved: string): Promise<boolean> {
  const { run, ask } = api
  const { messages, shown, label } = route
  if (!approved && !needsPublishReview(run.delivery)) return true
  const prepareAnew = (message: string) => {
    run.update({ status: 'review', ...unprepared, message })
    return false
  }
  if (!shown) return prepareAnew(messages.review)
  const asked = bindLook(run, shown, expectedToken => ask<PageReview>('review', { expectedToken }), approved)
  const look = await preparing(label, 'page', asked)
  if ('missing' in look) {
    const asChanged = approved && '。要按页面上现在的内容发布，请直接点平台页面上的发布按钮'
    return prepareAnew(notPassed(label, look.missing) + asChanged)
  }
  if (!approved)
    run.update({ status: 'review', ...mountedApiReviewReady(run.delivery, look.token), message: messages.ready })
  return approved !== ''
}

async function send<Media>(api: ApiPage, route: ApiRoute<Media>, named: object, approved: string): Promise<void> {
  const { run, page, uid, tell } = api
  const { messages, label } = route
  const { platform } = run.delivery
  const submission: PublishSubmission = { attemptId: randomUUID(), ...named, uid, startedAt: Date.now() }
  const { attemptId, startedAt } = submission
  const sent = await run.critical(() => {
    run.assertCanSubmit()
    // Without this on disk nothing leaves.
    run.update({
      status: 'submitting',
      publicationConfirmation: { phase: 'sending', attemptId, startedAt },
      ...serviceValues(platform, { stage: 'submit', submission }),
      message: messages.sending,
    })
    const argument = { ...named, attemptId, ...(approved && { reviewToken: approved }) }
    return submitOnce(run, page, () => tell<BridgeSubmission | RefusedSend>('submit', argument))
  })
  if (isRefused(sent)) {
    const message = sent.message ?? `${label}发布页面已变化，请重新准备并检查后发布`
    return run.update({ ...unsent(run.delivery, 'guard-rejected-before-send'), message })
  }

  const { record, receipt, refusal } = await confirm(api, route, submission, 'submissionUncertain' in sent)
  if (receipt) {
    run.update({
      status: 'published',
      ...serviceValues(platform, { stage: 'published', receipt: receiptOf(submission, receipt) }),
      message: publishedMessage(run.delivery, messages),
    })
    return run.closePage()
  }
  if (isSettled(run)) return
  const result: BridgeSubmission = { ...record, sent: true, attemptId, phase: 'unknown', confirmationExpired: true }
  run.update(serviceValues(platform, { result }))
  if (refusal) {
    const { message, byForm } = refusal
    const way = byForm && { reviewTransport: 'native' as const }
    return run.update({ ...unsent(run.delivery, 'refused-by-platform'), ...way, message })
  }
  const reason = [record?.message, record?.error].find(isForUser) ?? '未收到明确回执'
  run.update(unconfirmed(run.delivery, messages.unknown(reason, record?.code)))
}

function receiptOf({ startedAt: _, ...attempt }: PublishSubmission, receipt: Partial<PublishReceipt>): PublishReceipt {
  return { ...receipt, ...attempt, confirmedAt: Date.now() }
}

interface Outcome {
  record?: BridgeSubmission
  receipt?: Partial<PublishReceipt>
  refusal?: Refusal
}

/** Reads the page's own record of this attempt until it proves a post, or that there is none. */
async function confirm<Media>(
  { run, page, ask }: ApiPage,
  route: ApiRoute<Media>,
  submission: PublishSubmission,
  uncertain: boolean,
): Promise<Outcome> {
  let record: BridgeSubmission | undefined
  let told = false
  const outcome = await confirmPublication<Outcome>(run, page, {
    label: route.label,
    every: 3000,
    look: async () => {
      const read = await ask<BridgeSubmission | null>('result')
      // After a send without an answer the page may have nothing to tell yet.
      if (read ? read.attemptId !== submission.attemptId : !uncertain) throw new Error(route.messages.otherAttempt)
      record = read ?? undefined
      const receipt = record && route.accepts(record, submission)
      const refusal = record && !receipt ? route.refuses?.(record) : undefined
      if (receipt || refusal) return { answer: { receipt, refusal } }
      if (!told && run.delivery.status === 'submitting') run.update(confirming(submission))
      told = true
      // However the page looks by now, its record tells of the post.
      const page = await route.probe(run).catch(error => {
        if (!refusedByPage(error)) throw error
      })
      return { page: page || undefined }
    },
  })
  return { ...outcome, record }
}

const confirming = ({ attemptId, startedAt }: PublishSubmission): Partial<Delivery> => ({
  publicationConfirmation: { phase: 'confirming', attemptId, startedAt },
  message: '平台处理中，正在自动确认结果，请勿重复提交',
})

function publishedMessage({ draft }: Delivery, messages: ApiMessages): string {
  const { scheduleAt } = draft.settings
  return scheduleAt ? messages.scheduled(new Date(scheduleAt).toLocaleString('zh-CN')) : messages.published
}

/** Looks once more for a post that was sent without getting its answer. It sends nothing. */
export async function checkByApi<Media>(run: PublishRun, route: ApiRoute<Media>): Promise<LateCheckResult> {
  const { delivery, page } = run
  const { submission } = servicesOf(delivery)
  if (delivery.status === 'published') return { published: true }
  const here = page?.open && page.id === delivery.uploadSession && delivery.uploadWorkId === delivery.workId
  if (delivery.status !== 'unknown' || !submission || !(here || route.late?.alone))
    return { published: false, reason: 'manual' }
  const read = route.late ?? ownRecord(route)
  const record = await read.read(run, submission).catch(unread)
  if (record === 'unread' || record === undefined) return { published: false, reason: record ?? 'manual' }
  const receipt = record?.attemptId === submission.attemptId ? route.accepts(record, submission) : undefined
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

/** What the page that sent it has noted. */
const ownRecord = <Media>({ bridge }: ApiRoute<Media>): LateRead => ({
  read: ({ page, delivery }, { attemptId: _, startedAt: __, ...session }) =>
    page!.call<BridgeSubmission | null>(bridge, { ...session, op: 'result', jobId: delivery.id }, { readOnly: true }),
})
