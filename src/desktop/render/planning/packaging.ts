import type { Material } from '../../../shared/library/library.ts'
import { creationOf } from '../../../shared/tasks/links.ts'
import type { CueEdit, PlanEdit } from '../../../shared/video/packaging-edit.ts'
import type { EmphasisMark, MaterialInsert, PlanCue, RenderPlan } from '../../../shared/video/render-plan.ts'
import { digest } from '../../base/digest.ts'

// Edits of a finished plan. A plan is never changed: every edit is a new one that names its parent.

const TOLERANCE = 0.001

export function editPlan(plan: RenderPlan, edits: PlanEdit, materials: Material[]): RenderPlan {
  if (!Array.isArray(edits?.cues) || edits.cues.length !== plan.cues.length)
    throw new Error('画面安排不完整，请重新打开')
  const cues = edits.cues.map((edit, i) => editedCue(plan.cues[i]!, edit, i + 1, plan.duration))
  if (cues.some((cue, i) => i > 0 && cue.start < cues[i - 1]!.end - TOLERANCE)) throw new Error('字幕时间不能重叠')
  const emphasis: EmphasisMark[] = []
  const inserts: MaterialInsert[] = []
  for (const [cueIndex, edit] of edits.cues.entries()) {
    const cue = cues[cueIndex]!
    if (edit.keyword) {
      if (edit.keyword.length > 12 || !cue.text.includes(edit.keyword))
        throw new Error('强调词须来自本条字幕，且不超过12字')
      if (plan.style === 'highlight') emphasis.push({ cueIndex, keyword: edit.keyword, start: cue.start, end: cue.end })
    }
    if (!edit.materialId) continue
    const insert = editedInsert(edit, cueIndex, materials, plan.duration)
    if (inserts.some(other => insert.start < other.end && other.start < insert.end)) throw new Error('插入镜头不能重叠')
    inserts.push(insert)
  }
  return {
    ...structuredClone(plan),
    title: typeof edits.title === 'string' ? edits.title.trim().slice(0, 40) : plan.title,
    cues,
    emphasis,
    inserts,
    editedAt: Date.now(),
    parentHash: digest(plan),
  }
}

function editedCue(cue: PlanCue, { text, start, end }: CueEdit, number: number, duration: number): PlanCue {
  const readable = typeof text === 'string' && text.trim() && text.length <= 200
  const timed = Number.isFinite(start) && start >= 0 && end > start && end <= duration + TOLERANCE
  if (!readable || !timed) throw new Error(`第 ${number} 条字幕的文字或时间无效`)
  return { ...cue, text: text.trim(), start, end }
}

function editedInsert(edit: CueEdit, cueIndex: number, materials: Material[], duration: number): MaterialInsert {
  const material = materials.find(({ id }) => id === edit.materialId)
  if (!material) throw new Error('所选镜头不在本次素材范围内')
  const { sourceStart = Number.NaN, insertStart: start = Number.NaN, insertEnd: end = Number.NaN, layout } = edit
  const length = end - start
  const fits =
    sourceStart >= 0 &&
    start >= 0 &&
    end <= duration + TOLERANCE &&
    length >= 0.5 &&
    length <= 5 &&
    sourceStart + length <= (material.duration ?? 0) + TOLERANCE
  if (!fits) throw new Error(`第 ${cueIndex + 1} 处素材的源片段或插入时间超出范围`)
  if (layout !== 'cover' && layout !== 'pip') throw new Error('素材呈现方式无效')
  const kind = material.kind === '图片' ? { kind: 'image' as const } : {}
  return { cueIndex, materialId: material.id, ...kind, sourceStart, start, end, layout }
}

interface Configured {
  projectId?: string
  creationId?: string
  mainId?: string
  subtitlePreset?: string
  musicId?: string
  volume?: number
  style?: string
  soundMode?: string
  soundVolume?: number
  visualElements?: unknown
  materials?: string[]
  requestedMaterials?: string[]
  disabledEffects?: number[]
}

/** May a stored plan serve this configuration? Lists must agree in their order too. */
export function configMatches(payload: Configured, config: Configured): boolean {
  const same = ['projectId', 'mainId', 'subtitlePreset', 'musicId', 'volume', 'style'] as const
  return (
    creationOf(payload) === creationOf(config) &&
    same.every(field => payload[field] === config[field]) &&
    (payload.soundMode ?? 'off') === (config.soundMode ?? 'off') &&
    Number(payload.soundVolume ?? 50) === Number(config.soundVolume ?? 50) &&
    digest(payload.visualElements ?? null) === digest(config.visualElements ?? null) &&
    digest(payload.requestedMaterials ?? payload.materials ?? []) === digest(config.materials ?? []) &&
    digest(payload.disabledEffects ?? []) === digest(config.disabledEffects ?? [])
  )
}
