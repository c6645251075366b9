import { existsSync } from 'node:fs'
import type { Material } from '../../shared/library/library.ts'
import type { Engine } from '../tasks/engine.ts'

/** The asked materials of a project that a video can be made with; each counts once. */
export const usable = (engine: Engine, ids: string[], projectId: string): Material[] =>
  engine.state.materials
    .filter(one => ids.includes(one.id) && one.projectId === projectId && one.analysisStatus === 'success')
    .filter(one => existsSync(engine.state.files[one.videoId] ?? ''))
    .map(withPictureTime)

/** A picture can be shown for five seconds. */
export const withPictureTime = (material: Material): Material =>
  material.kind === '图片' ? { ...material, duration: 5 } : material
