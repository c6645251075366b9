import { deriveOutputFrame, type OutputFrame } from '../../shared/creation/output-frame.ts'
import type { Material } from '../../shared/library/library.ts'
import { mediaFrame } from '../../shared/narration/talk-format.ts'
import type { Task } from '../../shared/tasks/task.ts'
import type { RenderPlan, VisualAsset } from '../../shared/video/render-plan.ts'
import { presets } from '../../shared/video/subtitle-styles.ts'
import type { SubtitlePreset } from '../../shared/video/subtitle-types.ts'
import type { Engine } from '../tasks/engine.ts'
import { usable } from './materials.ts'
import { arrange } from './sound-effects.ts'

// What a render is made from, and what of it can be shown today.

export const MISSING_MATERIALS = '部分插入素材不可用，已保留人物画面继续制作'

/** The frame in which a talk is composed: that of its video. */
export const frameOf = (talk: Task<'talk'>): OutputFrame =>
  talk.payload.resolution ? mediaFrame(talk.media!) : deriveOutputFrame({ metadata: talk.media })

export function findSpeech(engine: Engine, { payload }: Task<'talk'>): Task<'speech'> {
  const speech = engine.find('speech', payload.speechId)
  if (speech?.payload.projectId !== payload.projectId) throw new Error('口播配音不属于当前工程')
  return speech!
}

/** Caption presets that ship, then the user's own. */
export const captionPresets = (engine: Engine): SubtitlePreset[] => [
  ...presets,
  ...(engine.libraryPreferences?.get().library.captionTemplates ?? []),
]

const visualAsset = ({ kind, title, name, duration, description = '', analysis, width = 0, height = 0 }: Material) =>
  ({
    kind,
    name: title || name || '',
    duration,
    description,
    subject: analysis?.subjectPosition,
    width,
    height,
  }) as VisualAsset

export const visualAssets = (materials: Material[]): Record<string, VisualAsset> =>
  Object.fromEntries(materials.map(material => [material.id, visualAsset(material)]))

/** A plan without the materials that have gone since it was made: what was said about them stays. */
export function withoutLost(plan: RenderPlan, materials: Pick<Material, 'id'>[]): RenderPlan {
  const isThere = (wanted?: string) => materials.some(({ id }) => id === wanted)
  return {
    ...plan,
    inserts: plan.inserts.filter(({ materialId }) => isThere(materialId)),
    scenes: plan.scenes?.map(scene => {
      const { materialId, kind, sourceStart, ...words } = scene
      return !materialId || isThere(materialId) ? scene : words
    }),
  }
}

/** A task's plan as it can be drawn today, with its sounds. */
export function presentPlan(engine: Engine, { payload, plan }: Task<'render'>): RenderPlan {
  const materials = usable(engine, payload.materials, payload.projectId)
  const present = { ...withoutLost(plan!, materials), visualAssets: visualAssets(materials) }
  return { ...present, soundEffects: arrange(present, payload.soundMode, payload.soundVolume) }
}
