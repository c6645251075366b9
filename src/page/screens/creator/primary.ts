import {
  highQualityAvailable,
  highTalkPlanReady,
  pendingStandardMigration,
  qualityHardwareState,
  standardQualityAvailable,
} from './content/quality.ts'
import { chosen, draft } from './draft.ts'
import { affordable, type PaidAction, shortage } from './fees.ts'
import { canBeFilmed, ready } from './making/generate.ts'
import { hasGenerated, session } from './session.ts'
import { isSaved } from './state.ts'

/** The next thing to do. Every step has one. */
export interface Primary {
  label: string
  action?: string
  disabled: boolean
}

export function primary(): Primary {
  const { busy, main, final } = session()
  const { step } = draft()
  if (step === 0) return next()
  if (step === 1)
    return {
      label: busy === 'main' ? '口播生成中' : '合成成片',
      action: 'finish',
      disabled: !!busy || !main || !affordable('finish'),
    }
  if (busy === 'final') return { label: '成片合成中', disabled: true }
  if (!final) return { label: '重新合成', action: 'finish', disabled: !main }
  return isSaved(final.id)
    ? { label: '查看我的作品', action: 'works', disabled: false }
    : { label: '保存到我的作品', action: 'save-work', disabled: false }
}

/** The way to the talking video. */
function next(): Primary {
  const { busy, main, voiceURL, highTalkPlanError } = session()
  const high = draft().quality === 'high'
  const device = qualityHardwareState()
  const able = !high || highQualityAvailable()
  const unless = (label: string, action: string, disabled = !!busy) => ({ label, action, disabled })

  if (main) return unless('继续风格设定', 'style-next')
  if (pendingStandardMigration()) return unless('继续原口播任务', 'recover-tasks')
  if (device === 'checking') return unless('正在检查创作配置', 'main', true)
  if (device === 'error') return unless('重新检查创作配置', 'refresh-talk-capabilities')
  if (!high && !standardQualityAvailable()) return unless('标准口播暂不可用', 'refresh-talk-capabilities')
  const planned = !high || highTalkPlanReady()
  if (!planned && voiceURL && able && !busy)
    return highTalkPlanError ? unless('重新规划口播', 'retry-talk-plan', false) : unless('正在规划口播', 'main', true)
  return unless(
    !able ? '高质量口播暂不可用' : hasGenerated() ? '重新生成口播视频' : '生成口播视频',
    'main',
    !canBeFilmed() || !!busy || !affordable('main') || !able || !planned,
  )
}

/** Can a narration be made now? */
export const voiceIsPossible = () =>
  ready() &&
  affordable('voice') &&
  !session().busy &&
  !pendingStandardMigration() &&
  !['checking', 'error'].includes(qualityHardwareState())

/** What the next step lacks in credits. */
export function missingCredits(): string {
  const { busy, main, voiceURL, final } = session()
  const { step } = draft()
  const next: PaidAction | undefined =
    step === 0 ? (main ? undefined : voiceURL ? 'main' : 'voice') : final ? undefined : 'finish'
  return next && !busy ? shortage(next) : ''
}

/** What has to be chosen or made before the talking video can be. */
export function missingChoice(): string {
  const { busy, main, voiceURL } = session()
  const { a, voice } = chosen()
  if (draft().step !== 0 || busy || main || voiceURL) return ''
  if (!a?.video) return '先选择出镜形象'
  if (!draft().script.trim()) return '先填写口播文案'
  return voice ? '先生成配音，再生成口播视频' : '先选择口播音色'
}

/** Steps that can be gone to: those whose work is there, or under way. */
export function stepIsOpen(step: number): boolean {
  const { busy, main, final } = session()
  if (step === 0 && pendingStandardMigration()) return false
  if ((busy === 'main' && step !== 1) || (busy === 'final' && step !== 2)) return false
  return step === 0 || (step === 1 ? !!main || busy === 'main' : !!final || busy === 'final')
}
