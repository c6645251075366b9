import { ratioParts, validResolution } from '../../../shared/creation/output-format.ts'
import { ratioOf } from '../fields.ts'
import type {
  CreationEdit,
  CreationEditContext,
  CreationEditInput,
  CreationPlan,
  CreationShot,
  Voice,
} from '../services.ts'

// What is changed of one creation before it is saved, and what may be done with it.

export interface CreationEditDraft {
  plan: CreationPlan
  input: CreationEditInput
}

export const MOST_SHOTS = 12

/** A copy: the context stays as the back end has told it. */
export function draftOf({ plan, input }: CreationEditContext): CreationEditDraft {
  const usual = {
    voice: '',
    bgmId: '',
    voiceVolume: 1,
    bgmVolume: 0.2,
    resolution: '1080p',
    ratio: plan.outputRatio || '9:16',
    subtitleStyle: plan.subtitleStyle ?? {},
  }
  return structuredClone({ plan, input: { ...usual, ...input } })
}

/** The words below a picture: the narration unless somebody wrote others, or none. */
export const subtitleOf = ({ subtitleText, text }: CreationShot): string => subtitleText ?? text

/** The shots with one of them a place further; the first and the last stay where they end. */
export function moved<Shot>(shots: Shot[], from: number, by: number): Shot[] {
  const to = from + by
  if (!shots[from] || !shots[to]) return shots
  return shots.with(from, shots[to]).with(to, shots[from])
}

export const newShot = (assetId: string): CreationShot => ({
  id: `shot-${crypto.randomUUID()}`,
  assetId,
  text: '',
  keywords: [],
})

export const creationEditRewritePending = ({ planRewrite }: CreationEditContext): boolean =>
  ['running', 'failed'].includes(planRewrite?.status ?? '')

/** Can anything be changed, while nothing is under way? */
export const isOpen = (context: CreationEditContext): boolean =>
  context.canEdit === true && !creationEditRewritePending(context)

export function creationEditCanRewrite(context: CreationEditContext, { plan }: CreationEditDraft): boolean {
  const may = creationEditRewritePending(context) ? context.planRewrite?.canRetry === true : context.canEdit === true
  return may && context.assets.length > 0 && !!plan.brief.trim() && plan.shots.length > 0
}

/** Is there all that a video can be made of? What is wrong with it is told when it is asked for. */
export const creationEditCanGenerate = (
  { assets, regenerationBlockedReason }: CreationEditContext,
  { plan, input }: CreationEditDraft,
) =>
  !regenerationBlockedReason &&
  !!input.voice &&
  plan.shots.length > 0 &&
  plan.shots.every(({ text, assetId }) => text.trim() && isKnown(assets, assetId))

const isVolume = (value: number) => value >= 0 && value <= 2
const isKnown = (list: { id: string }[], id: string) => list.some(one => one.id === id)

/** What is wrong with an edit that is saved, or with one that a video is to be made of. */
export function validateCreationEdit(
  { assets, regenerationBlockedReason }: CreationEditContext,
  { plan, input }: CreationEditDraft,
  making?: { voices: Voice[] },
): string {
  const { shots } = plan
  const { size = Number.NaN, color = '' } = input.subtitleStyle
  const rules: [fails: unknown, message: string][] = [
    [making && regenerationBlockedReason, regenerationBlockedReason ?? ''],
    [!ratioParts(ratioOf(input.ratio)), '请输入有效画面比例'],
    [!validResolution(input.resolution), '请选择画质'],
    [shots.length > MOST_SHOTS, '镜头最多 12 个'],
    [making && !shots.length, '请先添加镜头'],
    ...shots.flatMap(({ text, assetId }, at): [unknown, string][] => [
      [!text.trim(), `请填写镜头 ${at + 1} 的旁白`],
      [!isKnown(assets, assetId), `请为镜头 ${at + 1} 选择可用视频`],
    ]),
    [making && !isKnown(making.voices, input.voice), '请重新选择配音音色'],
    [!(size >= 20 && size <= 96 && /^#[\da-f]{6}$/i.test(color)), '请检查字幕字号和颜色'],
    [!isVolume(input.voiceVolume) || !isVolume(input.bgmVolume), '音量请设置在 0–200%'],
  ]
  return rules.find(([fails]) => fails)?.[1] ?? ''
}

/** An edit as it is sent: the plan says what the settings say. */
export function editOf({ revision }: CreationEditContext, { plan, input }: CreationEditDraft): CreationEdit {
  const ratio = ratioOf(input.ratio)
  const { subtitleStyle } = input
  const known = { outputRatio: ratio, subtitleStyle, count: plan.shots.length }
  return structuredClone({ plan: { ...plan, ...known }, input: { ...input, ratio }, revision })
}
