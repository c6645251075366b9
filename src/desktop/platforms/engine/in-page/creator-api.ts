import type {
  ApiReadiness,
  BridgeSubmission,
  BuildStatus,
  PageReview,
  PageSession,
  RefusedSend,
} from '../api-operations.ts'
import { bridge, type Wanted } from './bridge.ts'
import { buildOperations } from './building.ts'
import { only } from './elements.ts'
import { shortMessage } from './failures.ts'
import type { FilledPage } from './manual-publication.ts'
import type { PageObject } from './page-modules.ts'
import { isAt } from './platforms.ts'
import { sendPost } from './submission.ts'
import { type Send, type UploadTask, uploadOperations } from './uploads.ts'

// 小红书 and 哔哩哔哩 keep a post in the form that their page shows. Scripts fill it through the page's own parts, the user
// may look at it, and the page itself sends exactly that, once. Uploads and the finished post never leave the page.

export interface Person {
  uid: string
  name: string
}

/** What the page made of a video. */
export interface PostedVideo {
  /** By which a post names it. */
  key: string
  [detail: string]: unknown
}

export interface CreatorPage<Order, Cover> {
  host: string
  path: string
  /** The part that the page still lacks. */
  missing(): string | undefined
  user(): Promise<Person | undefined>
  /** Fields that take a video. */
  inputs(): HTMLInputElement[]
  /** How far the page has come with this file: what it made of it, or percent. Throws what went wrong. */
  video(file: File): PostedVideo | number
  cover(file: File): Promise<Cover>
  /** Writes a post into the form, and takes out what the page would send. */
  fill(order: Order, media: { video: PostedVideo; cover: Cover }, person: Person): Promise<PageObject>
  /** All that the page would post as it stands at this moment. */
  stand(): unknown
  send(post: PageObject): Promise<PageObject>
  /** What the platform's answer says of the post. */
  read(answer: PageObject): Partial<BridgeSubmission>
}

interface CreatorApi extends PageSession, FilledPage, Person {
  tasks: Record<string, UploadTask>
  media: { video?: PostedVideo; cover?: unknown }
  building?: BuildStatus
  post?: PageObject
  /** How page and post stood when the form was filled. */
  filled?: string
  /** Stands for exactly that, once the user is to look at it. */
  token?: string
  submission?: BridgeSubmission
}

declare global {
  /** Lives as long as the document, and remembers a post that was sent from it. */
  var __kestoCreatorApi: CreatorApi | undefined
}

const LOOK = 500
const sleep = (time: number) => new Promise(resolve => setTimeout(resolve, time))

/** The services of such a page, called by the name of an operation. */
export function creatorApi<Order, Cover>(page: CreatorPage<Order, Cover>) {
  async function assertPerson({ uid }: CreatorApi): Promise<void> {
    if ((await page.user())?.uid !== uid) throw new Error('发布账号已变化')
  }

  /** Gives the video to the page as a user would, and follows what becomes of it. */
  const sendVideo =
    (api: CreatorApi): Send =>
    async (file, progress, task) => {
      const input = only(page.inputs())
      if (!input) throw new Error('视频选择控件尚未就绪')
      let isWanted = true
      task.cancel = () => {
        isWanted = false
      }
      const chosen = new DataTransfer()
      chosen.items.add(file)
      input.files = chosen.files
      input.dispatchEvent(new Event('change', { bubbles: true }))
      while (isWanted) {
        await sleep(LOOK)
        const reached = page.video(file)
        if (typeof reached === 'number') progress(reached)
        else {
          api.media.video = reached
          api.videoKey = reached.key
          return { key: reached.key }
        }
      }
    }

  const sendCover =
    (api: CreatorApi): Send =>
    async file => {
      await assertPerson(api)
      api.media.cover = await page.cover(file)
    }

  const stand = (api: CreatorApi) => JSON.stringify([page.stand(), api.post])

  async function fill(order: Order, api: CreatorApi): Promise<void> {
    api.token = undefined
    await assertPerson(api)
    const { video, cover } = api.media
    if (!video || !cover) throw new Error('媒体上传尚未确认')
    api.post = await page.fill(order, { video, cover: cover as Cover }, api)
    api.filled = stand(api)
  }

  async function review(api: CreatorApi, expected?: string): Promise<PageReview> {
    if (api.building?.phase !== 'complete') return { ready: false, reason: 'not_prepared' }
    await assertPerson(api)
    if (expected && expected !== api.token) return { ready: false, reason: 'proof_mismatch' }
    if (stand(api) !== api.filled) return { ready: false, reason: 'page_changed' }
    api.token ??= crypto.randomUUID()
    return { ready: true, token: api.token }
  }

  const operations = {
    ...uploadOperations({
      prefix: 'kesto-creator-',
      kinds: ['video', 'cover'],
      mismatch: '上传文件凭证不匹配',
      closed: '已经提交，不能更换媒体',
      send: (api: CreatorApi, kind: 'video' | 'cover') => (kind === 'video' ? sendVideo(api) : sendCover(api)),
    }),

    ...buildOperations({ closed: '已经提交，不能改变发布载荷', write: fill }),

    review: ({ expectedToken }: { expectedToken?: string }, api: CreatorApi) => review(api, expectedToken),

    /** Sends once, ever; the answer is the record that `result` reads from then on. */
    async submit(
      { attemptId, reviewToken }: { attemptId: string; reviewToken?: string },
      api: CreatorApi,
    ): Promise<BridgeSubmission | RefusedSend> {
      if (api.submission) return api.submission
      const seen = await review(api, reviewToken)
      if (!seen.ready) return { sent: false, reason: seen.reason }
      api.submission ??= send(api.post, attemptId)
      return api.submission
    },

    result: (_: object, api: CreatorApi) => api.submission ?? null,
  }

  const send = (post: PageObject, attemptId: string): BridgeSubmission =>
    sendPost({
      attempt: { attemptId, startedAt: Date.now() },
      send: () => page.send(post),
      read(answer) {
        const read = page.read(answer)
        const { code, objectId } = read
        return {
          ...read,
          phase: code === 0 && objectId ? 'published' : 'unknown',
          message: shortMessage(answer.message ?? answer.msg),
          ...(!!objectId && { objectId: String(objectId) }),
        }
      },
    })

  async function init({ jobId }: Wanted): Promise<ApiReadiness> {
    const stage = document.readyState === 'loading' ? 'document_loading' : page.missing()
    if (stage) return { ready: false, stage }
    const person = await page.user()
    if (!person) return { ready: false, login: true }
    const known = globalThis.__kestoCreatorApi
    if (known?.jobId === jobId && known.uid === person.uid) return { ready: true, ...person }
    if (known?.submission) return { ready: false, refusal: '此前发布请求尚未核对' }
    const inputCount = page.inputs().length
    if (inputCount !== 1) return { ready: false, stage: 'upload_input', inputCount }
    globalThis.__kestoCreatorApi = { jobId, ...person, tasks: {}, media: {} }
    return { ready: true, ...person }
  }

  return bridge({
    isHere: () => isAt(page.host) && location.pathname === page.path,
    elsewhere: '发布页面已变化',
    init,
    found: () => globalThis.__kestoCreatorApi,
    changed: '接口发布任务会话已变化',
    operations,
    unknown: '未知发布接口操作',
  })
}
