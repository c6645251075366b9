import type { AutopilotInput } from '../../shared/autopilot.ts'
import type { SpeechRequest } from '../../shared/speech-request.ts'
import type { TalkRequest } from '../../shared/talk-request.ts'
import type { TaskResult } from '../../shared/task.ts'
import type { TextResult, WriteInput } from '../../shared/writing-request.ts'
import { speech } from '../narration/speech.ts'
import { talk, talkPlan } from '../narration/talk.ts'
import { write } from '../narration/write.ts'
import type { Engine } from '../tasks/engine.ts'

/** The operations that one-click creation is made of. */
export interface Steps {
  write(engine: Engine, request: WriteInput): Promise<TextResult>
  speech(engine: Engine, request: SpeechRequest): Promise<TaskResult>
  talkPlan(engine: Engine, request: Parameters<typeof talkPlan>[1]): Promise<{ fingerprint: string }>
  talk(engine: Engine, request: TalkRequest): Promise<TaskResult>
  compose(engine: Engine, config: Composition): Promise<TaskResult>
  retryPlanning(engine: Engine, renderId: string): Promise<TaskResult>
}

export interface Composition extends AutopilotInput {
  mainId: string
  planId: string
  disabledEffects: number[]
}

export const steps: Steps = {
  write,
  speech,
  talkPlan,
  talk,
  compose: async () => Promise.reject(new Error('此功能暂不可用，请更新岚音口播后重试')),
  retryPlanning: async () => Promise.reject(new Error('此功能暂不可用，请更新岚音口播后重试')),
}
