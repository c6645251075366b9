/*
 * Computes the settings of a batch from the studio and the user's choices, and stores nothing.
 * creationBatchDefaults gives the form that is shown; readCreationBatchForm checks such a form,
 * value by value and then with creationBatchReadiness, and returns the copy to send. The same
 * whole-number check serves the form, its cost line and the prices, so they agree on what counts
 * as valid.
 */
import { ratioParts, suggestedRatio, validResolution } from '../../../shared/creation/output-format.ts'
import { latestCreationVoice, playable, type Studio } from '../core.ts'
import { RATIOS, ratioOf } from '../fields.ts'
import type { CreationBatchForm, PriceRow, StudioData, Template, TemplateGroup } from '../services.ts'

// The settings of a batch: what it begins with, what is missing, what it will be charged for.

export const templates = (groups: readonly TemplateGroup[]): Template[] =>
  groups.flatMap(({ children = [] }) => children)

export const groupOf = (groups: readonly TemplateGroup[], templateId: string): TemplateGroup | undefined =>
  groups.find(({ children = [] }) => children.some(({ id }) => id === templateId))

/** The form as it stands: what the user has chosen, where that still exists, over what is usual. */
export function creationBatchDefaults(studio: Studio, chosen: Partial<CreationBatchForm>): CreationBatchForm {
  const { data, voices, persona } = studio
  const [style] = data.subtitlePresets
  // Finds nothing for an undefined id, so an absent choice falls through to the next voice like
  // one that has gone.
  const listed = (id?: string) => voices.find(voice => voice.id === id)
  const known = templates(data.videoTemplates)
  // Order matters: what stands above `...chosen` gives way to it, and what stands below replaces
  // it. The resolution is therefore that of the studio, and a voice or template that is gone
  // doesn't come back through the spread.
  return {
    videoCount: 5,
    shotCount: 3,
    ratio: suggestedRatio(data.assets),
    bgmId: '',
    voiceVolume: 1,
    bgmVolume: 0.2,
    brief: '',
    subtitleStyle: { presetId: style?.id ?? 'clean' },
    templateGroup: '',
    ...chosen,
    resolution: studio.resolution,
    voice: (listed(chosen.voice) ?? listed(persona?.voice) ?? latestCreationVoice(voices))?.id ?? '',
    templateId: (known.find(({ id }) => id === chosen.templateId) ?? known[0])?.id ?? '',
  }
}

/** Why no batch can begin yet; empty when one can. */
export function creationBatchReadiness(studio: Studio): string {
  const videos = playable(studio)
  // A video is waiting when it has no analysis, no successful status and no description other than
  // blanks.
  const waiting = videos.filter(
    ({ analysis, analysisStatus, description }) => !analysis && analysisStatus !== 'success' && !description?.trim(),
  )
  // Here true means that something is lacking, and the first such entry is told, so a new rule
  // belongs where the user would have to deal with it.
  const rules: [boolean, string][] = [
    [!studio.projectId, '请先创建工程'],
    [!studio.persona, '请先设置人设信息'],
    [!videos.length, '请先导入视频素材'],
    [waiting.length > 0, `还有 ${waiting.length} 个视频待完成素材理解`],
    [!studio.voices.length, '请先刷新配音音色'],
    [!templates(studio.data.videoTemplates).length, '请先选择视频模板'],
  ]
  return rules.find(([fails]) => fails)?.[1] ?? ''
}

/**
 * Number.isInteger also turns away NaN and fractions: with a limit of 12, 12 passes while 0, 2.5
 * and 13 don't.
 */
export const isWhole = (value: number, most: number): boolean => Number.isInteger(value) && value >= 1 && value <= most

/**
 * NaN fails both comparisons, so an unreadable volume is refused too.
 */
const isVolume = (value: number) => value >= 0 && value <= 2

/** The form as it can be sent; throws the first thing that is wrong with it. */
export function readCreationBatchForm(studio: Studio, form: CreationBatchForm): CreationBatchForm {
  const ratio = ratioOf(form.ratio)
  const { presetId } = form.subtitleStyle
  // Leaves only the look of the preset; for an unknown preset nothing but the presetId is sent.
  const {
    id: _,
    name: __,
    ...preset
  } = studio.data.subtitlePresets.find(({ id }) => id === presetId) ?? { id: '', name: '' }
  // True means that a rule holds, the reverse of the list in creationBatchReadiness. The last
  // entry passes on that function's message, which is empty exactly when the rule holds and so is
  // never thrown.
  const rules: [holds: unknown, message: string][] = [
    [RATIOS.includes(ratio) || ratioParts(ratio), '请输入有效画面比例，宽高比需在 1:4 到 4:1 之间'],
    [isVolume(form.voiceVolume) && isVolume(form.bgmVolume), '音量请设置在 0–200%'],
    [isWhole(form.videoCount, 100), '视频条数请填写 1–100 的整数'],
    [isWhole(form.shotCount, 12), '镜头数量请填写 1–12 的整数'],
    [validResolution(form.resolution), '请选择视频分辨率'],
    [studio.voices.some(({ id }) => id === form.voice), '请重新选择配音音色'],
    [groupOf(studio.data.videoTemplates, form.templateId), '请重新选择视频模板'],
    [!creationBatchReadiness(studio), creationBatchReadiness(studio)],
  ]
  for (const [holds, message] of rules) if (!holds) throw new Error(message)
  return { ...form, ratio, subtitleStyle: { ...preset, presetId } }
}

export function creationBatchCostSummary({ videoCount, shotCount }: CreationBatchForm): string {
  const count = isWhole(videoCount, 100) ? `${videoCount}条` : '待定条数'
  // NaN isn't above 0 either, so an unreadable number of shots also reads as undecided.
  return `${count}×${shotCount > 0 ? shotCount : '待定'}镜头 · 按实际字数/时长计费`
}

/**
 * The order of these entries is the order of the rows that the user sees.
 */
const STEPS = { copy: '文案', select: '选片', tts: '配音', asr: '字幕识别', vision: '视频理解' }
const UNITS: Record<string, string> = { CALL: '次', CHAR: '字', SECOND: '秒' }

/**
 * An absent `configured` counts as configured. The test of the unit keeps the lookup in UNITS from
 * printing undefined.
 */
const isPrice = ({ credits, quantity, unit, configured }: PriceRow) =>
  configured !== false &&
  Number.isInteger(credits) &&
  credits >= 0 &&
  credits <= 1_000_000 &&
  isWhole(quantity, 1_000_000) &&
  unit in UNITS

/** A video that the model hasn't seen as it is now. */
const isUnseen = ({ state, metadata, description, analysis, size, mtime }: StudioData['assets'][number]) =>
  state === '可用' &&
  !!metadata?.video &&
  !description?.trim() &&
  (analysis?.size !== size || analysis?.mtime !== mtime)

/**
 * The step for understanding videos is listed only while at least one video still needs it.
 */
export function creationBatchBillingRules({ account, assets }: StudioData): { name: string; price: string }[] {
  const steps = Object.entries(STEPS).filter(([id]) => id !== 'vision' || assets.some(isUnseen))
  return steps.map(([capability, name]) => {
    // Both conditions are in one search, so an unusable row doesn't hide a usable one further on.
    const rule = account.pricing.find(row => row.capability === capability && isPrice(row))
    if (!rule) return { name, price: '待同步' }
    const { credits, quantity, unit } = rule
    // The quantity is left out for a single call alone: 2 credits per 1 CALL gives '2 积分／次', per
    // 100 CHAR '2 积分／100字'.
    return { name, price: `${credits} 积分／${unit === 'CALL' && quantity === 1 ? '' : quantity}${UNITS[unit]}` }
  })
}
