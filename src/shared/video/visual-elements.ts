import { colorThemeCatalog } from './color-themes.ts'

// What a creation's look is chosen from, and the check of a choice.

const PRESENTERS = [
  ['full', '全屏出镜'],
  ['circle', '圆形小窗'],
] as const
const MATERIALS = [
  ['full', '全屏展示'],
  ['card', '浮层卡片'],
  ['split', '左右分屏'],
  ['topbottom', '上下分屏'],
  ['zoom', '局部聚焦'],
  ['gallery', '画廊轮播'],
  ['none', '不使用素材'],
] as const
const INFORMATION = [
  ['subtitles', '字幕'],
  ['title', '开场标题'],
  ['keywords', '关键词强调'],
  ['chapter', '章节标题'],
  ['numbers', '数据卡'],
  ['steps', '步骤列表'],
  ['comparison', '对比卡'],
] as const
const MOTIONS = [
  ['typewriter', '逐字出现', '文字'],
  ['word', '重点弹出', '文字'],
  ['number', '数字递增', '文字'],
  ['line', '下划线强调', '文字'],
  ['slide', '平滑滑入', '素材'],
  ['zoom', '缩放聚焦', '素材'],
  ['reveal', '遮罩展开', '素材'],
  ['stack', '卡片叠入', '素材'],
  ['fade', '柔和淡化', '转场'],
  ['push', '横向推移', '转场'],
  ['wipe', '擦除切换', '转场'],
  ['iris', '圆形揭示', '转场'],
  ['pan', '缓慢运镜', '素材'],
  ['parallax', '层次景深', '素材'],
  ['focus', '局部聚焦', '素材'],
  ['frame', '轮廓勾勒', '素材'],
] as const
const PACES = [
  ['calm', '舒缓'],
  ['balanced', '适中'],
  ['brisk', '紧凑'],
] as const

export type Presenter = (typeof PRESENTERS)[number][0]
export type MaterialStyle = (typeof MATERIALS)[number][0]
export type Information = (typeof INFORMATION)[number][0]
export type Motion = (typeof MOTIONS)[number][0]
export type Pace = (typeof PACES)[number][0]
export type ChoiceMode = 'smart' | 'fixed' | 'custom'

/** A creation's choice. Lists are in catalogue order; "none" is a choice only on its own. */
export interface VisualElementSelection {
  presenter: Presenter
  presenterMode: ChoiceMode
  presenterChoices: Presenter[]
  materials: MaterialStyle
  materialsMode: ChoiceMode
  materialsChoices: MaterialStyle[]
  information: Information[]
  informationMode?: 'smart' | 'custom'
  motion: Motion
  motionMode: ChoiceMode
  motionChoices: Motion[]
  pace: Pace
  theme: string // "smart" or the id of a colour theme
  customColors?: CustomColors
}

export interface CustomColors {
  background: string
  panel: string
  accent: string
}

/** Groups that have a mode and a set of allowed choices beside their value. */
export type ComposableKey = 'presenter' | 'materials' | 'motion'

export interface VisualElementGroup {
  key: ComposableKey | 'information' | 'pace' | 'theme'
  name: string
  icon: string
  composable?: boolean
  multiple?: boolean
  options: readonly (readonly [id: string, name: string, category?: string])[]
}

export const visualElementGroups: readonly VisualElementGroup[] = [
  { key: 'presenter', name: '出镜布局', icon: 'user', composable: true, options: PRESENTERS },
  { key: 'materials', name: '素材呈现', icon: 'images', composable: true, options: MATERIALS },
  { key: 'information', name: '文字与图形', icon: 'type', multiple: true, options: INFORMATION },
  { key: 'motion', name: '动效与转场', icon: 'sparkles', composable: true, options: MOTIONS },
  { key: 'pace', name: '视频节奏', icon: 'clock', options: PACES },
  {
    key: 'theme',
    name: '配色与质感',
    icon: 'palette',
    options: [
      ['smart', '智能搭配'],
      ...colorThemeCatalog.map(({ id, name, category }) => [id, name, category] as const),
    ],
  },
]

export const createDefaultVisualElements = (): VisualElementSelection => ({
  presenter: 'full',
  presenterMode: 'smart',
  presenterChoices: ['full', 'circle'],
  materials: 'card',
  materialsMode: 'smart',
  materialsChoices: ['full', 'card', 'split', 'topbottom'],
  information: ['subtitles', 'title', 'keywords'],
  motion: 'slide',
  motionMode: 'smart',
  motionChoices: ['slide', 'zoom', 'reveal', 'fade', 'wipe', 'pan', 'parallax', 'focus', 'frame'],
  pace: 'balanced',
  theme: 'smart',
})

/** What a creation had before it could choose elements one by one. */
function olderChoice(style: string): Record<VisualElementGroup['key'], unknown> {
  const product = style === 'product'
  return {
    presenter: product ? 'circle' : 'full',
    materials: product ? 'card' : 'full',
    information: [
      'subtitles',
      ...(product || style === 'title' ? ['title'] : []),
      ...(style === 'highlight' ? ['keywords'] : []),
    ],
    motion: 'fade',
    pace: 'balanced',
    theme: 'smart',
  }
}

const OLDER_LAYOUTS: unknown[] = ['left', 'right', 'top', 'rounded']
const presentLayout = (value: unknown) => (OLDER_LAYOUTS.includes(value) ? 'circle' : value)

/** Completes and checks a choice of any age; what it doesn't say comes from the older single style. */
export function normalizeVisualElements(raw: object | null | undefined, legacyStyle = 'clean'): VisualElementSelection {
  const given: Record<string, unknown> = { ...raw }
  const older = olderChoice(legacyStyle)
  const selection: Record<string, unknown> = {}
  for (const { key, name, composable, multiple, options } of visualElementGroups) {
    const ids = options.map(([id]) => id)
    const known = (list: unknown): list is string[] => Array.isArray(list) && list.every(id => ids.includes(id))
    const ordered = (list: string[]) => ids.filter(id => list.includes(id))
    const read = (value: unknown) => (key === 'presenter' ? presentLayout(value) : value)

    const value = read(given[key] ?? older[key])
    if (!known(multiple ? value : [value])) throw new Error(`${name}选项无效`)
    selection[key] = multiple ? ordered(value as string[]) : value
    if (!composable) continue

    const mode = given[`${key}Mode`] || 'fixed'
    const asked = given[`${key}Choices`] ?? [value]
    const choices = Array.isArray(asked) ? asked.map(read) : asked
    const sound = known(choices) && choices.length > 0 && (choices.length === 1 || !choices.includes('none'))
    if (!sound || !['smart', 'fixed', 'custom'].includes(String(mode))) throw new Error(`${name}组合无效`)
    selection[`${key}Mode`] = mode
    selection[`${key}Choices`] = ordered(choices)
  }
  const result = selection as unknown as VisualElementSelection // every group is checked

  const { informationMode, customColors } = given
  if (informationMode !== undefined) {
    if (informationMode !== 'smart' && informationMode !== 'custom') throw new Error('文字与图形模式无效')
    result.informationMode = informationMode
    if (informationMode === 'smart')
      result.information = INFORMATION.map(([id]) => id).filter(
        id => id !== 'subtitles' || result.information.includes(id),
      )
  }
  if (customColors !== undefined) result.customColors = checkedColors(customColors as Partial<CustomColors> | null)
  return result
}

function checkedColors(colors: Partial<CustomColors> | null): CustomColors {
  const checked = (color: unknown) => {
    if (typeof color !== 'string' || !/^#[0-9a-f]{6}$/i.test(color)) throw new Error('自定义颜色无效')
    return color.toUpperCase()
  }
  return {
    background: checked(colors?.background),
    panel: checked(colors?.panel),
    accent: checked(colors?.accent),
  }
}

/** The parts of a page draft that hold its look. */
export interface VisualDraft {
  visualElements?: object | null
  visualDefaultsVersion?: number
  style?: string
}

const CURRENT_DEFAULTS = 4
const FORMER_MOTIONS = ['typewriter', 'word', 'slide', 'zoom', 'reveal', 'fade', 'wipe']

/** Brings a draft whose look was never chosen by hand to today's defaults; says whether it changed anything. */
export function upgradeImplicitVisualDefaults(draft: VisualDraft): boolean {
  const version = draft.visualDefaultsVersion ?? 0
  if (!draft.visualElements || version >= CURRENT_DEFAULTS) return false
  const { customColors, ...kept } = draft.visualElements as Partial<VisualElementSelection>
  const selection = normalizeVisualElements({ ...kept, theme: 'smart' }, draft.style)
  const motions = selection.motionChoices
  if (
    selection.motionMode === 'smart' &&
    motions.length === FORMER_MOTIONS.length &&
    motions.every(motion => FORMER_MOTIONS.includes(motion))
  )
    selection.motionChoices = createDefaultVisualElements().motionChoices
  if (draft.style !== 'elements' && version < 2 && selection.information.join() === 'subtitles') {
    selection.information = ['subtitles', 'title', 'keywords']
    if (selection.motion === 'fade') selection.motion = 'slide'
    draft.style = 'elements'
  }
  draft.visualElements = selection
  draft.visualDefaultsVersion = CURRENT_DEFAULTS
  return true
}

/** The options in play for a group: its one value, or all choices that the video may take turns with. */
export function selectedVisualOptions<K extends ComposableKey>(
  selection: VisualElementSelection,
  key: K,
): VisualElementSelection[K][] {
  const fixed = (selection[`${key}Mode`] ?? 'fixed') === 'fixed'
  return fixed ? [selection[key]] : (selection[`${key}Choices`] as VisualElementSelection[K][])
}

export const materialPresentationEnabled = (selection?: VisualElementSelection | null): boolean =>
  !selection || selectedVisualOptions(selection, 'materials').some(option => option !== 'none')
