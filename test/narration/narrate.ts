import { shipped } from '../../src/desktop/base/resources.ts'
import { importCharacters } from '../../src/desktop/library/presenter-import.ts'
import { align } from '../../src/desktop/narration/align.ts'
import { speech } from '../../src/desktop/narration/speech.ts'
import { talk } from '../../src/desktop/narration/talk.ts'
import type { Engine } from '../../src/desktop/tasks/engine.ts'
import type { AlignmentResult } from '../../src/shared/alignment.ts'
import type { SpeechRequest } from '../../src/shared/speech-request.ts'
import type { TalkRequest } from '../../src/shared/talk-request.ts'
import type { TaskResult } from '../../src/shared/task.ts'

export interface Wish {
  script: string
  speech?: Partial<SpeechRequest>
  talk?: Partial<TalkRequest>
}

export interface Narrated {
  narration: TaskResult
  video: TaskResult
  alignment: AlignmentResult
}

/** What a user does: bring a presenter, hear the narration, see it spoken, and have its words timed. */
export async function narrate(engine: Engine, wish: Wish): Promise<Narrated> {
  const project = { projectId: 'p', creationId: 'c' }
  const [character] = await importCharacters(engine, [shipped('characters', 'ruoxi.mp4')])
  const narration = await speech(engine, { text: wish.script, voiceId: 'qingliang', ...project, ...wish.speech })
  const request = { characterId: character!.id, speechId: narration.id, ...project, ...wish.talk }
  const video = await talk(engine, request, { retryUnsubmitted: true })
  return { narration, video, alignment: await align(engine, narration.id, wish.script) }
}
