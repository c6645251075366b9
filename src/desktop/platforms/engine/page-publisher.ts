import type { Delivery } from '../../../shared/publishing/delivery.ts'
import type { LateCheckResult } from '../../../shared/publishing/operations.ts'
import type { PublishPage, PublishRun, SeenIdentity } from './publish-run.ts'
import type { VerificationState } from './publish-verification.ts'
import { nativeReviewReady, needsPublishReview, reviewReadiness } from './review.ts'
import { confirmPublication, isSettled, submitOnce, unconfirmed } from './send-once.ts'
import { pause } from './waiting.ts'
import { sourceFile } from './work-file.ts'

// Publishes through the form that the platform's page shows its users: file, text, settings, covers, and one click on
// its button. A platform is one `PageFlow`.

/** What every platform's upload page tells of itself. */
export interface UploadPageState extends VerificationState {
  login: boolean
  publishReady: boolean
  /** What the page says went wrong. */
  remoteError: string
}

export type LoginStop = 'login' | 'verification' | 'unknown'

/** What is the platform's own on this way. */
export interface PageFlow<State extends UploadPageState> {
  label: string
  /** Where its page for posts is. */
  uploadPage: string
  /** How long the form may take until it can be sent, and how often it is looked at. */
  form: { limit: number; every: number }
  messages: PageMessages
  /** Looks without changing anything, and marks the controls anew. */
  probe(run: PublishRun): Promise<State>
  /** What keeps the account from publishing. Without an identity nobody could tell who is logged in. */
  loginStop(run: PublishRun, state: State, identity: SeenIdentity | undefined): LoginStop | undefined
  /** The input that waits for the video. */
  videoInput(state: State): string | undefined
  /** The video is taken, and the form is there. */
  isForm(state: State): boolean
  /** Each makes a part of the form what the draft asks for. Nothing to do when it is; answers what it couldn't do. */
  steps: ((run: PublishRun, page: PublishPage) => Promise<string[]>)[]
  /** The form says exactly what the draft says. */
  hasText(state: State, delivery: Delivery): boolean
  /** What else on the form is not as the draft has it. */
  issues(run: PublishRun, state: State): string[]
  /** Watches for the outcome and clicks, in one go. */
  click(run: PublishRun, page: PublishPage): Promise<unknown>
  /** The page says that this post is there. `before` is how it looked before the click. */
  isPublished(state: State, delivery: Delivery, before?: State): boolean
}

export interface PageMessages {
  preparing: string
  login: string
  uploading: string
  remoteError(text: string): string
  foreignForm: string
  late: string
  ready: string
  sourceChanged: string
  otherUpload: string
  notReady: string
  sending: string
  published: string
  noReceipt: string
}

/** `anew` when the page has been used by its own services before: then it starts afresh. */
export async function publishByPage<State extends UploadPageState>(
  run: PublishRun,
  flow: PageFlow<State>,
  { anew }: { anew: boolean },
): Promise<void> {
  const { messages } = flow
  const known = run.page
  const url = new URL(flow.uploadPage, run.site.origin).href
  const page = await run.openPage(url)
  const uploaded = holdsUpload(run, page) && !(await flow.probe(run).then(isLost, () => false))
  sourceFile(run, messages.sourceChanged)
  run.update({ status: 'preparing', verificationInterrupted: false, message: messages.preparing })
  if (!uploaded) await page.navigate(url, { force: anew || known !== undefined })
  if (await fillForm(run, flow, page, uploaded)) await submit(run, flow, page)
}

/** An upload that failed is no upload: the next run begins a new one. */
const isLost = ({ remoteError }: UploadPageState) => remoteError.includes('上传失败')

const holdsUpload = ({ delivery }: PublishRun, page: PublishPage) =>
  delivery.uploadSession === page.id && delivery.uploadWorkId === delivery.workId

async function stopsForLogin<State extends UploadPageState>(
  run: PublishRun,
  flow: PageFlow<State>,
  state: State,
): Promise<boolean> {
  const identity = await run.identity().catch(() => undefined)
  const stop = flow.loginStop(run, state, identity)
  if (!stop) {
    if (identity?.loggedIn && !holdsUpload(run, run.page!)) run.rememberLogin(identity)
    return false
  }
  run.loginLost({ verification: stop === 'verification', unconfirmed: stop === 'unknown' })
  run.update({ status: 'login_required', message: flow.messages.login })
  return true
}

/** Uploads and fills in until the form could be sent. Not so when the user has to do something first. */
async function fillForm<State extends UploadPageState>(
  run: PublishRun,
  flow: PageFlow<State>,
  page: PublishPage,
  held: boolean,
): Promise<boolean> {
  const { form, messages } = flow
  const stop = (message: string) => {
    run.update({ status: 'review', message })
    return false
  }
  let uploaded = held
  const end = run.now() + form.limit
  for (; run.now() < end; await pause(run, form.every)) {
    if (!page.open) throw new Error('平台窗口已关闭')
    const state = await flow.probe(run).catch(() => undefined)
    if (!state) continue
    if (await stopsForLogin(run, flow, state)) return false
    if (state.remoteError) {
      if (isLost(state)) run.update({ uploadSession: undefined })
      return stop(messages.remoteError(state.remoteError.slice(0, 150)))
    }
    const input = uploaded ? undefined : flow.videoInput(state)
    if (input) {
      run.update({ status: 'uploading', message: messages.uploading })
      await page.setFile(input, sourceFile(run, messages.sourceChanged))
      run.update({ uploadSession: page.id, uploadWorkId: run.delivery.workId })
      uploaded = true
      continue
    }
    if (!flow.isForm(state)) continue
    if (!uploaded) return stop(messages.foreignForm)
    const issues = await fillIn(run, flow, page)
    const filled = await flow.probe(run)
    issues.push(...flow.issues(run, filled))
    if (issues.length) return stop([...new Set(issues)].join('；'))
    if (filled.publishReady) return true
  }
  return stop(messages.late)
}

async function fillIn<State extends UploadPageState>(run: PublishRun, flow: PageFlow<State>, page: PublishPage) {
  const issues: string[] = []
  for (const step of flow.steps) issues.push(...(await step(run, page)))
  return issues
}

/** The only place that clicks. */
async function submit<State extends UploadPageState>(run: PublishRun, flow: PageFlow<State>, page: PublishPage) {
  const { messages } = flow
  await run.guard()
  run.update({ preparedForReview: false, reviewSurfaceSession: '' })
  if (!holdsUpload(run, page)) throw new Error(messages.otherUpload)
  const before = await flow.probe(run)
  const { delivery } = run
  const { ready } = reviewReadiness({ ...before, content: flow.hasText(before, delivery), media: true })
  if (!ready) throw new Error(messages.notReady)
  const issues = flow.issues(run, before)
  if (issues.length) throw new Error(issues.join('；'))
  sourceFile(run, messages.sourceChanged)
  if (needsPublishReview(delivery))
    return run.update({ status: 'review', ...nativeReviewReady(delivery), message: messages.ready })

  run.assertCanSubmit()
  // Without this on disk nothing is clicked.
  run.update({ status: 'submitting', message: messages.sending })
  await submitOnce(run, page, () => flow.click(run, page))
  const published = await confirmPublication(run, page, {
    label: flow.label,
    every: flow.form.every,
    look: async () => {
      const state = await flow.probe(run)
      return { answer: flow.isPublished(state, run.delivery, before) || undefined, page: state }
    },
  })
  if (published) {
    run.update({ status: 'published', message: messages.published })
    await run.closePage()
  } else if (!isSettled(run)) run.update(unconfirmed(run.delivery, messages.noReceipt))
}

/** Looks once more at the page that was clicked. It clicks nothing. */
export async function checkByPage<State extends UploadPageState>(
  run: PublishRun,
  flow: PageFlow<State>,
): Promise<LateCheckResult> {
  const { delivery, page } = run
  if (delivery.status === 'published') return { published: true }
  if (delivery.status !== 'unknown' || !page?.open) return { published: false, reason: 'manual' }
  const state = await flow.probe(run).catch(() => undefined)
  const found = state && flow.isPublished(state, delivery)
  if (!found || run.stopped || run.delivery.status !== 'unknown') return { published: false, reason: 'pending' }
  run.update({ status: 'published', message: '平台迟到的发布回执已确认，公开展示以平台审核结果为准' })
  await run.closePage()
  return { published: true }
}
