import type { ApiReadiness, BuildStatus, UploadTaskStatus } from './api-operations.ts'
import type { ApiMessages, ApiRoute } from './api-publisher.ts'
import { hasSentPublication, serviceValues } from './evidence.ts'
import { PATIENCE } from './person.ts'
import type { PublishPage, PublishRun } from './publish-run.ts'
import { isLate } from './transient-failure.ts'
import { isForUser, tell } from './user-words.ts'
import { pause, waitFor } from './waiting.ts'
import { asChosen } from './work-file.ts'

// The services of the platform's own page: finding them, and calling them for one delivery and the person who is there.

export type Ready = Extract<ApiReadiness, { ready: true }>

/** The page's services, for one delivery and the person whom the page has seen. */
export interface ApiPage {
  readonly run: PublishRun
  readonly page: PublishPage
  readonly uid: string
  /** What the page wants to hear with every call. */
  readonly session: Ready['session']
  /** What only asks may do so while the account has to wait. */
  ask<Answer>(op: string, argument?: object): Promise<Answer>
  tell<Answer>(op: string, argument?: object): Promise<Answer>
  /** Sends a file up and answers the platform's receipt for it. */
  upload<Receipt>(kind: string, file: string): Promise<Receipt>
  /** Has the page write the post, and waits until it has. `meanwhile` looks at the page between the questions. */
  build<Answer>(order: object, options?: { limit?: number; meanwhile?(): Promise<unknown> }): Promise<Answer>
}

type Answer = ApiReadiness & { failure?: Error }

/** Whether the page's services are there, and for whom. */
export async function askServices<Media>(run: PublishRun, { bridge }: ApiRoute<Media>): Promise<Answer> {
  const call = run.page!.call<ApiReadiness>(bridge, { op: 'init', jobId: run.delivery.id }, { readOnly: true })
  const answer: Answer = await call.catch(failure => {
    return { ready: false, failure, stage: isLate(failure) ? 'page_timeout' : 'identity_request' }
  })
  if (answer.ready || answer.login || answer.refusal) return answer
  // Without a login a page may never have such services, or lead away from them.
  const identity = await run.identity().catch(() => undefined)
  return { ...answer, login: identity?.loggedOut }
}

/** The window still shows this page of the platform. */
export const isAt = ({ url }: PublishPage, path: string): boolean =>
  URL.canParse(url) && new URL(url).pathname === new URL(path, url).pathname

const NOTICES = 3000

/**
 * Without a login a page fails in many ways, and leads away at its leisure: so this is asked, patiently, before anything
 * else is blamed.
 */
export async function isLoggedOut<Media>(run: PublishRun, route: ApiRoute<Media>): Promise<boolean> {
  if (run.stopped || !run.page || hasSentPublication(run.delivery)) return false
  const end = run.now() + NOTICES
  const found = await waitFor(run, PATIENCE, async () => {
    const answer = await askServices(run, route)
    if (answer.ready || answer.login) return { out: !answer.ready }
    const seen = await run.identity().catch(() => undefined)
    if (seen?.loggedOut || seen?.verificationRequired) return { out: true }
    // The page may not have noticed yet, and still show the name.
    return seen?.loggedIn && run.now() >= end && { out: false }
  })
  return found?.out === true
}

/** A page that is still loading may look as if nobody were there: so long the signs have to last. */
const LOGIN_LASTS = 15_000

/** Waits until the services are there, or until it is certain that nobody is logged in. */
export async function findServices<Media>(
  run: PublishRun,
  route: ApiRoute<Media>,
  page: PublishPage,
): Promise<Ready | undefined> {
  const { ready, messages } = route
  let failure: Error | undefined
  let lacks = ''
  let leftAt: number | undefined
  const found = await waitFor(run, ready, async () => {
    const answer = await askServices(run, route)
    if (answer.ready) return { answer }
    const { refusal, stage, loadFailed, login } = answer
    if (refusal) {
      run.update({ uploadSession: undefined }) // only a fresh page may know better
      throw new Error(refusal)
    }
    failure = answer.failure ?? failure
    lacks = stage ?? lacks
    tell(run, stage && messages.waiting?.(stage))
    if (loadFailed) await loadFromMirror(run, page, route.uploadPage, messages)
    leftAt = login ? (leftAt ?? run.now()) : undefined
    return leftAt !== undefined && run.now() - leftAt >= LOGIN_LASTS && { answer: undefined }
  })
  if (found) return found.answer
  run.update({ uploadSession: undefined }) // only a fresh page may have them
  throw isForUser(failure?.message) ? failure : new Error(messages.notReady(lacks), { cause: failure })
}

/** What the user is told when the host of a page's scripts fails: the next one is tried, and there is none left. */
export interface MirrorMessages {
  reloading?: string
  unloadable?: string
}

/** There are others with the same files. */
export async function loadFromMirror(
  run: PublishRun,
  page: PublishPage,
  uploadPage: string,
  { reloading, unloadable = '平台页面加载失败，请检查网络后继续' }: MirrorMessages,
): Promise<void> {
  if (!page.nextMirror()) throw new Error(unloadable)
  run.update({ message: reloading })
  await page.navigate(new URL(uploadPage, run.site.origin).href, { force: true })
  await pause(run, 1200)
}

export function connect<Media>(
  run: PublishRun,
  { bridge, messages }: ApiRoute<Media>,
  page: PublishPage,
  { uid, session }: Ready,
): ApiPage {
  const call =
    (readOnly: boolean) =>
    <Result>(op: string, argument: object = {}) =>
      page.call<Result>(bridge, { ...argument, ...session, op, jobId: run.delivery.id, uid }, { readOnly })
  const api: ApiPage = {
    run,
    page,
    uid,
    session,
    ask: call(true),
    tell: call(false),
    upload: (kind, file) => upload(api, messages, kind, file),
    build: (order, options) => build(api, order, options),
  }
  return api
}

const UPLOAD = { every: 1000, limit: 15 * 60_000 }

async function upload<Receipt>(
  { run, page, ask, tell }: ApiPage,
  messages: ApiMessages,
  kind: string,
  file: string,
): Promise<Receipt> {
  const { selector } = await tell<{ selector: string }>('file', { kind })
  await page.setFile(selector, file, { pierce: true })
  await unlessLate(tell('upload', { kind, ...asChosen(file) }))
  const { platform } = run.delivery
  const fail = (message: string) => {
    // Some pages keep a file that came to nothing, so the next attempt begins on a fresh one.
    run.update({ uploadSession: undefined })
    throw new Error(message)
  }
  const done = await waitFor(run, UPLOAD, async () => {
    const task = await unlessLate(ask<UploadTaskStatus<Receipt>>('uploadStatus', { kind }))
    if (!task) return
    if (task.phase === 'error') return fail(messages.uploadFailed({ kind, ...task }))
    if (task.phase === 'complete') return task
    const message = messages.uploading(kind, Math.round(task.progress))
    run.update({ ...serviceValues(platform, { stage: `upload_${kind}` }), message })
  })
  return (done ?? fail(messages.uploadLate)).result!
}

/** A page that is busy does what it was told as soon as it can, and then says how far it is. */
export const unlessLate = <Answer>(call: Promise<Answer>): Promise<Answer | undefined> =>
  call.catch(error => {
    if (!isLate(error)) throw error
    return undefined
  })

const BUILD = { every: 1000, limit: 120_000 }

/** The account's other deliveries wait for the one call that begins it, not for what the page does then. */
async function build<Answer>(
  { run, ask, tell }: ApiPage,
  order: object,
  { limit = BUILD.limit, meanwhile }: NonNullable<Parameters<ApiPage['build']>[1]> = {},
): Promise<Answer> {
  let status = await run.critical(async () => {
    run.assertCanSubmit()
    return unlessLate(tell<Answer & BuildStatus>('build', order))
  })
  const done = await waitFor(run, { ...BUILD, limit }, async () => {
    if (status?.phase !== 'complete') status = await unlessLate(ask('buildStatus'))
    if (status?.phase === 'error') throw new Error(status.error)
    if (status?.phase === 'complete') return status
    await meanwhile?.()
  })
  if (!done) throw new Error('平台接口处理超时')
  return done
}
