import { shipped } from '../../src/desktop/base/resources.ts'
import { importCharacters } from '../../src/desktop/library/presenters/presenter-import.ts'
import { align } from '../../src/desktop/narration/alignment/align.ts'
import { speech } from '../../src/desktop/narration/speech/speech.ts'
import { talk, talkPlan } from '../../src/desktop/narration/talk/talk.ts'
import { talkCapabilities } from '../../src/desktop/narration/talk/talk-capabilities.ts'
import type { Engine } from '../../src/desktop/tasks/engine.ts'
import type { AlignmentResult } from '../../src/shared/narration/alignment.ts'
import type { SpeechRequest } from '../../src/shared/narration/speech-request.ts'
import type { TalkRequest } from '../../src/shared/narration/talk-request.ts'
import type { TaskResult } from '../../src/shared/tasks/task.ts'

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
  const cost = wish.talk?.quality === 'high' ? await confirmCost(engine, { speechId: narration.id, ...project }) : {}
  const request = { characterId: character!.id, speechId: narration.id, ...project, ...wish.talk, ...cost }
  const video = await talk(engine, request, { retryUnsubmitted: true })
  return { narration, video, alignment: await align(engine, narration.id, wish.script) }
}

/** What the user agrees to before a talk of high quality is made. */
async function confirmCost(engine: Engine, source: Parameters<typeof talkPlan>[1]): Promise<Partial<TalkRequest>> {
  const { high } = (await talkCapabilities(engine)).qualities
  const { fingerprint } = await talkPlan(engine, source)
  const priceVersion = high.prices![0]!.price!.version
  return { priceVersion, configVersion: high.configVersion, planFingerprint: fingerprint }
}
