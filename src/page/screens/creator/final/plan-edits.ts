import type { RenderPlan } from '../../../../shared/video/render-plan.ts'

// A plan as its editor shows it: what is said when, and what is shown meanwhile.

export interface CueEdits {
  text: string
  start: number
  end: number
  keyword: string
  materialId: string // empty: the presenter
  insertStart: number
  insertEnd: number
  sourceStart: number
  layout: 'cover' | 'pip'
}

export interface PlanEdits {
  title: string
  cues: CueEdits[]
}

/** The edits that change nothing. Where no material is shown, they propose when one could be. */
export const editsOf = ({ title, cues, inserts, emphasis, duration }: RenderPlan): PlanEdits => ({
  title,
  cues: cues.map(({ text, start, end }, index) => {
    const insert = inserts.find(({ cueIndex }) => cueIndex === index)
    const proposed = start + Math.max(0.5, Math.min(2, end - start))
    return {
      text,
      start,
      end,
      keyword: emphasis.find(({ cueIndex }) => cueIndex === index)?.keyword ?? '',
      materialId: insert?.materialId ?? '',
      insertStart: insert?.start ?? start,
      insertEnd: insert?.end ?? Math.min(duration, proposed),
      sourceStart: insert?.sourceStart ?? 0,
      layout: insert?.layout ?? 'cover',
    }
  }),
})
