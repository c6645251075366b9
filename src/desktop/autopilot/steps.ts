import type { AutopilotInput } from '../../shared/creation/autopilot.ts'
import type { TextResult, WriteInput } from '../../shared/creation/writing-request.ts'
import type { SpeechRequest } from '../../shared/narration/speech-request.ts'
import type { TalkRequest } from '../../shared/narration/talk-request.ts'
import type { TaskResult } from '../../shared/tasks/task.ts'
import { speech } from '../narration/speech/speech.ts'
import { talk, talkPlan } from '../narration/talk/talk.ts'
import { write } from '../narration/write.ts'
import { compose, retryPlanning } from '../render/operations.ts'
import type { Engine } from '../tasks/engine.ts'
import type { ResumeOptions } from '../tasks/kinds.ts'

/** The operations that one-click creation is made of. */
export interface Steps {
  write(engine: Engine, request: WriteInput, options: ResumeOptions): Promise<TextResult>
  speech(engine: Engine, request: SpeechRequest): Promise<TaskResult>
  talkPlan(engine: Engine, request: Parameters<typeof talkPlan>[1]): Promise<{ fingerprint: string }>
  talk(engine: Engine, request: TalkRequest, options: ResumeOptions): Promise<TaskResult>
  compose(engine: Engine, config: Composition, options: ResumeOptions): Promise<TaskResult>
  retryPlanning(engine: Engine, renderId: string): Promise<TaskResult>
}

export interface Composition extends AutopilotInput {
  mainId: string
  planId: string
  disabledEffects: number[]
}

export const ownSteps: Steps = {
  write,
  speech,
  talkPlan,
  talk,
  compose,
  retryPlanning,
}
