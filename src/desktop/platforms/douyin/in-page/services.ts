/*
 * Offers the page's own services as operations of a bridge: upload files, build a post, submit it,
 * read the result and cancel. `init` has to succeed first: it finds the services among the page's
 * modules, checks who is signed in and keeps both in a session on the global object. A build then
 * leaves its payload in that session, and `submit` sends it and keeps the submission there, where
 * `result` reads it.
 */
import type { ApiReadiness, BridgeSubmission, BuildStatus, PageSession } from '../../engine/api-operations.ts'
import { bridge, type Wanted } from '../../engine/in-page/bridge.ts'
import { buildOperations } from '../../engine/in-page/building.ts'
import { answerIn, shortCode, shortMessage } from '../../engine/in-page/failures.ts'
import { loaderOf, moduleWith, type PageObject } from '../../engine/in-page/page-modules.ts'
import { isAt, platforms } from '../../engine/in-page/platforms.ts'
import { sendPost } from '../../engine/in-page/submission.ts'
import { type Send, type UploadTask, uploadOperations } from '../../engine/in-page/uploads.ts'
import type { BuiltPost, DouyinPost, MediaKind } from '../api-records.ts'
import { apiDraftIssues } from '../draft.ts'
import { postFields } from './post.ts'

// 抖音's creator page posts through services of its own. These scripts use them from inside the page, so that logins,
// upload tokens and signatures never leave it.

interface DouyinApi extends PageSession {
  client: PageObject
  Uploader: PageObject
  formatter: PageObject
  /**
   * `cancel` reaches running uploads through these.
   */
  tasks: Record<string, UploadTask>
  building?: BuildStatus
  /**
   * Null until `write` has built a post; `submit` throws without it.
   */
  payload: Record<string, unknown> | null
  /**
   * Once set, `submit` sends nothing more, and `init` won't replace the session for another job or
   * account.
   */
  submission: BridgeSubmission | null
}

declare global {
  /** Lives as long as the document, and remembers a post that was sent from it. */
  var __kestoDouyinApi: DouyinApi | undefined
}

const CHANGED = '抖音网页SDK结构已变化'
const APP = 'douyin_creator_content'
const USER = '/web/api/media/user/info/'

/**
 * Can be called repeatedly: for the same job and account it keeps the session, with its uploads
 * and payload.
 */
async function init({ jobId }: Wanted): Promise<ApiReadiness> {
  const known = globalThis.__kestoDouyinApi
  // A page that takes files is ready; later it takes none.
  const isReady = known?.jobId === jobId || document.querySelector('input[type=file]')
  // A document still loading, a page without a file input and a missing module list all give the
  // same plain "not ready", without `login`.
  const chunks = document.readyState !== 'loading' && isReady && pageChunks()
  if (!chunks) return { ready: false }
  const services = findServices(chunks)
  const seen = await signedIn(services.client)
  if (!seen) return { ready: false, login: true }
  // Another job or another account needs a fresh session, which drops tasks and payload. If
  // something was already sent, replacing the session would lose that record and open the way to a
  // second post, so it refuses.
  if (known?.jobId !== jobId || known.uid !== seen) {
    if (known?.submission) return { ready: false, refusal: '此前发布结果尚未核对' }
    globalThis.__kestoDouyinApi = { jobId, uid: seen, ...services, tasks: {}, payload: null, submission: null }
  }
  return { ready: true, uid: seen }
}

const sendFile =
  ({ Uploader, uid }: DouyinApi, kind: MediaKind): Send =>
  async (file, progress, task) => {
    const uploader = new Uploader(kind === 'video' ? 'video' : 'image', {}, uid)
    // Set before the upload starts, so that `cancel` can reach it while it runs. Both cover kinds
    // go through the image uploader.
    task.cancel = () => uploader.cancel()
    const answer = await uploader.upload(file, progress)
    return kind === 'video' ? videoReceipt(answer) : imageReceipt(answer)
  }

const operations = {
  ...uploadOperations({
    prefix: 'kesto-api-',
    kinds: ['video', 'portrait', 'landscape'],
    mismatch: '抖音上传文件凭证不匹配',
    send: sendFile,
  }),

  ...buildOperations({ closed: '抖音已提交，不能改变发布载荷', write }),

  /** Sends once, ever; the answer is the record that `result` reads from then on. */
  async submit({ videoId, attemptId }: { videoId: string; attemptId: string }, api: DouyinApi) {
    // Whatever ids a later call brings, it gets the first submission.
    if (api.submission) return api.submission
    const { payload } = api
    if (!payload || payload.video_id !== videoId) throw new Error('抖音发布载荷不匹配')
    // The account may have changed since `init`, so it is asked for again right before sending.
    if ((await signedIn(api.client)) !== api.uid) throw new Error('抖音发布账号已变化')
    // Two calls can both pass the first check while they wait for `signedIn`. `??=` looks again
    // and calls `send` only if there is still no submission, so the second call gets the first
    // one's record.
    api.submission ??= send(api.client, payload, attemptId)
    return api.submission
  },

  result: (_: object, api: DouyinApi) => api.submission,

  cancel(_: object, api: DouyinApi) {
    // Stops uploads only; a task that has no `cancel` yet is passed over, and a submission goes
    // on.
    for (const task of Object.values(api.tasks)) task.cancel?.()
    return { canceled: true }
  },
}

/** Searching the topics alone may take seconds. */
async function write(post: DouyinPost, api: DouyinApi): Promise<BuiltPost> {
  const [issue] = apiDraftIssues(post.draft)
  if (issue) throw new Error(issue)
  if (!post.video?.vid) throw new Error('未确认视频上传')
  const payload = await postFields(api.formatter, post)
  // Stored only after `postFields` has passed all its checks, so a build that throws stores
  // nothing.
  api.payload = payload
  const { draft, video } = post
  const title = String(payload.item_title)
  return { ready: true, fields: Object.keys(payload), title, tagNames: draft.tags, videoId: video.vid }
}

export const apiBridge = bridge({
  isHere: () => isAt(platforms.douyin.hosts.creator) && location.pathname.startsWith('/creator-micro/content/'),
  elsewhere: '抖音网页会话不匹配',
  init,
  found: () => globalThis.__kestoDouyinApi,
  changed: '抖音接口任务会话已变化',
  operations,
  unknown: '未知接口操作',
})

/** The page is a shell that holds the application for content, which has its modules behind a list of its own. */
function pageChunks(): unknown[] | undefined {
  const app = (globalThis as PageObject).Garfish?.apps?.[APP]
  // Either object may hold the list; the first that does wins. If neither does, the result is
  // undefined and `init` answers "not ready".
  const holder = [app?.global, app?.sandbox?.global].find(object => object?.[`webpackChunk${APP}`])
  return holder?.[`webpackChunk${APP}`]
}

/**
 * Modules are looked up by pieces of text, but the members `A`, `eA`, `di`, `get` and `post` are
 * fixed names. Checking them here makes a changed page fail in `init`, before any file is
 * uploaded.
 */
function findServices(chunks: unknown[]) {
  const load = loaderOf(chunks)
  const client = moduleWith(load, ['iterator should be a function', 'Maxtime Exceeded'], CHANGED).A
  const Uploader = moduleWith(load, ['_handleCompleteResolve', 'this.byteVideoUploader=new'], CHANGED).A
  const formatter = moduleWith(load, ['caption_start', 'hashtag_source', 'function E(e,t)'], CHANGED)
  const needed = [client?.get, client?.post, Uploader, formatter?.eA, formatter?.di]
  if (needed.some(service => typeof service !== 'function')) throw new Error('抖音网页接口尚未就绪')
  return { client, Uploader, formatter }
}

/**
 * Gives undefined for an empty answer, a status other than 0 or a user without id. The id becomes
 * a string, so that the strict comparisons with the session's `uid` hold.
 */
async function signedIn(client: PageObject): Promise<string | undefined> {
  const { status_code, user } = (await client.get(USER)) ?? {}
  return status_code === 0 && user?.uid ? String(user.uid) : undefined
}

function videoReceipt({ vid, duration, width, height, coverUri, uri }: PageObject) {
  if (!vid || !duration || !width || !height) throw new Error('incomplete receipt')
  return { vid: String(vid), duration, width, height, coverUri, uri }
}

/**
 * Sizes may still be missing here; `postFields` refuses such a cover later.
 */
function imageReceipt({ uri, imageUri, imageWidth, width, imageHeight, height }: PageObject) {
  if (!uri && !imageUri) throw new Error('incomplete receipt')
  return { uri: uri || imageUri, width: imageWidth ?? width, height: imageHeight ?? height }
}

function send(client: PageObject, payload: Record<string, unknown>, attemptId: string): BridgeSubmission {
  // Without this filter `String` would send the words "undefined" and "null". Values such as 0
  // stay: `timing` goes out as "0".
  const given = Object.entries(payload).filter(([, value]) => value !== undefined && value !== null)
  const body = new URLSearchParams(given.map(([name, value]) => [name, String(value)])).toString()
  // No retries, since repeating a request whose answer got lost could post twice.
  const options = { retries: 0, needSign: true, withSecondVerify: true, params: { read_aid: 2906 } }
  return sendPost({
    attempt: { attemptId },
    send: () => client.post('/web/api/media/aweme/create/', body, options),
    read({ aweme, aweme_id, status_code, status_msg, message }) {
      // The id may stand in the record or beside it. Status 0 without an id is still "unknown",
      // and so is any other status that comes back as an answer: only both together prove the
      // post.
      const id = aweme?.aweme_id ?? aweme_id
      return {
        phase: status_code === 0 && id ? 'published' : 'unknown',
        code: status_code,
        message: shortMessage(status_msg ?? message),
        ...(id && { awemeId: String(id) }),
      }
    },
    failed(failure) {
      const { status_code, status_msg } = answerIn(failure)
      return {
        error: shortCode(failure.code ?? status_code),
        message: shortMessage(failure.message || status_msg || '发布请求未收到明确回执'),
        responseCode: status_code,
        httpStatus: failure.response?.status,
      }
    },
  })
}
