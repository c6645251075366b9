import { quote } from '../../../../shared/account/pricing.ts'
import type { AvatarTier, AvatarVideoOffer, TalkCapabilities } from '../../../../shared/narration/talk-capabilities.ts'
import type { TalkPlan } from '../../../../shared/narration/talk-cuts.ts'
import { talkResolutions } from '../../../../shared/narration/talk-format.ts'
import { host } from '../../../host/bridge.ts'
import { shell } from '../../../state/shell-state.ts'
import { draft } from '../draft.ts'
import { partIsMade } from '../making/known-work.ts'
import { vocaretCreations } from '../making/records.ts'
import { session } from '../session.ts'
import { type CreatorSession, creator, liveTasks, messageOf, projectOf, redrawBackground } from '../state.ts'

// Which talking videos can be made now, and what a high-quality one is made of.

type Qualities = TalkCapabilities['qualities']

/** The last answers; nothing is known before the first. */
export const talkAbility = {
  resolutions: [...talkResolutions] as string[],
  qualities: undefined as Qualities | undefined,
  video: undefined as AvatarVideoOffer | undefined,
}

/** Who is signed in, where; empty for nobody. */
export const accountScope = () => {
  const { loggedIn, server, user } = shell.data.account
  return loggedIn && user ? `${server}|${user.id}` : ''
}

let probed = ''
let probing: Promise<void> | undefined

/** Asks what can be made; callers share one question. Until the answer comes, this account's last good one holds. */
export function refreshTalkCapabilities(): Promise<void> | undefined {
  const scope = accountScope()
  if (!host.live || !scope) return undefined
  if (probing && scope === probed) return probing
  if (scope !== probed) talkAbility.video = undefined
  if (scope !== probed || qualityHardwareState() === 'error') talkAbility.qualities = undefined
  probed = scope
  const probe = ask(scope).finally(() => {
    if (probing === probe) probing = undefined
  })
  probing = probe
  return probe
}

async function ask(scope: string): Promise<void> {
  const [talk, avatar] = await Promise.allSettled([host.videoCapabilities(), host.avatarCapabilities()])
  if (scope !== accountScope()) return
  if (talk.status === 'fulfilled') {
    const { resolutions, qualities } = talk.value
    if (resolutions.length) talkAbility.resolutions = resolutions
    talkAbility.qualities = qualities
  } else talkAbility.qualities = UNKNOWN
  if (avatar.status === 'fulfilled') talkAbility.video = avatar.value.video
  redrawBackground()
}

const UNKNOWN: Qualities = {
  standard: { available: false, resolutions: [] },
  high: { available: false, resolutions: [] },
  cloud_standard: false,
  hardware_supported: false,
  resources_ready: false,
  hardware_state: 'error',
  allowed: [],
}

export function qualityHardwareState(): Qualities['hardware_state'] {
  const { hardware_state: state, hardware_supported: supported } = talkAbility.qualities ?? {}
  const certain = state === 'error' || (state === 'supported' && supported) || (state === 'unsupported' && !supported)
  return certain ? state : 'checking'
}

export const standardQualityAvailable = () =>
  !!talkAbility.qualities?.allowed.includes('standard') && talkAbility.qualities.standard.available

/** A standard video that was begun on a device that can't make such videos any more. */
export const pendingStandardMigration = () =>
  !talkAbility.qualities?.cloud_standard && qualityHardwareState() === 'unsupported'
    ? vocaretCreations.pendingStandardTalk(liveTasks(), creator.creationId)
    : undefined

export const newTalkBlocked = () =>
  qualityHardwareState() === 'checking' ||
  qualityHardwareState() === 'error' ||
  !!pendingStandardMigration() ||
  (draft().quality !== 'high' && !standardQualityAvailable())

/** While it is busy, or an older video must come first, nothing of a creation can be changed. */
export const isLocked = () => !!session().busy || !!pendingStandardMigration()

const highTier = (resolution: string): AvatarTier | undefined =>
  talkAbility.video?.resolutions?.find(({ id }) => id.toLowerCase() === resolution)

/** The price of high quality in a resolution. */
export const highQualityRule = (resolution = draft().resolution) => highTier(resolution)?.price

export const highQualityAvailable = (resolution = draft().resolution) =>
  !!talkAbility.qualities?.high.available &&
  !!talkAbility.video?.available &&
  !!highTier(resolution)?.price &&
  highTier(resolution)!.available !== false

/** High-quality videos are made, and charged, in parts of whole seconds. */
export function highTalkCredits(): number | null {
  const rule = highQualityRule()
  const { highTalkPlan } = session()
  if (!rule || !highTalkPlan || !highTalkPlanReady()) return null
  const missing = highTalkPlan.segments.filter((_, index) => !partIsMade(index, highTalkPlan.fingerprint))
  const parts = missing.map(part => quote({ ...rule, rounding_step: 5 }, part.generationDuration))
  return parts.includes(null) ? null : (parts as number[]).reduce((sum, credits) => sum + credits, 0)
}

/** What a plan of parts is good for: this narration, of this user. */
function planKey(): string {
  const { speechTaskId } = session()
  const scope = accountScope()
  const owner = creator.creationId
  return scope && speechTaskId && [scope, projectOf(owner), owner, speechTaskId].join('|')
}

export const highTalkPlanReady = () => !!session().highTalkPlan && session().highTalkPlanKey === planKey()

const UNREADY = '口播分段计划尚未就绪，请重新规划'

function checked(plan: TalkPlan): TalkPlan {
  const { fingerprint, segments, count } = plan
  const within = (value: number, least: number) => value >= least && value <= 15
  const sound =
    /^[0-9a-f]{64}$/.test(fingerprint) &&
    segments?.length > 0 &&
    segments.length === count &&
    segments.every(
      ({ audioDuration, generationDuration }) =>
        within(audioDuration, 2) && Number.isInteger(generationDuration) && within(generationDuration, 4),
    )
  if (!sound) throw new Error(UNREADY)
  return plan
}

/** Has the narration cut into parts, once; their number is what a high-quality video costs. */
export function ensureHighTalkPlan(force = false): Promise<void> | undefined {
  const key = planKey()
  const own = session()
  if (!key || draft().quality !== 'high' || own.busy || !host.live) return undefined
  if (own.highTalkPlanKey === key) {
    if (own.highTalkPlanLoading) return own.highTalkPlanLoading
    if (!force && (own.highTalkPlan || own.highTalkPlanError)) return undefined
  }
  Object.assign(own, { highTalkPlanKey: key, highTalkPlan: undefined, highTalkPlanError: '' })
  const request = plan(own, key).finally(() => {
    if (own.highTalkPlanLoading === request) own.highTalkPlanLoading = undefined
    redrawBackground()
  })
  own.highTalkPlanLoading = request
  return request
}

async function plan(own: CreatorSession, key: string): Promise<void> {
  const creationId = creator.creationId
  const current = () => creator.sessions.get(creationId) === own && own.highTalkPlanKey === key
  try {
    const answer = await host.talkPlan({ speechId: own.speechTaskId, projectId: projectOf(creationId), creationId })
    if (current()) own.highTalkPlan = checked(answer)
  } catch (error) {
    if (current()) own.highTalkPlanError = messageOf(error, '口播规划未完成，请重试')
  }
}
