import type { OutputFrame } from '../../shared/output-frame.ts'
import { deriveOutputFrame } from '../../shared/single-creation-model.ts'
import { presets } from '../../shared/subtitle-styles.ts'
import type { SubtitlePreset } from '../../shared/subtitle-types.ts'
import { mediaFrame } from '../../shared/talk-format.ts'
import type { Task } from '../../shared/task.ts'
import type { Engine } from '../tasks/engine.ts'

// What a render is made from.

export const MISSING_MATERIALS = '部分插入素材不可用，已保留人物画面继续制作'

export const creationOf = ({ creationId, projectId }: { creationId?: string; projectId?: string }) =>
  creationId ?? projectId

/** The frame in which a talk is composed: that of its video. */
export const frameOf = (talk: Task<'talk'>): OutputFrame =>
  talk.payload.resolution ? mediaFrame(talk.media!) : deriveOutputFrame({ metadata: talk.media })

export function findSpeech(engine: Engine, { payload }: Task<'talk'>): Task<'speech'> {
  const speech = engine.state.tasks.find(({ id, operation }) => id === payload.speechId && operation === 'speech')
  if (speech?.payload.projectId !== payload.projectId) throw new Error('口播配音不属于当前工程')
  return speech as Task<'speech'>
}

/** Caption presets that ship, then the user's own. */
export const captionPresets = (engine: Engine): SubtitlePreset[] => [
  ...presets,
  ...(engine.libraryPreferences?.get().library.captionTemplates ?? []),
]
