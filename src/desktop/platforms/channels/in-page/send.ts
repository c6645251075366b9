import type { BridgeSubmission } from '../../engine/api-operations.ts'
import { only } from '../../engine/in-page/elements.ts'
import { shortCode, shortMessage } from '../../engine/in-page/failures.ts'
import type { PageObject } from '../../engine/in-page/page-modules.ts'
import { sendPost } from '../../engine/in-page/submission.ts'
import { keyOf } from './media.ts'
import type { ChannelsApi } from './services.ts'

// The one request, and what came of it.

interface Attempt {
  videoUuid: string
  attemptId: string
}

// The page's own function for it sends up to three times.
export const sendOrder = ({ posts }: ChannelsApi, post: PageObject, attempt: Attempt): BridgeSubmission =>
  sendPost({
    attempt: { ...attempt, startedAt: Date.now(), apiPrefix: posts.baseURL },
    send: () => posts.post(posts.getApiUrl('create'), { data: post }),
    read: told,
  })

const isAccepted = ({ errCode, data }: PageObject) => errCode === 0 && !data?.baseResp?.errcode

function told(answer: PageObject): Partial<BridgeSubmission> {
  const { errCode, errMsg, message, data } = answer
  const { errcode, errmsg } = data?.baseResp ?? {}
  const id = data?.objectId ?? data?.object?.id ?? data?.object?.objectId
  const said = { code: errCode, baseCode: errcode, message: shortMessage(message ?? errMsg ?? errmsg) }
  if (!isAccepted(answer)) return { ...said, phase: 'unknown' }
  return id
    ? { ...said, phase: 'published', objectId: String(id), verification: 'create-receipt' }
    : { ...said, phase: 'confirming' }
}

const CLOCKS = 5000

/** Looks for exactly this post among the account's latest ones. A refused one isn't looked for. */
export async function findInList({ posts, videoKey }: ChannelsApi, post: PageObject, submission: BridgeSubmission) {
  if (submission.code || submission.baseCode || !videoKey) return
  const answer = await posts.getPostList({ pageSize: 20, currentPage: 1 }).catch((failure: PageObject) => {
    submission.lastVerificationError = shortCode(failure?.code)
  })
  if (!answer || !isAccepted(answer)) return
  const since = (Number(submission.startedAt) - CLOCKS) / 1000
  const isOurs = ({ objectId, status, createTime, desc }: PageObject) =>
    objectId &&
    status === 1 &&
    createTime >= since &&
    keyOf(desc.media[0].url) === videoKey &&
    says(desc, post.objectDesc)
  const found = only<PageObject>(answer.data.list.filter(isOurs))
  if (!found) return
  const proof = { objectId: String(found.objectId), verification: 'signed-post-list' }
  Object.assign(submission, { phase: 'published', ...proof })
}

const says = (one: PageObject, other: PageObject) =>
  one.description === other.description && one.shortTitle?.[0]?.shortTitle === other.shortTitle[0].shortTitle
