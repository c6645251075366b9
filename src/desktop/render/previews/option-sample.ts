import type { Material } from '../../../shared/library/library.ts'
import { applyElementPace } from '../../../shared/video/element-pace.ts'
import type { MaterialInsert, PlanCue, PlanGraphic, RenderPlan } from '../../../shared/video/render-plan.ts'
import { normalizeVisualElements, type VisualElementSelection } from '../../../shared/video/visual-elements.ts'
import { resolveVisualTheme } from '../../../shared/video/visual-theme.ts'
import { visualAssets } from '../sources.ts'

// Four seconds of the user's own talk that show what one option does.

export function withOption(given: VisualElementSelection, key: string, value: string): VisualElementSelection {
  const selection = normalizeVisualElements(given, 'clean')
  const change =
    key === 'information'
      ? { information: ['subtitles', value] }
      : ['presenter', 'materials', 'motion'].includes(key)
        ? { [key]: value, [`${key}Mode`]: 'fixed', [`${key}Choices`]: [value] }
        : { [key]: value, ...(key === 'theme' ? { customColors: undefined } : {}) }
  return normalizeVisualElements({ ...selection, ...change }, 'clean')
}

export interface Sample {
  selection: VisualElementSelection
  key: string
  value: string
  example?: RenderPlan
  talkDuration: number
  script: string
  materials: Material[]
  pictures: string[]
}

const GRAPHICS = ['numbers', 'steps', 'comparison', 'chapter']

function samplePlan(sample: Sample): RenderPlan {
  const { selection, key, value, example, materials } = sample
  const mark = example?.emphasis[0]
  const offset = mark?.start ?? 0
  const duration = Math.min(4, sample.talkDuration - offset)
  const cues = cuesWithin(example?.cues, offset, duration) ?? [
    { start: 0, end: duration, text: sample.script.slice(0, 36), sentenceIndex: 0 },
  ]
  const said = cues[0]?.text ?? ''
  const title = mark?.keyword || example?.title || said.slice(0, 16)
  const counts = key === 'motion' && value === 'number'
  const drawn = counts || (key === 'information' && GRAPHICS.includes(value))
  const asset = materials[0]
  const insert = asset && key !== 'information' && !counts ? [sampleInsert(asset, duration)] : []
  return {
    version: 1,
    renderer: '',
    rendererVersion: '',
    style: 'elements',
    title: asset && key !== 'information' ? '' : title,
    emphasis: [{ cueIndex: 0, keyword: mark?.keyword || said.slice(0, 10), start: 0.3, end: Math.min(3.6, duration) }],
    inserts: insert,
    cues,
    duration,
    visualElements: selection,
    visualAssets: visualAssets(materials),
    visualTheme:
      selection.theme === 'smart' && example?.visualTheme ? example.visualTheme : resolveVisualTheme(selection),
    graphics: drawn ? [sampleGraphic(counts ? 'numbers' : value, title, cues, duration)] : [],
    sourceOffset: offset,
    gallerySources: sample.pictures.slice(0, 3),
  }
}

/** The sample at the chosen pace. What it is there to show stays, however soon it comes. */
export function pacedSample(sample: Sample): RenderPlan {
  const plan = samplePlan(sample)
  const { emphasis, graphics } = plan
  const keywords = sample.key === 'information' && sample.value === 'keywords'
  return { ...applyElementPace(plan, sample.selection), graphics, ...(keywords && { emphasis }) }
}

function cuesWithin(cues: PlanCue[] | undefined, offset: number, duration: number): PlanCue[] | undefined {
  return cues
    ?.filter(({ start, end }) => start < offset + duration && end > offset)
    .map(cue => ({ ...cue, start: Math.max(0, cue.start - offset), end: Math.min(duration, cue.end - offset) }))
}

function sampleInsert({ id, kind, duration = 0 }: Material, length: number): MaterialInsert {
  const picture = kind === '图片'
  return {
    cueIndex: 0,
    materialId: id,
    ...(picture && { kind: 'image' as const }),
    start: 0.6,
    end: Math.min(length, 3.6, picture ? 4 : duration + 0.6),
    sourceStart: 0,
    layout: 'cover',
  }
}

function sampleGraphic(kind: string, text: string, cues: PlanCue[], duration: number): PlanGraphic {
  const spoken = cues
    .map(cue => cue.text)
    .join('')
    .match(/\d+(?:\.\d+)?%?/)?.[0]
  const number = kind === 'numbers' ? (spoken ?? '100') : ''
  return { kind, text, number, start: 0.3, end: duration - 0.2 } as PlanGraphic
}
