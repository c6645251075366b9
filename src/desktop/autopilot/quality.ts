import type { AutopilotChoices, QualityChoice } from '../../shared/creation/autopilot.ts'
import { validateTalkFormat } from '../../shared/narration/talk-format.ts'
import { type HighTalkResolution, validateHighTalkFormat } from '../../shared/narration/talk-quality-plan.ts'
import type { Task } from '../../shared/tasks/task.ts'
import { avatarCapabilities, tierFor } from '../narration/talk/talk-capabilities.ts'
import type { Engine } from '../tasks/engine.ts'

type Wish = Pick<AutopilotChoices, 'quality' | 'resolution' | 'aspectRatio' | 'priceVersion' | 'configVersion'>

/** Settles, before anything is paid for, in which quality the talking video can be made and at which price. */
export async function checkQuality(engine: Engine, input: Wish): Promise<QualityChoice> {
  const { hardwareState } = await engine.localManager.prepareRouting()
  const { quality = hardwareState === 'unsupported' ? 'high' : 'standard', aspectRatio } = input
  if (quality === 'high') return highQuality(engine, input)
  if (quality !== 'standard') throw new Error('请选择口播质量')
  await engine.localManager.assertStandardTalk(undefined, undefined)
  const { resolution = '1080p' } = input
  validateTalkFormat(resolution, aspectRatio)
  return { quality, resolution }
}

async function highQuality({ account }: Engine, input: Wish): Promise<QualityChoice> {
  const { resolution } = validateHighTalkFormat(input.resolution ?? '768p', input.aspectRatio)
  if (!account?.token || !account.user) throw new Error('请先登录岚音')
  const assertSame = account.guard('账号已变化，请重新打开批量创作')
  const choice = await offer(account, resolution)
  assertSame()
  if (!choice) throw new Error('高质量口播配置暂未就绪，未开始生成文案或配音')
  const changed = (['priceVersion', 'configVersion'] as const).some(
    version => input[version] !== undefined && input[version] !== choice[version],
  )
  if (changed) throw new Error('高质量口播价格或配置已变化，请重新确认批量创作费用')
  return choice
}

async function offer(
  account: NonNullable<Engine['account']>,
  resolution: HighTalkResolution,
): Promise<QualityChoice | undefined> {
  const capabilities = await avatarCapabilities(account)
  const { audio_driven, available, config_version: configVersion } = capabilities.video ?? {}
  const tier = tierFor(capabilities, resolution)
  const priceVersion = tier?.price?.version
  const ready = audio_driven === true && available === true && tier?.available === true
  if (!ready || !Number.isSafeInteger(priceVersion) || !Number.isSafeInteger(configVersion)) return undefined
  return { quality: 'high', resolution, priceVersion, configVersion }
}

/** Before work goes on that has no talking video yet: is its quality still offered as it was agreed to? */
export async function assertResume(engine: Engine, { mainId, payload }: Task<'autopilot'>): Promise<void> {
  const isStarted = ({ operation, payload: other, submitted, remoteId }: Task) =>
    operation === 'talk' && other.creationId === payload.creationId && (!!submitted || !!remoteId)
  if (mainId || engine.state.tasks.some(isStarted)) return
  await checkQuality(engine, { ...payload, quality: payload.quality ?? 'standard' })
}
