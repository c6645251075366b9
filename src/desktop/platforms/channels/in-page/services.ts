import type {
  ApiReadiness,
  BridgeSubmission,
  BuildStatus,
  PageReview,
  PageSession,
} from '../../engine/api-operations.ts'
import { bridge, type Wanted } from '../../engine/in-page/bridge.ts'
import { buildOperations } from '../../engine/in-page/building.ts'
import type { PageObject } from '../../engine/in-page/page-modules.ts'
import { isAt, platforms } from '../../engine/in-page/platforms.ts'
import { type Send, type UploadTask, uploadOperations } from '../../engine/in-page/uploads.ts'
import type { ChannelsOrder, MediaKind, MediaReceipt } from '../api-records.ts'
import { atForm } from './fields.ts'
import { keyOf, sendPicture, sendVideo } from './media.ts'
import { contentChunks, findForm, findModules, signedIn, userStore } from './page-objects.ts'
import { assertSays, fillForm, Issue, readForm, type Written } from './post.ts'
import { findInList, sendOrder } from './send.ts'

// 视频号's page posts through a form of its own. These scripts fill that, and send once what it says then. Logins, leave to
// upload and addresses of media never leave the page.

export interface ChannelsApi extends PageSession {
  user: PageObject
  form: PageObject
  uploads: PageObject
  posts: PageObject
  tasks: Partial<Record<MediaKind, UploadTask & { media?: PageObject }>>
  /** The uploaded video, by the name that a post gives it. */
  videoKey?: string
  building?: BuildStatus
  written: Prepared | null
  submission: BridgeSubmission | null
}

/** What the form said when it was filled. The token stands for exactly that. */
interface Prepared extends Written {
  token: string
  order: ChannelsOrder
}

declare global {
  /** Lives as long as the document, and remembers a post that was sent from it. */
  var __kestoChannelsApi: ChannelsApi | undefined
}

function init({ jobId }: Wanted): ApiReadiness {
  const [user, chunks] = [userStore(), contentChunks()]
  if (document.readyState === 'loading' || !user || !chunks) return { ready: false }
  const person = signedIn(user)
  if (!person) return { ready: false, login: true }
  const known = globalThis.__kestoChannelsApi
  if (known?.jobId === jobId && known.uid === person.uid) return { ready: true, ...person }
  if (known?.submission) return { ready: false, refusal: '此前视频号提交尚未核对' }
  const form = findForm()
  const mayUpload = user.uploadParams?.authKey && user.envInfo?.cdnHost
  if (!form || !mayUpload) return { ready: false }
  const found = { jobId, uid: person.uid, user, form, ...findModules(chunks), tasks: {} }
  globalThis.__kestoChannelsApi = { ...found, written: null, submission: null }
  return { ready: true, ...person }
}

const sendFile =
  (api: ChannelsApi, kind: MediaKind): Send =>
  async (file, progress, task): Promise<MediaReceipt> => {
    await assertPerson(api)
    await api.user.getUploadParams()
    const media = await (kind === 'video' ? sendVideo : sendPicture)(api, file, progress, task)
    Object.assign(task, { media })
    if (kind === 'video') api.videoKey = keyOf(media.url)
    return { uuid: media.md5sum, size: file.size }
  }

const operations = {
  ...uploadOperations({
    prefix: 'kesto-channels-api-',
    kinds: ['video', 'portrait', 'landscape'],
    mismatch: '视频号上传文件凭证不匹配',
    closed: '视频号已提交，不能更换媒体',
    send: sendFile,
  }),

  ...buildOperations({
    closed: '视频号发布载荷不能在提交后改变',
    write,
    told: error => (error instanceof Issue ? error.message : '视频号发布前校验未通过，请放大发布画面检查'),
  }),

  async review({ expectedToken }: { expectedToken?: string }, api: ChannelsApi): Promise<PageReview> {
    const { written } = api
    if (!written) return { ready: false, reason: 'not_prepared' }
    if (await changeIn(api, written)) return { ready: false, reason: 'page_changed' }
    const { token } = written
    return expectedToken && expectedToken !== token
      ? { ready: false, reason: 'proof_mismatch' }
      : { ready: true, token }
  },

  /** Sends once, ever; the answer is the record that `result` reads from then on. */
  async submit({ videoUuid, attemptId, reviewToken }: Order, api: ChannelsApi): Promise<BridgeSubmission> {
    if (api.submission) return api.submission
    const { written } = api
    if (written?.order.videoUuid !== videoUuid || (reviewToken && reviewToken !== written.token))
      throw new Error('视频号发布载荷不匹配')
    const change = await changeIn(api, written)
    if (change) throw new Error(change)
    api.submission ??= sendOrder(api, { ...written.post, clientid: written.order.clientId }, { videoUuid, attemptId })
    return api.submission
  },

  /** An answer that names no post leaves it open: then the list of posts is asked. */
  async result(_: object, api: ChannelsApi): Promise<BridgeSubmission | null> {
    const { submission, written } = api
    if (submission && ['confirming', 'unknown'].includes(submission.phase)) {
      await assertPerson(api)
      await findInList(api, written!.post, submission)
    }
    return submission
  },
}

interface Order {
  videoUuid: string
  attemptId: string
  /** Of a filled form that the user has approved. */
  reviewToken?: string
}

export const apiBridge = bridge({
  isHere: () => isAt(platforms.channels.hosts.creator) && atForm(),
  elsewhere: '视频号网页会话不匹配',
  init,
  found: () => globalThis.__kestoChannelsApi,
  changed: '视频号接口任务会话已变化',
  operations,
  unknown: '未知视频号接口操作',
})

async function assertPerson({ user, uid }: ChannelsApi): Promise<void> {
  await user.getAuthData()
  if (signedIn(user)?.uid !== uid) throw new Error('视频号发布账号已变化')
}

async function write(order: ChannelsOrder, api: ChannelsApi): Promise<void> {
  api.written = null
  await assertPerson(api)
  await fillForm(api, order)
  const written = await readForm(api.form)
  assertSays(written, api, order)
  api.written = { ...written, order, token: crypto.randomUUID() }
}

const CHANGES = {
  post: '视频号发布载荷已变化，请重新检查后发布',
  original: '视频号原创声明状态已变化，请重新确认',
  label: '视频号内容标注已变化，请重新确认',
}

/** What isn't as it was when the form was filled, in the user's words. */
async function changeIn(api: ChannelsApi, written: Written): Promise<string | undefined> {
  await assertPerson(api)
  const now = await readForm(api.form)
  const parts = ['original', 'label', 'post'] as const
  const changed = parts.find(part => JSON.stringify(now[part]) !== JSON.stringify(written[part]))
  return changed && CHANGES[changed]
}
