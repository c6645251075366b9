import type { Material } from '../../../shared/library/library.ts'
import { inMilliseconds } from '../../../shared/seconds.ts'
import type { EmphasisMark, MaterialInsert, PlanCue, RenderPlan } from '../../../shared/video/render-plan.ts'
import { shortTitle } from '../planning/turns.ts'
import { withoutEmptyWords } from '../planning/wording.ts'
import { RENDERER } from '../renderer-version.ts'

// Turns a language model's reply into a plan: whatever doesn't fit the narration or the materials is left out.

export interface PlanOptions {
  cues: PlanCue[]
  materials: Material[]
  duration: number
  style: RenderPlan['style']
  disabledEffects?: number[] // sentences without effects
}

/** The records in a list that a model was asked for. */
const records = (list: unknown): Record<string, unknown>[] =>
  Array.isArray(list) ? list.filter(entry => entry && typeof entry === 'object') : []

export const isSwitchedOff = (cues: PlanCue[], disabledEffects: number[], index: number): boolean =>
  disabledEffects.includes(cues[index]?.sentenceIndex ?? index)

export function validatePlan(raw: Record<string, unknown>, options: PlanOptions): RenderPlan {
  const { cues, duration, style, disabledEffects = [] } = options
  const marks = style === 'highlight' ? emphasisOf(raw.emphasis, cues, disabledEffects) : []
  const title = String(raw.title || cues[0]?.text || '').replace(/[\r\n]/g, '')
  return {
    version: 1,
    renderer: RENDERER.name,
    rendererVersion: RENDERER.version,
    style,
    title: disabledEffects.includes(0) ? '' : withoutEmptyWords(shortTitle(title)),
    emphasis: marks,
    inserts: insertsOf(raw.inserts, options),
    cues,
    duration,
  }
}

function emphasisOf(raw: unknown, cues: PlanCue[], disabledEffects: number[]): EmphasisMark[] {
  const marks: EmphasisMark[] = []
  for (const { cueIndex, keyword: given } of records(raw)) {
    const cue = typeof cueIndex === 'number' ? cues[cueIndex] : undefined
    const keyword = String(given ?? '')
    if (!cue || !keyword || keyword.length > 12 || !cue.text.includes(keyword)) continue
    const index = cueIndex as number
    if (isSwitchedOff(cues, disabledEffects, index) || marks.some(mark => mark.cueIndex === index)) continue
    marks.push({ cueIndex: index, keyword, start: cue.start, end: cue.end })
  }
  if (marks.length) return marks
  return cues.flatMap(({ start, end, text }, cueIndex) =>
    isSwitchedOff(cues, disabledEffects, cueIndex) ? [] : [{ cueIndex, keyword: text.slice(0, 8), start, end }],
  )
}

const MOST_INSERTS = 6

function insertsOf(raw: unknown, { cues, materials, duration, disabledEffects = [] }: PlanOptions): MaterialInsert[] {
  const inserts: MaterialInsert[] = []
  for (const { cueIndex, materialId, sourceStart: asked, duration: wanted, layout } of records(raw)) {
    if (inserts.length === MOST_INSERTS) break
    const cue = typeof cueIndex === 'number' ? cues[cueIndex] : undefined
    const material = materials.find(({ id }) => id === materialId)
    if (!cue || !material || !Number.isFinite(asked) || !Number.isFinite(wanted)) continue
    const index = cueIndex as number
    if (isSwitchedOff(cues, disabledEffects, index)) continue
    const sourceStart = Math.max(0, asked as number)
    const start = Math.max(0.25, cue.start)
    const available = (material.duration ?? 0) - sourceStart
    const length = Math.min(wanted as number, available, duration - start, cue.end - start + 1.5, 5)
    const end = start + length
    if (!(length >= 0.5) || inserts.some(other => start < other.end && end > other.start)) continue
    inserts.push({
      cueIndex: index,
      materialId: material.id,
      ...(material.kind === '图片' && { kind: 'image' }),
      start: inMilliseconds(start),
      end: inMilliseconds(end),
      sourceStart: inMilliseconds(sourceStart),
      layout: layout === 'pip' ? 'pip' : 'cover',
    })
  }
  return inserts
}
