import type {
  AvatarCapabilities,
  AvatarTier,
  StandardTalkCapability,
  TalkCapabilities,
  TalkQualities,
} from '../../../shared/narration/talk-capabilities.ts'
import { talkResolutions } from '../../../shared/narration/talk-format.ts'
import { highTalkResolutions } from '../../../shared/narration/talk-quality-plan.ts'
import type { Account } from '../../account/account.ts'
import type { Engine } from '../../tasks/engine.ts'

/** What the lip-sync service can do at this moment. */
export async function videoCapabilities(engine: Engine): Promise<StandardTalkCapability> {
  const health = await engine.gateway.call('talkHealth')
  const resolutions = talkResolutions.filter(resolution => health.supported_resolutions?.includes(resolution))
  return { ready: !!health.ready, resolutions }
}

export const avatarCapabilities = (account: Account) =>
  account.request('/api/vocaret/avatar/capabilities') as Promise<AvatarCapabilities>

export const configVersion = ({ video, config_version }: AvatarCapabilities) => video?.config_version ?? config_version

/** The offer for a resolution of high quality. */
export const tierFor = ({ video }: AvatarCapabilities, resolution?: string): AvatarTier | undefined =>
  video?.resolutions?.find(({ id }) => id === (resolution === '2k' ? '2K' : '768P'))

/** Adds the two qualities to what is known of the standard one. */
export async function capabilities<S extends Partial<StandardTalkCapability>>(
  standard: S,
  account: Account | undefined,
): Promise<S & { qualities: TalkQualities }> {
  const offer = account?.token ? await avatarCapabilities(account).catch(() => ({})) : {}
  const { video }: AvatarCapabilities = offer
  const available = video?.audio_driven === true && video.available === true
  return {
    ...standard,
    qualities: {
      standard: { available: standard.ready === true, resolutions: standard.resolutions ?? [] },
      high: {
        available,
        resolutions: [...highTalkResolutions],
        ...(!available && { reason: '高质量口播暂不可用，请稍后重试' }),
        configVersion: configVersion(offer),
        prices: video?.resolutions,
      },
    },
  }
}

/** What this device may offer now. While it is still being looked at, nothing is certain. */
export async function talkCapabilities({ account, localManager }: Engine): Promise<TalkCapabilities> {
  const { hardwareState: told, capabilityRoutes: routes } = await localManager.prepareRouting()
  const hardwareState = told === 'error' ? 'unsupported' : told // the cloud does what can't be checked here
  const { available, inCloud, resourcesReady } = localManager.standardTalk()
  const resolutions = available ? [...talkResolutions] : []
  const { qualities } = await capabilities({ ready: available, resolutions }, account)
  const isKnown = hardwareState !== 'checking'
  const high = isKnown ? qualities.high : { ...qualities.high, available: false }
  return {
    ready: available || high.available,
    resolutions,
    routes,
    qualities: {
      ...qualities,
      high,
      cloud_standard: inCloud,
      hardware_supported: hardwareState === 'supported',
      resources_ready: resourcesReady,
      hardware_state: hardwareState,
      allowed: available ? ['standard', 'high'] : isKnown ? ['high'] : [],
    },
  }
}
