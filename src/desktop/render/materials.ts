import type { Material } from '../../shared/library/library.ts'
import type { Engine } from '../tasks/engine.ts'

/** The asked materials of a project that a video can be made with, in the user's order; each counts once. */
export const usable = (engine: Engine, ids: string[], projectId: string): Material[] =>
  [...new Set(ids)]
    .flatMap(id => engine.state.materials.find(one => one.id === id) ?? [])
    .filter(one => one.projectId === projectId && one.analysisStatus === 'success')
    .filter(one => engine.has(one.videoId))
    .map(withPictureTime)

/** A picture can be shown for five seconds. */
export const withPictureTime = (material: Material): Material =>
  material.kind === '图片' ? { ...material, duration: 5 } : material
