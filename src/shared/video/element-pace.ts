import type { EmphasisMark, MaterialInsert, PlanGraphic, RenderPlan } from './render-plan.ts'
import { materialPresentationEnabled, type VisualElementSelection } from './visual-elements.ts'

// Thins a plan's texts and pictures to the chosen pace and finds the cards that its narration gives rise to.

const PACES = {
  calm: { gap: 5, longest: 7, keywordSpacing: 12, shortest: 4.5 },
  balanced: { gap: 3, longest: 5.5, keywordSpacing: 9, shortest: 4.5 },
  brisk: { gap: 1.5, longest: 2.5, keywordSpacing: 6, shortest: 2.5 },
}

const FIGURE = /\d+(?:\.\d+)?[%％万亿倍元秒年个]?/
const STEP_WORDS = /首先|其次|最后|第一|第二|第三|步骤|[一二三]、/
const COMPARISON_WORDS = /相比|对比|相较|优于|低于/
const CHAPTER_WORDS = /首先|接下来|然后|最后|总结|其次|一方面|另一方面/

/** A new plan that follows the selection; the given one stays as it is. */
export function applyElementPace(given: RenderPlan, selection: VisualElementSelection): RenderPlan {
  const plan = structuredClone(given)
  const shows = (kind: 'title' | 'keywords') => selection.information.includes(kind)
  plan.visualElements = selection
  if (!shows('title')) plan.title = ''
  plan.emphasis = shows('keywords') ? pacedKeywords(plan, selection) : []
  plan.inserts = materialPresentationEnabled(selection) ? pacedInserts(plan, selection) : []
  plan.graphics = graphicsOf(plan, selection)
  return plan
}

function pacedKeywords({ emphasis, duration }: RenderPlan, { pace }: VisualElementSelection): EmphasisMark[] {
  let last = Number.NEGATIVE_INFINITY
  const spaced = emphasis.filter(({ start }) => {
    if (start < 4 || start - last < PACES[pace].keywordSpacing) return false
    last = start
    return true
  })
  return spaced.slice(0, Math.max(1, Math.ceil(duration / 12)))
}

function pacedInserts(plan: RenderPlan, { pace, motionMode }: VisualElementSelection): MaterialInsert[] {
  const { gap, longest, shortest } = PACES[pace]
  const kept: MaterialInsert[] = []
  for (const insert of plan.inserts.toSorted((a, b) => a.start - b.start)) {
    const { start, materialId, sourceStart = 0 } = insert
    const last = kept.at(-1)
    if (last && (start - last.start < gap || start < last.end + 0.2)) continue
    const own = insert.end - start
    const asset = plan.visualAssets?.[materialId]
    const available =
      asset?.kind === '图片' ? Number.POSITIVE_INFINITY : asset?.duration ? asset.duration - sourceStart : own
    const desired = asset && motionMode === 'smart' ? Math.max(own, shortest) : own
    const end = Math.min(plan.duration, start + Math.min(desired, available, longest))
    if (end - start >= 0.5) kept.push({ ...insert, end })
  }
  return kept
}

function graphicsOf(plan: RenderPlan, { pace, motionMode, information }: VisualElementSelection): PlanGraphic[] {
  const { gap, longest } = PACES[pace]
  const most = motionMode === 'smart' ? Math.max(1, Math.ceil(plan.duration / 15)) : 12
  const graphics: PlanGraphic[] = []
  for (const [cueIndex, { start, end: cueEnd, text }] of plan.cues.entries()) {
    if (graphics.length === most) break
    const since = start - (graphics.at(-1)?.start ?? Number.NEGATIVE_INFINITY)
    if (since < gap + 1) continue
    const figure = FIGURE.exec(text)?.[0] ?? ''
    const found = { numbers: !!figure, steps: STEP_WORDS.test(text), comparison: COMPARISON_WORDS.test(text) }
    const kind =
      (['numbers', 'steps', 'comparison'] as const).find(kind => found[kind] && information.includes(kind)) ??
      (information.includes('chapter') && CHAPTER_WORDS.test(text) ? 'chapter' : undefined)
    if (!kind || (kind === 'chapter' && cueIndex > 0 && since < 10)) continue
    const end = Math.min(plan.duration, Math.max(cueEnd, start + 3.5), start + longest)
    if (plan.inserts.some(insert => start < insert.end && end > insert.start)) continue
    graphics.push({ kind, text, number: kind === 'numbers' ? figure : '', start, end, cueIndex })
  }
  return graphics
}
