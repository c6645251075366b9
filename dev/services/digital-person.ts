import type { AvatarTier } from '../../src/shared/talk-capabilities.ts'
import { compare, spokenSeconds, startTalk, type TalkOrder, talkStatus, talkVideo } from '../models/digital-person.ts'
import { PRICES, SUMMARY } from './prices.ts'
import { type Call, Refusal, type Route, text } from './service.ts'

// High-quality talks are charged by the segment, under the segment's own request id.

const CONFIG_VERSION = 1
const STEP = 5 // each charge is a multiple of it

const tiers: AvatarTier[] = SUMMARY.avatar_video_prices!.map(({ resolution, credits }) => ({
  id: resolution,
  available: true,
  price: { credits, quantity: 1, version: PRICES.version },
}))

function capabilities() {
  const rule = (capability: string) => PRICES.rules.find(price => price.capability === capability)
  return {
    config_version: CONFIG_VERSION,
    video: { audio_driven: true, available: true, config_version: CONFIG_VERSION, resolutions: tiers },
    imagePrice: rule('AVATAR_IMAGE'),
    suggestionPrice: rule('AVATAR_PROFILE'),
  }
}

function order({ store, user, body }: Call) {
  const talk = body as unknown as TalkOrder
  const { request_id: id } = talk
  const known = compare(talk)
  if (known === 'other') throw new Refusal(409, 'IDEMPOTENCY_CONFLICT', '该请求编号已用于其他内容')
  if (known === 'same') return status(store, id)
  if (talk.config_version !== CONFIG_VERSION)
    throw new Refusal(409, 'AVATAR_CONFIG_CONFLICT', '形象服务配置已更新，请刷新后重试')
  if (talk.price_version !== PRICES.version)
    throw new Refusal(409, 'VOCARET_PRICE_CONFLICT', '费用已更新，请确认后重试', { price_version: PRICES.version })
  const { credits } = tiers.find(tier => tier.id === talk.resolution)!.price!
  const charge = Math.ceil((credits * talk.duration) / STEP) * STEP
  if (user.balance < charge)
    throw new Refusal(402, 'INSUFFICIENT_BALANCE', '积分不足，请充值后继续', {
      balance: user.balance,
      required: charge,
    })
  store.book(user, -charge, 'TASK_DEBIT', id)
  startTalk(talk, made => {
    if (!made) store.book(user, charge, 'TASK_RELEASE', id)
  })
  return status(store, id)
}

function status(store: Call['store'], id: string) {
  const job = talkStatus(id)
  if (!job) throw new Refusal(404, 'NOT_FOUND', '没有这个任务')
  const charge = -store.state.ledger.reduce((sum, row) => sum + (row.reference === id ? row.delta : 0), 0)
  const settled = job.status === 'succeeded'
  const state = job.status === 'interrupted' ? 'failed' : job.status
  return { ...job, request_id: id, status: state, billing: { settled, charge, request_key: id } }
}

function complete({ body }: Call) {
  const root = text(body.root_request_id)
  const seconds = spokenSeconds(root, body.segment_request_ids as string[])
  if (seconds === undefined) throw new Refusal(409, 'TALK_INCOMPLETE', '还有口播片段没有完成')
  return { request_id: root, status: 'succeeded', charge: 0, actual_seconds: Math.min(300, seconds) }
}

export const digitalPersonRoutes: Route[] = [
  { method: 'GET', path: '/api/vocaret/avatar/capabilities', answer: capabilities },
  { method: 'POST', path: '/api/vocaret/avatar/talks', answer: order },
  { method: 'POST', path: '/api/vocaret/avatar/talks/complete', answer: complete },
  { method: 'GET', path: '/api/vocaret/avatar/tasks/:id', answer: ({ store, params }) => status(store, params.id!) },
  {
    method: 'GET',
    path: '/api/vocaret/avatar/tasks/:id/result',
    answer({ params }) {
      const video = talkVideo(params.id!)
      if (!video) throw new Refusal(404, 'NOT_FOUND', '成品不存在')
      return video
    },
  },
]
