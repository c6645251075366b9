import type { Operation } from '../shared/tasks/task.ts'
import { autopilotKind } from './autopilot/autopilot.ts'
import { autopilotBatchKind } from './autopilot/batch.ts'
import { avatarKinds } from './library/digital-people/kinds.ts'
import { musicKind } from './library/music/music-generation.ts'
import { characterAnalysisKind } from './library/presenters/character-analysis.ts'
import { narrationKinds } from './narration/kinds.ts'
import { writeKind } from './narration/write.ts'
import { publishCopyKind } from './publishing/copy/chat.ts'
import { renderKind } from './render/kind.ts'
import type { TaskKind } from './tasks/kinds.ts'

/** Every kind of task; each row comes from its feature. */
export const taskKinds = {
  write: writeKind,
  ...narrationKinds,
  render: renderKind,
  music: musicKind,
  'character-analysis': characterAnalysisKind,
  ...avatarKinds,
  autopilot: autopilotKind,
  'autopilot-batch': autopilotBatchKind,
  'publish-copy': publishCopyKind,
} satisfies { [O in Operation]: TaskKind<O> }
