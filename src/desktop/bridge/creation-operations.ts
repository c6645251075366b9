import { copyFile } from 'node:fs/promises'
import { basename } from 'node:path'
import type { AutopilotRequest, BatchRequest } from '../../shared/autopilot.ts'
import type { SpeechRequest } from '../../shared/speech-request.ts'
import type { TalkRequest } from '../../shared/talk-request.ts'
import type { WriteInput } from '../../shared/writing-request.ts'
import { start } from '../library/autopilot.ts'
import { control, submit } from '../library/autopilot-batch.ts'
import { taskViews } from '../library/resources.ts'
import { speech } from '../narration/speech.ts'
import { talk, talkPlan } from '../narration/talk.ts'
import { write } from '../narration/write.ts'
import { resume } from '../tasks/execution.ts'
import type { HostOperations } from './host-bridge.ts'
import type { Services } from './services.ts'

const MISSING = [
  'render',
  'prepare-packaging',
  'recompose',
  'edit-packaging',
  'editable-preview',
  'finalize-packaging',
  'retry-planning',
  'style-preview',
  'option-preview',
  'export-bundle',
] as const

export const creationOperations = ({ engine, dialogs }: Services) =>
  ({
    write: { gated: true, run: (request: WriteInput) => write(engine, request) },
    speech: { gated: true, run: (request: SpeechRequest) => speech(engine, request) },
    'talk-plan': { run: (request: Parameters<typeof talkPlan>[1]) => talkPlan(engine, request) },
    talk: { gated: true, run: (request: TalkRequest) => talk(engine, request, { retryUnsubmitted: true }) },
    autopilot: { gated: true, run: (input: AutopilotRequest) => start(engine, input) },
    'autopilot-batch': { gated: true, run: (input: BatchRequest) => submit(engine, input) },
    'autopilot-batch-control': { run: (request: Parameters<typeof control>[1]) => control(engine, request) },
    'resume-task': { run: (id: string) => resume(engine, id, { retryUnsubmitted: true }) },
    'task-snapshot': { run: async () => taskViews(engine) },
    export: {
      async run(id: string) {
        const file = engine.file(id)
        const target = await dialogs.saveFile(basename(file))
        if (target) await copyFile(file, target)
        return { saved: !!target }
      },
    },

    ...(Object.fromEntries(
      MISSING.map(name => [
        name,
        { run: async () => Promise.reject(new Error('此功能暂不可用，请更新岚音口播后重试')) },
      ]),
    ) as unknown as Record<(typeof MISSING)[number], HostOperations['write']>),
  }) satisfies Partial<HostOperations>
