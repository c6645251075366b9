import type { Material } from '../../../shared/library/library.ts'
import type { RenderPlan, StoryboardScene } from '../../../shared/video/render-plan.ts'

// A model with little room designs a few seconds at a time.

const LONGEST = 8 // seconds

export const splitScenes = (scenes: StoryboardScene[]): StoryboardScene[] =>
  scenes.flatMap(scene => {
    const { id, start, end } = scene
    if (!id || !Number.isFinite(start) || !(end - start > 0) || end === Number.POSITIVE_INFINITY) return []
    const count = Math.max(1, Math.ceil((end - start) / LONGEST))
    const edge = (i: number) => start + ((end - start) * i) / count
    return Array.from({ length: count }, (_, i) =>
      partOf(scene, count > 1 ? `${id}-part-${i}` : id, edge(i), edge(i + 1)),
    )
  })

function partOf(scene: StoryboardScene, id: string, start: number, end: number): StoryboardScene {
  const said = scene.items.map((text, i) => ({ text, at: scene.itemStarts?.[i] ?? scene.start }))
  const own = said.filter(({ at }) => at >= start && at < end)
  const items = own.length ? own : [{ text: scene.heading, at: start }]
  const plays = scene.materialId && scene.kind !== 'image'
  return {
    ...scene,
    id,
    start,
    end,
    items: items.map(({ text }) => text),
    itemStarts: items.map(({ at }) => Math.max(start, at)),
    ...(plays && { sourceStart: (scene.sourceStart ?? 0) + start - scene.start }),
  }
}

export interface SceneData {
  scene: StoryboardScene
  script: string
  theme: RenderPlan['visualTheme']
  materials: unknown[]
}

/** What a part is designed from; as long as this stays the same, so may its artwork. */
export function dataOf(
  scene: StoryboardScene,
  { subtitleCues, cues, visualTheme }: RenderPlan,
  { script, materials }: { script: string; materials: Material[] },
): SceneData {
  const said = (subtitleCues ?? cues).filter(({ start, end }) => end > scene.start && start < scene.end)
  return {
    scene,
    script: said.map(({ text }) => text).join('') || script.slice(0, 160),
    theme: visualTheme,
    materials: materials
      .filter(({ id }) => id === scene.materialId)
      .map(({ id, kind, title, name, width, height, description = '' }) => {
        return { id, kind, name: title || name, width, height, description: description.slice(0, 200) }
      }),
  }
}
