import { characterAnalysisKind } from './library/character-analysis.ts'
import { musicKind } from './library/music-generation.ts'
import { narrationKinds } from './narration/kinds.ts'
import { writeKind } from './narration/write.ts'
import type { TaskKinds } from './tasks/kinds.ts'

/** Every kind of task; each row comes from its feature. */
export const taskKinds = {
  write: writeKind,
  ...narrationKinds,
  music: musicKind,
  'character-analysis': characterAnalysisKind,
} satisfies TaskKinds
