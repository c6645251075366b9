import type { BillingCapability } from '../../../src/shared/account/billing.ts'
import type { AvatarTier } from '../../../src/shared/narration/talk-capabilities.ts'
import {
  animate,
  compare,
  spokenSeconds,
  start,
  startTalk,
  type TalkOrder,
  talkStatus,
  talkVideo,
} from '../models/digital-person.ts'
import type { Work } from '../models/jobs.ts'
import { invent, type PictureOrder, portray, voiceOver } from '../models/people.ts'
import { PRICES, SUMMARY } from './prices.ts'
import { type Call, Refusal, type Route, text } from './service.ts'

// Digital people, and high-quality talks by the segment. Each request is made and charged once, under its own id.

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

function order(call: Call) {
  const talk = call.body as unknown as TalkOrder
  const { request_id: id } = talk
  const known = compare(talk)
  if (known === 'other') throw new Refusal(409, 'IDEMPOTENCY_CONFLICT', '该请求编号已用于其他内容')
  const capability = talk.resolution === '2K' ? 'TALK_2K' : 'TALK_720'
  if (known === 'new') startTalk(talk, pay(call, videoPrice(talk), capability, talk.duration))
  return status(call.store, id)
}

const videoPrice = ({ resolution, duration }: Pick<TalkOrder, 'resolution' | 'duration'>) =>
  tiers.find(tier => tier.id === resolution)!.price!.credits * duration

/** Takes the price of a request that is about to begin; the answer gives it back when nothing comes of it. */
function pay(
  { store, user, body }: Call,
  price: number,
  capability: BillingCapability,
  units = 1,
): (made: boolean) => void {
  const id = text(body.request_id)
  if ((body.config_version ?? CONFIG_VERSION) !== CONFIG_VERSION)
    throw new Refusal(409, 'AVATAR_CONFIG_CONFLICT', '形象服务配置已更新，请刷新后重试')
  if (body.price_version !== PRICES.version)
    throw new Refusal(409, 'VOCARET_PRICE_CONFLICT', '费用已更新，请确认后重试', { price_version: PRICES.version })
  const charge = Math.ceil(price / STEP) * STEP
  if (user.balance < charge)
    throw new Refusal(402, 'INSUFFICIENT_BALANCE', '积分不足，请充值后继续', {
      balance: user.balance,
      required: charge,
    })
  const unit = capability === 'AVATAR_IMAGE' || capability === 'AVATAR_PROFILE' ? 'CALL' : 'SECOND'
  const pricing = { credits: price / units, quantity: 1, unit, input_units: units, billed_units: units }
  store.state.services[`${user.id}/${id}`] = { capability, createdAt: Date.now(), pricing }
  store.book(user, -charge, 'TASK_DEBIT', id)
  return made => {
    if (!made) store.book(user, charge, 'TASK_RELEASE', id)
  }
}

function orderPicture(call: Call) {
  const { store, body } = call
  const id = text(body.request_id)
  const picture = body as unknown as PictureOrder
  if (!talkStatus(id)) start(id, () => portray(picture), pay(call, priceOf('AVATAR_IMAGE'), 'AVATAR_IMAGE'))
  return status(store, id)
}

interface VideoOrder extends Pick<TalkOrder, 'request_id' | 'resolution' | 'ratio' | 'duration'> {
  image_task_id?: string
  reference_image?: string
  narration: string
}

/** The person of a picture speaks a few sentences. */
function orderVideo(call: Call) {
  const { request_id: id, image_task_id, narration, ...order } = call.body as unknown as VideoOrder
  const picture = order.reference_image ?? (image_task_id && talkVideo(image_task_id)?.toString('base64'))
  if (!picture) throw new Refusal(422, 'AVATAR_IMAGE_REQUIRED', '请先生成人物图片')
  const film: Work = async progress => {
    const driving_audio = await voiceOver(picture, narration, order.duration)
    return animate({ ...order, reference_image: picture, driving_audio })(progress)
  }
  if (!talkStatus(id)) start(id, film, pay(call, videoPrice(order), 'AVATAR_VIDEO', order.duration))
  return status(call.store, id)
}

function suggest(call: Call) {
  const id = text(call.body.request_id)
  if (!talkStatus(id)) {
    const suggested = async () => ({ content: Buffer.alloc(0), facts: invent(id) })
    start(id, suggested, pay(call, priceOf('AVATAR_PROFILE'), 'AVATAR_PROFILE'))
  }
  return status(call.store, id)
}

const priceOf = (capability: string) => PRICES.rules.find(price => price.capability === capability)!.credits as number

function status(store: Call['store'], id: string) {
  const job = talkStatus(id)
  if (!job) throw new Refusal(404, 'NOT_FOUND', '没有这个任务')
  const charge = -store.state.ledger.reduce((sum, row) => sum + (row.reference === id ? row.delta : 0), 0)
  const settled = job.status === 'succeeded'
  const { person, name } = job.result ?? ({} as Record<string, unknown>)
  const state = job.status === 'interrupted' ? 'failed' : job.status
  return { ...job, person, name, request_id: id, status: state, billing: { settled, charge, request_key: id } }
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
  { method: 'POST', path: '/api/vocaret/avatar/images', answer: orderPicture },
  { method: 'POST', path: '/api/vocaret/avatar/videos', answer: orderVideo },
  { method: 'POST', path: '/api/vocaret/avatar/profile-suggestions', answer: suggest },
  {
    method: 'GET',
    path: '/api/vocaret/avatar/profile-suggestions/:id',
    answer: ({ store, params }) => status(store, params.id!),
  },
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
