import { autopilotKind } from './library/autopilot.ts'
import { autopilotBatchKind } from './library/autopilot-batch.ts'
import { avatarKinds } from './library/avatar/kinds.ts'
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
  ...avatarKinds,
  autopilot: autopilotKind,
  'autopilot-batch': autopilotBatchKind,
} satisfies TaskKinds
