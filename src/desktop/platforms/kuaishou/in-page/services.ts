import { kuaishouNeedsForm } from '../../../../shared/publishing/post-text.ts'
import type { ApiReadiness, BridgeSubmission, BuildStatus, PageSession } from '../../engine/api-operations.ts'
import { bridge, type Wanted } from '../../engine/in-page/bridge.ts'
import { buildOperations } from '../../engine/in-page/building.ts'
import { shortCode, shortMessage } from '../../engine/in-page/failures.ts'
import type { PageObject } from '../../engine/in-page/page-modules.ts'
import { isAt, platforms } from '../../engine/in-page/platforms.ts'
import { sendPost } from '../../engine/in-page/submission.ts'
import { type Send, type UploadTask, uploadOperations } from '../../engine/in-page/uploads.ts'
import type { BuiltPost, MediaKind, PostOrder, VideoReceipt } from '../api-records.ts'
import { draftIssues, longestCaption } from '../draft.ts'
import { loadFailed } from './form.ts'
import { findServices } from './modules.ts'
import { postFields } from './post.ts'

// 快手's creator page posts through services of its own. These scripts use them from inside the page, so that logins,
// upload tokens and signatures never leave it. 快手 takes an account's posts by one of two sets of services, and the page
// says by which: what one of them has uploaded the other doesn't know.

interface KuaishouApi extends PageSession {
  readonly isolationMode: boolean
  client: PageObject
  createUploader: PageObject
  rules: PageObject
  tasks: Record<string, UploadTask>
  /** All that 快手 said of the uploaded video. */
  finished?: PageObject
  coverKey?: string
  building?: BuildStatus
  payload?: Record<string, unknown>
  submission?: BridgeSubmission
}

declare global {
  /** Lives as long as the document, and remembers a post that was sent from it. */
  var __kestoKuaishouApi: KuaishouApi | undefined
}

const routeNames = (isolated: boolean) =>
  isolated
    ? ['GET_ISOLATION_PRE_INFO', 'NOTIFY_ISOLATION_UPLOAD_FINISH', 'PUBLISH_ISOLATION_VIDEO']
    : ['GET_PRE_INFO', 'NOTIFY_UPLOAD_FINISH', 'PUBLISH_VIDEO']

async function signedIn(client: PageObject): Promise<string | undefined> {
  const { result, data } = (await client.getAuthority()) ?? {}
  return result === 1 && data?.logined === true && data.userId ? String(data.userId) : undefined
}

async function assertPerson({ client, uid }: KuaishouApi): Promise<void> {
  if ((await signedIn(client)) !== uid) throw new Error('快手发布账号已变化')
}

const failure = (code: string) => Object.assign(new Error(code), { code })

const sendVideo =
  (api: KuaishouApi): Send =>
  async (file, progress, task): Promise<VideoReceipt> => {
    const { client, createUploader, rules, isolationMode } = api
    await assertPerson(api)
    if (rules.maxSize && file.size > rules.maxSize) throw failure('video_size_limit')
    const { result, data } = (await client.getPreInfo({ uploadType: 1 }, isolationMode)) ?? {}
    const { token, fileId, endpoints } = data ?? {}
    if (result !== 1 || !token || !fileId || !endpoints?.length) throw failure('upload_pre_failed')
    const uploader = createUploader({
      bizName: 'KUAISHOU_CREATOR_PLATFORM',
      chunkSize: rules.uploadChunkSize ?? 4 * 1024 * 1024,
      chunkConcurrent: rules.uploadConcurrencyLevel ?? 6,
      retryWhen: (errors: number) => errors <= 3,
    })
    task.cancel = () => uploader.cancel?.()
    const sent = await uploader.upload(file, {
      id: crypto.randomUUID(),
      timeout: 15 * 60_000,
      metadata: () => ({ token, endpoints }),
      onProgress: progress,
    })
    if (sent?.metadata?.token !== token) throw failure('upload_token_mismatch')
    const told = { token, fileName: file.name, fileType: file.type || 'video/mp4', fileLength: file.size }
    const { result: finish, data: finished } = (await client.notifyUploadFinish(told, isolationMode)) ?? {}
    if (finish !== 1 || String(finished?.fileId) !== String(fileId)) throw failure('upload_finish_mismatch')
    const { width, height, duration, coverKey } = finished
    const videoDuration = finished.videoDuration || duration * 1000
    if (![videoDuration, width, height].every(measure => measure > 0)) throw failure('missing_video_metadata')
    if (rules.checkDuration && rules.maxDuration && videoDuration > rules.maxDuration * 1000)
      throw failure('video_duration_limit')
    api.finished = { ...finished, videoDuration }
    return { fileId: String(fileId), width, height, videoDuration, hasDefaultCover: !!coverKey }
  }

const sendCover =
  (api: KuaishouApi): Send =>
  async file => {
    const { client, rules } = api
    await assertPerson(api)
    if (rules.coverMaxSize && file.size > rules.coverMaxSize) throw failure('cover_size_limit')
    const { result, data } = (await client.postCoverUploadV4(file)) ?? {}
    if (result !== 1 || !data?.coverKey) throw failure('cover_upload_failed')
    api.coverKey = String(data.coverKey)
    return { coverKey: api.coverKey }
  }

const operations = {
  ...uploadOperations({
    prefix: 'kesto-ks-api-',
    kinds: ['video', 'cover'],
    mismatch: '快手上传文件凭证不匹配',
    closed: '快手发布请求已发送，不能替换上传文件',
    send: (api: KuaishouApi, kind: MediaKind) => (kind === 'video' ? sendVideo(api) : sendCover(api)),
  }),

  ...buildOperations({ closed: '快手发布请求已发送，不能改变发布载荷', write }),

  /** Sends once, ever; the answer is the record that `result` reads from then on. */
  async submit({ fileId, attemptId }: { fileId: string; attemptId: string }, api: KuaishouApi) {
    if (api.submission) return api.submission
    const { payload } = api
    if (!payload || String(payload.fileId) !== fileId) throw new Error('快手发布载荷不匹配')
    await assertPerson(api)
    api.submission ??= send(api, payload, { fileId, attemptId })
    return api.submission
  },

  result: (_: object, api: KuaishouApi) => api.submission ?? null,
}

async function write(order: PostOrder, api: KuaishouApi): Promise<BuiltPost> {
  const { draft, fileId, cover } = order
  const { finished, tasks, coverKey } = api
  await assertPerson(api)
  if (tasks.video?.phase !== 'complete' || String(finished?.fileId) !== fileId) throw new Error('快手视频上传未确认')
  if (cover && tasks.cover?.phase !== 'complete') throw new Error('快手封面上传未确认')
  const payload = postFields(order, finished, cover ? coverKey : undefined)
  const caption = String(payload.caption)
  if (!caption || caption.length > longestCaption || draftIssues(draft).length || kuaishouNeedsForm(draft))
    throw new Error('快手接口发布设置未验证')
  if (!payload.coverKey) throw new Error('快手发布载荷未确认')
  api.payload = payload
  return { ready: true, fileId, caption }
}

const send = (
  { client, isolationMode }: KuaishouApi,
  payload: Record<string, unknown>,
  attempt: { fileId: string; attemptId: string },
): BridgeSubmission =>
  sendPost({
    attempt: { ...attempt, isolationMode },
    send: () => client.publishVideo(payload, isolationMode),
    read(answer) {
      const { data, result, originResult, error_msg, errorMsg, message, msg } = answer
      const photoId = data?.photoId ?? data?.photo?.photoId ?? answer.photoId
      return {
        phase: Number(result) === 1 ? 'published' : 'unknown',
        code: Number(result),
        originResult,
        message: shortMessage(error_msg ?? errorMsg ?? message ?? msg),
        ...(photoId && { photoId: String(photoId) }),
      }
    },
    failed: ({ code, originResult }) => ({ error: shortCode(code ?? originResult) }),
  })

const refused = (refusal: string): ApiReadiness => ({ ready: false, refusal })

async function init({ jobId }: Wanted): Promise<ApiReadiness> {
  const known = globalThis.__kestoKuaishouApi
  const root = document.querySelector('#root-video-publish, #onvideo_creator_platform')
  // A page that takes files is ready; while one goes up it takes none.
  const isReady = known?.jobId === jobId || root?.querySelector('input[type=file]')
  if (document.readyState === 'loading' || !isReady) return { ready: false, loadFailed: loadFailed() }
  const services = await findServices()
  if (!services) return { ready: false }
  const { client } = services
  const uid = await signedIn(client)
  if (!uid) return { ready: false, login: true }
  if (known?.jobId === jobId && known.uid === uid)
    return { ready: true, uid, session: { isolationMode: known.isolationMode } }
  if (known?.submission && known.submission.phase !== 'published') return refused('此前快手发布结果尚未核对')

  const [rules, mode] = await Promise.all([client.getRuleConfig(), client.getPublishIsolationConfig()])
  if (rules?.result !== 1 || mode?.result !== 1) throw new Error('快手上传配置未确认')
  const isolationMode = mode.data?.enablePublishIsolate
  if (typeof isolationMode !== 'boolean') return refused('快手发布模式配置未能确认，请稍后重新打开账号后台再试')
  const routes = client.getRequest?.() ?? {}
  const isKnown = routeNames(isolationMode).every(name => String(routes[name]).startsWith('/rest/cp/works/'))
  if (!isKnown || typeof client.notifyUploadFinish !== 'function')
    return refused('快手发布页面组件已变化，当前模式暂时无法处理，请更新客户端或联系支持')
  globalThis.__kestoKuaishouApi = { jobId, uid, isolationMode, ...services, rules: rules.data ?? {}, tasks: {} }
  return { ready: true, uid, session: { isolationMode } }
}

export const apiBridge = bridge({
  isHere: () => isAt(platforms.kuaishou.hosts.creator) && location.pathname === '/article/publish/video',
  elsewhere: '快手网页会话不匹配',
  init,
  found: () => globalThis.__kestoKuaishouApi,
  changed: '快手接口任务会话已变化',
  assertSame(call: { isolationMode?: boolean }, { isolationMode }) {
    if (call.isolationMode !== isolationMode) throw new Error('快手发布模式已变化，请核对原任务后重新准备')
  },
  operations,
  unknown: '未知快手接口操作',
})
