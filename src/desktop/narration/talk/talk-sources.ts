import type { Character } from '../../../shared/library/library.ts'
import type { TalkRequest } from '../../../shared/narration/talk-request.ts'
import { creationOf } from '../../../shared/tasks/links.ts'
import type { Task } from '../../../shared/tasks/task.ts'
import type { Engine } from '../../tasks/engine.ts'

type Wanted = Pick<TalkRequest, 'speechId' | 'projectId' | 'creationId'>

/** A narration of this very project and creation that has been finished, though it may have lost its file since. */
export function finishedSpeech(
  engine: Engine,
  { speechId, projectId, creationId }: Wanted,
): Task<'speech'> | undefined {
  const speech = engine.find('speech', speechId)
  if (!speech?.outputId || speech.payload.projectId !== projectId) return undefined
  return !creationId || creationId === creationOf(speech.payload) ? speech : undefined
}

export function talkSources(
  engine: Engine,
  request: Pick<TalkRequest, 'characterId'> & Wanted,
): { character: Character; speech: Task<'speech'> } {
  const character = engine.state.characters.find(({ id }) => id === request.characterId)
  const speech = finishedSpeech(engine, request)
  if (!character || !speech) throw new Error('请先生成配音并选择可用的出镜形象')
  return { character, speech }
}
