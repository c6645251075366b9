import type { Material } from '../../../shared/library/library.ts'
import type { MaterialInsert, PlanCue, RenderPlan } from '../../../shared/video/render-plan.ts'
import { isSwitchedOff } from '../composition/plan-validation.ts'

// Where the narration says the name of a material, the picture shows it, whatever was planned for that moment.

const LONGEST = 5
const SHORTEST = 2.5

type NamedMaterial = Pick<Material, 'id' | 'kind' | 'title' | 'duration'> & { name?: string }

/** A new plan whose inserts show named materials where they are named; a later material wins over an earlier one. */
export function anchorNamedMaterials(
  plan: RenderPlan,
  materials: NamedMaterial[],
  disabledEffects: number[] = [],
): RenderPlan {
  let inserts = plan.inserts
  for (const material of materials) {
    const cueIndex = cueThatNames(termOf(material), plan.cues)
    if (cueIndex === undefined || isSwitchedOff(plan.cues, disabledEffects, cueIndex)) continue
    const image = material.kind === '图片'
    const { start } = plan.cues[cueIndex]!
    const available = image ? LONGEST : (material.duration ?? Number.NaN)
    const end = Math.min(plan.duration, start + Math.min(LONGEST, available))
    if (!(available >= SHORTEST && end - start >= SHORTEST)) continue
    const anchored: MaterialInsert = {
      cueIndex,
      materialId: material.id,
      ...(image && { kind: 'image' }),
      start,
      end,
      sourceStart: 0,
      layout: 'cover',
    }
    const others = inserts.filter(
      insert => insert.materialId !== material.id && !(insert.start < end && insert.end > start),
    )
    inserts = [...others, anchored]
  }
  return { ...plan, inserts: inserts.toSorted((a, b) => a.start - b.start) }
}

/** What the user may call a material: the last part of its name, unless that is a number or a digest. */
function termOf({ title, name }: NamedMaterial): string | undefined {
  const term = (title || name || '')
    .replace(/\.[a-z\d]{2,5}$/i, '')
    .split(/[-—_·/\\]+/)
    .at(-1)!
    .trim()
  const telling = term.length >= 3 && term.length <= 24 && /\p{L}/u.test(term) && !/^[\da-f-]+$/i.test(term)
  return telling ? term.toLowerCase() : undefined
}

/** The cue in which a term begins; a Latin term must stand as a word of its own. */
function cueThatNames(term: string | undefined, cues: PlanCue[]): number | undefined {
  const text = cues
    .map(cue => cue.text)
    .join('')
    .toLowerCase()
  const at = term ? text.indexOf(term) : -1
  if (!term || at < 0) return undefined
  const neighbours = text.charAt(at - 1) + text.charAt(at + term.length)
  if (/[a-z]/.test(term) && /[a-z\d]/.test(neighbours)) return undefined
  let length = 0
  return cues.findIndex(cue => (length += cue.text.length) > at)
}
