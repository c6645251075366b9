/*
 * Serves the avatar routes for pictures, videos, profile suggestions and talk segments. An order
 * first finds out whether its id already has a job; a new one goes through pay and is then
 * started, and both new and known ones are answered by status. Because pay throws before it books
 * anything, a refused order leaves neither a debit nor a job. Refunds have no step of their own:
 * status books one when it is asked about a failed job.
 */
import type { BillingCapability } from '../../../src/shared/account/billing.ts'
import type { AvatarTier } from '../../../src/shared/narration/talk-capabilities.ts'
import {
  compare,
  type FilmOrder,
  spokenSeconds,
  start,
  startTalk,
  type TalkOrder,
  talkStatus,
  talkVideo,
} from '../models/digital-person.ts'
import type { PictureOrder } from '../models/people.ts'
import { PRICES, SUMMARY } from './prices.ts'
import { type Call, Refusal, type Route, text } from './service.ts'

// Digital people, and high-quality talks by the segment. Each request is made and charged once, under its own id.

const CONFIG_VERSION = 1
const STEP = 5 // each charge is a multiple of it

/**
 * Both capabilities and videoPrice read this list, so the price that is shown is also the one that
 * is charged.
 */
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

/**
 * Three cases: a new id is paid for and started, a repeat of the same order goes straight to its
 * status, and a known id with other contents is refused before any debit.
 */
function order(call: Call) {
  const talk = call.body as unknown as TalkOrder
  const { request_id: id } = talk
  const known = compare(talk)
  if (known === 'other') throw new Refusal(409, 'IDEMPOTENCY_CONFLICT', '该请求编号已用于其他内容')
  const capability = talk.resolution === '2K' ? 'TALK_2K' : 'TALK_720'
  if (known === 'new') {
    pay(call, videoPrice(talk), capability, talk.duration)
    startTalk(talk)
  }
  return status(call, id)
}

/**
 * Not rounded yet: 8 seconds at 6 credits give 48. The resolution must be the id of a tier, as the
 * lookup has no fallback.
 */
const videoPrice = ({ resolution, duration }: Pick<TalkOrder, 'resolution' | 'duration'>) =>
  tiers.find(tier => tier.id === resolution)!.price!.credits * duration

/** Takes the price of a request that is about to begin. */
function pay({ store, user, body }: Call, price: number, capability: BillingCapability, units = 1): void {
  const id = text(body.request_id)
  // A request without a config version passes as current, whereas one without a price version
  // fails the next check.
  if ((body.config_version ?? CONFIG_VERSION) !== CONFIG_VERSION)
    throw new Refusal(409, 'AVATAR_CONFIG_CONFLICT', '形象服务配置已更新，请刷新后重试')
  if (body.price_version !== PRICES.version)
    throw new Refusal(409, 'VOCARET_PRICE_CONFLICT', '费用已更新，请确认后重试', { price_version: PRICES.version })
  // Rounded before the balance is looked at, so the check and the debit use the same figure: 48
  // becomes 50, and 50 stays 50.
  const charge = Math.ceil(price / STEP) * STEP
  if (user.balance < charge)
    throw new Refusal(402, 'INSUFFICIENT_BALANCE', '积分不足，请充值后继续', {
      balance: user.balance,
      required: charge,
    })
  const unit = capability === 'AVATAR_IMAGE' || capability === 'AVATAR_PROFILE' ? 'CALL' : 'SECOND'
  // The credits of a unit come from the price before rounding, so units times credits can be less
  // than the debit: 8 times 6 is 48 where 50 was booked.
  const pricing = { credits: price / units, quantity: 1, unit, input_units: units, billed_units: units }
  store.state.services[`${user.id}/${id}`] = { capability, createdAt: Date.now(), pricing }
  store.book(user, -charge, 'TASK_DEBIT', id)
}

function orderPicture(call: Call) {
  const id = text(call.body.request_id)
  if (!talkStatus(id)) {
    pay(call, priceOf('AVATAR_IMAGE'), 'AVATAR_IMAGE')
    start(id, { picture: call.body as unknown as PictureOrder })
  }
  return status(call, id)
}

interface VideoOrder extends Omit<FilmOrder, 'picture'> {
  request_id: string
  image_task_id?: string
  reference_image?: string
}

/** The person of a picture speaks a few sentences. */
function orderVideo(call: Call) {
  const { request_id: id, image_task_id, reference_image, ...film } = call.body as unknown as VideoOrder
  // A picture that is sent along wins over an earlier task's result. If neither yields one, the
  // order is refused before it is paid for.
  const picture = reference_image ?? (image_task_id && talkVideo(image_task_id)?.toString('base64'))
  if (!picture) throw new Refusal(422, 'AVATAR_IMAGE_REQUIRED', '请先生成人物图片')
  if (!talkStatus(id)) {
    pay(call, videoPrice(film), 'AVATAR_VIDEO', film.duration)
    start(id, { film: { ...film, picture } })
  }
  return status(call, id)
}

function suggest(call: Call) {
  const id = text(call.body.request_id)
  if (!talkStatus(id)) {
    pay(call, priceOf('AVATAR_PROFILE'), 'AVATAR_PROFILE')
    start(id, { person: id })
  }
  return status(call, id)
}

const priceOf = (capability: string) => PRICES.rules.find(price => price.capability === capability)!.credits as number

/** Tells how a request is doing. Its price goes back when nothing came of it. */
function status({ store, user }: Pick<Call, 'store' | 'user'>, id: string) {
  const job = talkStatus(id)
  if (!job) throw new Refusal(404, 'NOT_FOUND', '没有这个任务')
  // Adds up the ledger rows of this id with the sign turned: a debit of -50 gives 50, and a
  // release of +50 brings it back to 0. That 0 keeps later questions about a failed job from
  // refunding it again.
  const paid = -store.state.ledger.reduce((sum, row) => sum + (row.reference === id ? row.delta : 0), 0)
  const failed = job.status === 'failed'
  if (failed && paid) store.book(user, paid, 'TASK_RELEASE', id)
  const billing = { settled: job.status === 'succeeded', charge: failed ? 0 : paid, request_key: id }
  const { person, name } = job.result ?? ({} as Record<string, unknown>)
  return { ...job, person, name, request_id: id, billing }
}

function complete({ body }: Call) {
  const root = text(body.root_request_id)
  const seconds = spokenSeconds(root, body.segment_request_ids as string[])
  if (seconds === undefined) throw new Refusal(409, 'TALK_INCOMPLETE', '还有口播片段没有完成')
  // The segments were paid for when they were ordered, so joining them costs nothing. The length
  // is capped: 312 seconds are reported as 300.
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
    answer: call => status(call, call.params.id!),
  },
  { method: 'GET', path: '/api/vocaret/avatar/tasks/:id', answer: call => status(call, call.params.id!) },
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
