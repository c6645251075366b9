import { randomUUID } from 'node:crypto'
import type { Delivery } from '../../../shared/publishing/delivery.ts'
import type { DraftContent } from '../../../shared/publishing/draft.ts'
import type { LateCheckResult } from '../../../shared/publishing/operations.ts'
import type { ApiRoute } from './api-publisher.ts'
import { unsent } from './attempt-archive.ts'
import { clickValues, hasSentPublication } from './evidence.ts'
import { giveVideo, hasLostVideo, videoIssue } from './files.ts'
import { askServices, isAt, isLoggedOut, loadFromMirror, type MirrorMessages, unlessLate } from './page-services.ts'
import { PATIENCE, type PersonStop, strangerStop, waitForLogin, whoIsThere } from './person.ts'
import type { PublishPage, PublishRun, SeenIdentity } from './publish-run.ts'
import type { VerificationState } from './publish-verification.ts'
import {
  isPageConfirmed,
  isRightAsItStands,
  lookFirst,
  nativeReviewReady,
  needsPublishReview,
  reviewReadiness,
  tooLate,
} from './review.ts'
import { confirmPublication, isRefused, isSettled, submitOnce, unconfirmed } from './send-once.ts'
import { refusedByPage, unread } from './transient-failure.ts'
import { isForUser, tell } from './user-words.ts'
import { pause, waitFor } from './waiting.ts'
import { sourceFile } from './work-file.ts'

// Publishes through the form that the platform's page shows its users: file, text, settings, covers, and one click on
// its button. A platform is one `PageFlow`.

/** What every platform's upload page tells of itself. */
export interface UploadPageState extends VerificationState {
  login: boolean
  /** Places for a video. */
  fileCount: number
  publishButtonCount: number
  publishReady: boolean
  /** What the page says went wrong. */
  remoteError: string
  /** The video is still on its way, or being worked on. The form's own time begins after that. */
  uploading?: boolean
  /** One of the page's own scripts is missing. */
  loadFailed?: boolean
  /** The delivery whose post the page says is there. */
  successFor: string
}

/** What is the platform's own on this way. */
export interface PageFlow<State extends UploadPageState> {
  label: string
  /** Where its page for posts is. */
  uploadPage: string
  /** How long the form may take until it can be sent, and how often it is looked at. */
  form: { limit: number; every: number }
  messages: PageMessages
  /** What the form can't say of a draft; said at once, before a window opens. */
  draftIssues?(draft: DraftContent): string[]
  /** Looks without changing anything, and marks the controls anew. */
  probe(run: PublishRun): Promise<State>
  over?: Cards<State>
  /** The input that waits for the video. */
  videoInput(state: State): string | undefined
  /** How far it is with the video that it was given, for the user. */
  progress?(state: State): string
  /** The video is taken, and the form is there. */
  isForm(state: State): boolean
  /** Each makes a part of the form what the draft asks for. Nothing to do when it is; answers what it couldn't do. */
  steps: ((run: PublishRun, page: PublishPage) => Promise<string[]>)[]
  /** The form says exactly what the draft says. */
  hasText(state: State, delivery: Delivery): boolean
  /** What else on the form is not as the draft has it. */
  issues(run: PublishRun, state: State): string[]
  /**
   * Makes sure of the video, watches for the outcome and clicks, in one go. What it throws says that nothing was clicked.
   * `seen` is the form as it was looked at last.
   */
  click(run: PublishRun, page: PublishPage, seen: State): Promise<unknown>
  /** Another sign that the post is there. `before` is how the page looked before the click. */
  showsSuccess?(state: State, before: State): boolean
  /** Where the platform's own list tells of a post that its page has said nothing of. */
  list?: OwnList<State>
}

/** The account's posts, read in a window of its own. */
export interface OwnList<State> {
  /** What is there before the click, for the record that is kept of it. */
  note(run: PublishRun): Promise<object>
  /** By which the post will be found there: what stands on the form as it is sent. */
  words(state: State): object
  /** The post is there, and it can be no other. */
  holds(run: PublishRun): Promise<boolean>
}

/** What may lie over the form and is none of its business: surveys, guides for newcomers. */
export interface Cards<State> {
  /** Names the one that the page shows, or nothing. */
  find(state: State): string
  close(page: PublishPage): Promise<unknown>
  /** What the user is told when a card stays. */
  stuck(card: string): string
}

export interface PageMessages extends MirrorMessages {
  preparing: string
  login: string
  uploading: string
  remoteError(text: string): string
  foreignForm: string
  late: string
  /** The video has not arrived in all its time. */
  uploadLate?: string
  /** The video is up, and the form is filled in; then it is, and the page has to agree. */
  filling?: string
  filled?: string
  ready: string
  sourceChanged: string
  otherUpload: string
  notReady: string
  sending: string
  /** The platform's own list is asked for the post. */
  listing?: string
  published: string
  noReceipt: string
  /** The page has said why it doesn't take the post: then nobody waits any longer. Without this its word isn't final. */
  refused?(text: string): string
}

/** What the services of the same page tell: who is there, which its text may not say. */
type Services = ApiRoute<unknown>

/** `anew` when the page has been used by its own services before: then it starts afresh. */
export async function publishByPage<State extends UploadPageState>(
  run: PublishRun,
  flow: PageFlow<State>,
  services: Services,
  options: { anew: boolean },
): Promise<void> {
  try {
    await publish(run, flow, services, options)
  } catch (error) {
    if (!(await isLoggedOut(run, services))) throw inWords(run, flow, error as Error)
    run.loginLost()
    run.update(waitForLogin({ message: flow.messages.login }))
  }
}

/** What a script says of a page that it doesn't know is nothing for the user. What was sent has other words. */
const inWords = <State extends UploadPageState>(run: PublishRun, { messages }: PageFlow<State>, cause: Error) =>
  isForUser(cause.message) || hasSentPublication(run.delivery) ? cause : new Error(messages.notReady, { cause })

async function publish<State extends UploadPageState>(
  run: PublishRun,
  flow: PageFlow<State>,
  services: Services,
  { anew }: { anew: boolean },
): Promise<void> {
  const { messages } = flow
  const known = run.page
  const url = new URL(flow.uploadPage, run.site.origin).href
  const page = await run.openPage(url)
  const held = holdsUpload(run, page) ? await findUpload(run, flow, page) : 'failed'
  const uploaded = held === 'there'
  // Whoever had the page before them may have sent what stood there.
  if (held === 'gone') run.update(lookFirst(run.delivery))
  sourceFile(run, messages.sourceChanged)
  const fresh = !uploaded && { uploadSession: undefined, reviewApprovedSession: '' }
  run.update({ status: 'preparing', verificationInterrupted: false, ...fresh, message: messages.preparing })
  if (!uploaded) {
    page.resetMirrors()
    await page.navigate(url, { force: anew || known !== undefined })
  }
  if (await fillForm(run, flow, services, page, uploaded)) await submit(run, flow, services, page)
}

/** An upload that failed is no upload: the next run begins a new one. A cover can fail without its video. */
const isLost = ({ remoteError }: UploadPageState) => remoteError.includes('上传失败') && !remoteError.includes('封面')

const FORM = { every: 1000, limit: 10_000 }

/** What became of an upload in this window: the user may have gone on to other pages since. */
async function findUpload<State extends UploadPageState>(run: PublishRun, flow: PageFlow<State>, page: PublishPage) {
  if (await hasLostVideo(run, page)) return 'gone'
  const found = await waitFor(run, FORM, async () => {
    const state = await flow.probe(run).catch(() => undefined)
    if (!state) return
    return isLost(state) ? 'failed' : (state.uploading || flow.isForm(state)) && !hangs(run, state) && 'there'
  })
  return found ?? 'gone'
}

/** Where the page doesn't say whether it is still uploading: what can't be sent after all that time never will be. */
const hangs = ({ delivery }: PublishRun, { uploading, publishReady }: UploadPageState): boolean =>
  uploading === undefined &&
  !publishReady &&
  !isPageConfirmed(delivery) &&
  Date.now() - (delivery.uploadBegunAt ?? Number.POSITIVE_INFINITY) > UPLOAD_LIMIT

const holdsUpload = ({ delivery }: PublishRun, page: PublishPage) =>
  delivery.uploadSession === page.id && delivery.uploadWorkId === delivery.workId

/** What keeps the account from publishing, as far as the page itself says. */
async function loginLost<State extends UploadPageState>(
  run: PublishRun,
  { uploadPage }: PageFlow<State>,
  page: PublishPage,
  { login, verificationRequired }: Pick<State, 'login' | 'verificationRequired'>,
): Promise<boolean> {
  if (login || verificationRequired) return endLogin(run, { loggedOut: login, verificationRequired })
  if (isAt(page, uploadPage)) return false
  // It has led away: nobody but the account can tell why.
  const identity = await run.identity().catch(() => undefined)
  return identity !== undefined && endLogin(run, identity)
}

type Signs = Partial<Pick<SeenIdentity, 'loggedOut' | 'verificationRequired' | 'loginConflict'>>

function endLogin(run: PublishRun, { loggedOut, verificationRequired, loginConflict }: Signs): boolean {
  if (!loggedOut && !verificationRequired && !loginConflict) return false
  run.loginLost({ verification: verificationRequired, unconfirmed: !loggedOut && loginConflict })
  return true
}

/** Asked before the upload and before the click, as some platforms are asked in a window of their own. */
async function personStop(run: PublishRun, services: Services, message: string): Promise<PersonStop | undefined> {
  const seen = await whoIsThere(run)
  if (seen && endLogin(run, seen)) return { message }
  const platformUserId = seen?.platformUserId ?? (await findId(run, services))
  const stop = strangerStop(run, seen && { ...seen, platformUserId })
  if (stop) run.loginLost({ unconfirmed: true })
  return stop
}

/** Only somebody who has an id can be told by it: then it is worth waiting for. */
async function findId(run: PublishRun, services: Services): Promise<string | undefined> {
  const limit = run.person.id ? PATIENCE.limit : 0
  const found = await waitFor(run, { ...PATIENCE, limit }, async () => {
    const answer = await askServices(run, services)
    return answer.ready && answer
  })
  return found?.uid
}

const RELOADED = '平台页面已重新加载，请继续准备'
/** Cards that come back however often they are closed. */
const MOST_TRIES = 3
const UPLOAD_LIMIT = 15 * 60_000

/** A form on its way to what the draft says. */
interface Filling<State extends UploadPageState> {
  run: PublishRun
  flow: PageFlow<State>
  services: Services
  page: PublishPage
  uploaded: boolean
  /** When the form should be there, which counts anew while the video is on its way. */
  end: number
  /** When that should have arrived. */
  latest: number
  /** How often each card has been closed. */
  closed: Map<string, number>
  /** How the page looks, and since when. */
  look: { said: string; since: number }
  isLoginOver(): Promise<boolean>
}

/** The user has to do something before it goes on: to log in, or to look at what is said. */
type Halt = { login: PersonStop } | { review: string }

/** Uploads and fills in until the form could be sent. Not so when the user has to do something first. */
async function fillForm<State extends UploadPageState>(
  run: PublishRun,
  flow: PageFlow<State>,
  services: Services,
  page: PublishPage,
  held: boolean,
): Promise<boolean> {
  const { form, messages, uploadPage } = flow
  const filling: Filling<State> = {
    run,
    flow,
    services,
    page,
    uploaded: held,
    closed: new Map(),
    look: { said: '', since: 0 },
    end: run.now() + (isPageConfirmed(run.delivery) ? FORM : form).limit,
    latest: run.now() + UPLOAD_LIMIT,
    isLoginOver: loginWatch(run, services),
  }
  let next: 'ready' | Halt | undefined
  while (!next && run.now() < filling.end) {
    next = await goOn(filling)
    if (!next) await pause(run, form.every)
  }
  if (next === 'ready') return true
  let halt = next ?? { review: messages.late }
  if ('review' in halt && (await isLoggedOut(run, services))) {
    run.loginLost()
    halt = { login: { message: messages.login } }
  }
  if ('review' in halt) run.update({ status: 'review', message: halt.review })
  else {
    // What was on its way went with the page.
    if (!held && !isAt(page, uploadPage)) run.update({ uploadSession: undefined })
    run.update(waitForLogin(halt.login))
  }
  return false
}

/** A page may stay as it is when the login is over, and one that still loads look as if it were: so it is asked twice. */
function loginWatch(run: PublishRun, services: Services): () => Promise<boolean> {
  let next = run.now() + PATIENCE.limit
  let isOut = false
  return async () => {
    if (run.now() < next) return false
    next = run.now() + PATIENCE.limit
    const answer = await askServices(run, services)
    const wasOut = isOut
    isOut = !answer.ready && answer.login === true
    return wasOut && isOut && endLogin(run, { loggedOut: true })
  }
}

/** A page that has not become what we know in this time, and where nothing changes any more, never will. */
const STANDS_STILL = 30_000

function standsStill<State extends UploadPageState>({ run, look }: Filling<State>, state: State | Error): boolean {
  const said = state instanceof Error ? state.message : JSON.stringify(state)
  if (look.said !== said) Object.assign(look, { said, since: run.now() })
  return run.now() - look.since >= STANDS_STILL
}

/** Looks at the page once and does what is next there. Without an answer it has to be looked at again. */
async function goOn<State extends UploadPageState>(filling: Filling<State>): Promise<'ready' | Halt | undefined> {
  const { run, flow, page, uploaded } = filling
  const { messages, over } = flow
  if (!page.open) throw new Error('平台窗口已关闭')
  const login = { login: { message: messages.login } }
  const state = await flow.probe(run).catch((error: Error) => error)
  const isRead = !(state instanceof Error)
  if (await loginLost(run, flow, page, isRead ? state : NOTHING_SAID)) return login
  if (await filling.isLoginOver()) return login
  const isStuck = standsStill(filling, state)
  if (!isRead) {
    if (isStuck && refusedByPage(state)) throw state
    return
  }
  if (LOGGED_OUT.test(state.remoteError) && endLogin(run, { loggedOut: true })) return login
  if (state.remoteError) {
    if (isLost(state)) run.update({ uploadSession: undefined })
    return { review: messages.remoteError(state.remoteError.slice(0, 150)) }
  }
  if (state.loadFailed) return void (await loadFromMirror(run, page, flow.uploadPage, messages))
  const card = over?.find(state)
  if (card) return closeCard(filling, over!, card)
  if (uploaded && (await hasLostVideo(run, page))) return { review: RELOADED }
  const input = uploaded ? undefined : flow.videoInput(state)
  if (input) return upload(filling, input)
  if (uploaded && state.uploading) return waitForUpload(filling, state)
  if (!flow.isForm(state)) return isStuck ? { review: unknownPage(filling, state) } : undefined
  if (!uploaded) return { review: messages.foreignForm }
  const next = await unlessLate(fillIn(filling)).catch((error: Error) => error)
  // A page that loads anew while it is filled in holds nothing of what was asked for, whatever it then lacks.
  if (next && next !== 'ready' && (await hasLostVideo(run, page))) return { review: RELOADED }
  if (next instanceof Error) throw next
  return next ?? (isStuck && state.publishButtonCount !== 1 ? { review: messages.notReady } : undefined)
}

function unknownPage<State extends UploadPageState>({ flow, uploaded }: Filling<State>, { fileCount }: State): string {
  if (uploaded) return flow.messages.notReady
  return `${flow.label}${fileCount ? '出现多个' : '未找到'}视频上传入口，请检查发布画面后继续`
}

async function closeCard<State extends UploadPageState>(
  { page, closed }: Filling<State>,
  over: Cards<State>,
  card: string,
): Promise<Halt | undefined> {
  const tried = closed.get(card) ?? 0
  if (tried === MOST_TRIES) return { review: over.stuck(card) }
  closed.set(card, tried + 1)
  await over.close(page)
}

async function upload<State extends UploadPageState>(
  filling: Filling<State>,
  input: string,
): Promise<Halt | undefined> {
  const { run, services, page } = filling
  const { messages } = filling.flow
  const stranger = await personStop(run, services, messages.login)
  if (stranger) return { login: stranger }
  run.update({ status: 'uploading', message: messages.uploading })
  await giveVideo(run, page, input, messages.sourceChanged)
  run.update({ uploadSession: page.id, uploadWorkId: run.delivery.workId, uploadBegunAt: Date.now() })
  filling.uploaded = true
}

function waitForUpload<State extends UploadPageState>(filling: Filling<State>, state: State): Halt | undefined {
  const { run, flow, latest } = filling
  filling.end = run.now() + flow.form.limit
  if (run.now() < latest) return void tell(run, flow.progress?.(state), { status: 'uploading' })
  run.update({ uploadSession: undefined }) // it hangs: the next run begins a new one
  return { review: flow.messages.uploadLate ?? flow.messages.late }
}

/** What was under way fails before the page itself notices. */
const LOGGED_OUT = /未登录|请先登录|重新登录|登录.*(失效|过期)/
const NOTHING_SAID = { login: false, verificationRequired: false }

/** What is there already is left alone, so it can be done once more. */
async function fillIn<State extends UploadPageState>({
  run,
  flow,
  page,
}: Filling<State>): Promise<'ready' | Halt | undefined> {
  const issues: string[] = []
  const { filling, filled: done } = flow.messages
  if (run.delivery.message !== done) tell(run, filling, { status: 'preparing' })
  const isConfirmed = isPageConfirmed(run.delivery)
  if (!isConfirmed) for (const step of flow.steps) issues.push(...(await step(run, page)))
  const filled = await flow.probe(run)
  issues.push(...(await videoIssue(run, page, flow.label)), ...(isConfirmed ? [] : flow.issues(run, filled)))
  if (issues.length) return { review: [...new Set(issues)].join('；') }
  if (filled.publishReady) return 'ready'
  tell(run, done, { status: 'preparing' })
}

/** What on the form isn't as it is to be sent. */
function differences<State extends UploadPageState>(run: PublishRun, flow: PageFlow<State>, state: State): string[] {
  if (isRightAsItStands(run.delivery)) return []
  return [...(flow.hasText(state, run.delivery) ? [] : [flow.messages.notReady]), ...flow.issues(run, state)]
}

/** The form, if it says what it should and could be sent. */
async function readyForm<State extends UploadPageState>(run: PublishRun, flow: PageFlow<State>, page: PublishPage) {
  const state = await flow.probe(run)
  if (!reviewReadiness({ ...state, content: true, media: true }).ready) throw new Error(flow.messages.notReady)
  const issues = [...(await videoIssue(run, page, flow.label)), ...differences(run, flow, state)]
  if (issues.length) throw new Error(issues.join('；'))
  sourceFile(run, flow.messages.sourceChanged)
  return state
}

const CHANGED =
  '平台页面上的内容和这里的不一样，还没有发布。要按页面上的内容发布，请再次确认，并勾选“我已检查平台页面的封面、话题和发布设置”'

/** The only place that clicks. */
async function submit<State extends UploadPageState>(
  run: PublishRun,
  flow: PageFlow<State>,
  services: Services,
  page: PublishPage,
) {
  const { messages } = flow
  const { platform } = run.delivery
  await run.guard()
  run.update({ preparedForReview: false, reviewSurfaceSession: '' })
  if (!holdsUpload(run, page)) throw new Error(messages.otherUpload)
  const look = (message: string) => run.update({ status: 'review', ...nativeReviewReady(run.delivery), message })
  if (isPageConfirmed(run.delivery) && differences(run, flow, await flow.probe(run)).length) return look(CHANGED)
  await readyForm(run, flow, page)
  if (needsPublishReview(run.delivery)) return look(messages.ready)

  const stranger = await personStop(run, services, messages.login)
  if (stranger) return run.update(waitForLogin(stranger))
  // Time has passed: since the user looked at the form, and while that was asked.
  const noted = await flow.list?.note(run)
  const before = await readyForm(run, flow, page)
  const late = tooLate(run.delivery)
  if (late) return run.update(late)
  run.assertCanSubmit()
  const click = { attemptId: randomUUID(), startedAt: Date.now(), ...noted, ...flow.list?.words(before) }
  // Without this on disk nothing is clicked.
  run.update({ status: 'submitting', ...clickValues(platform, click), message: messages.sending })
  const clicked = await submitOnce(run, page, async () => void (await flow.click(run, page, before)))
  if (isRefused(clicked)) {
    const message = clicked.message ?? messages.notReady
    return run.update({ ...unsent(run.delivery, 'guard-rejected-before-send'), message })
  }
  const outcome = await confirmPublication<{ refused?: string }>(run, page, {
    label: flow.label,
    every: flow.form.every,
    look: async () => {
      const state = await flow.probe(run)
      const isThere = state.successFor === run.delivery.id || flow.showsSuccess?.(state, before)
      const refused = state.remoteError && messages.refused?.(state.remoteError.slice(0, 150))
      return { answer: isThere ? {} : refused ? { refused } : undefined, page: state }
    },
  })
  // Whatever the list holds is another one.
  if (page.refused && !isSettled(run)) run.update(clickValues(platform, { ...click, refused: true }))
  const published = outcome !== undefined && !outcome.refused
  if (published || (await isListed(run, flow))) {
    run.update({ status: 'published', ...proof(run, published), message: messages.published })
    await run.closePage()
  } else if (!isSettled(run)) {
    const why = page.refusal && `（${flow.label}提示：${page.refusal}）`
    run.update(unconfirmed(run.delivery, outcome?.refused ?? `${messages.noReceipt}${why || ''}`))
  }
}

/** What said that the post of this attempt is there. */
const proof = ({ delivery }: PublishRun, byPage: boolean): Partial<Delivery> => ({
  publishReceipt: {
    attemptId: delivery.publishAttempt?.attemptId,
    confirmedAt: Date.now(),
    signal: byPage ? 'page' : 'list',
  },
})

async function isListed<State extends UploadPageState>(run: PublishRun, { list, messages }: PageFlow<State>) {
  if (!list || isSettled(run)) return false
  tell(run, messages.listing)
  return list.holds(run)
}

/** Looks once more at the page that was clicked. It clicks nothing. */
export async function checkByPage<State extends UploadPageState>(
  run: PublishRun,
  flow: PageFlow<State>,
): Promise<LateCheckResult> {
  const { delivery, page } = run
  if (delivery.status === 'published') return { published: true }
  if (delivery.status !== 'unknown' || !(page?.open || flow.list)) return { published: false, reason: 'manual' }
  const state = page?.open ? await flow.probe(run).catch(unread) : undefined
  const isSeen = state !== undefined && state !== 'unread' && state.successFor === delivery.id
  const found = isSeen || (await flow.list?.holds(run))
  if (!found && state === 'unread') return { published: false, reason: state }
  if (!found || run.stopped || run.delivery.status !== 'unknown') return { published: false, reason: 'pending' }
  const message = '平台迟到的发布回执已确认，公开展示以平台审核结果为准'
  run.update({ status: 'published', ...proof(run, isSeen), message })
  await run.closePage()
  return { published: true }
}
