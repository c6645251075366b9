import { copyFile } from 'node:fs/promises'
import { basename } from 'node:path'
import type { AutopilotRequest, BatchRequest } from '../../shared/creation/autopilot.ts'
import type { WriteInput } from '../../shared/creation/writing-request.ts'
import type { SpeechRequest } from '../../shared/narration/speech-request.ts'
import type { TalkRequest } from '../../shared/narration/talk-request.ts'
import type { RenderConfig } from '../../shared/video/render-config.ts'
import { start } from '../autopilot/autopilot.ts'
import { control, submit } from '../autopilot/batch.ts'
import { taskViews } from '../library/resources.ts'
import { speech } from '../narration/speech/speech.ts'
import { talk, talkPlan } from '../narration/talk/talk.ts'
import { write } from '../narration/write.ts'
import { compose, preparePackaging } from '../render/compose.ts'
import { exportBundle } from '../render/export-bundle.ts'
import {
  editablePreview,
  editPackaging,
  finalizePackaging,
  type PlanRequest,
  recompose,
  retryPlanning,
} from '../render/planning/plan-operations.ts'
import { type OptionPreviewRequest, previewOption, previewStyle } from '../render/previews/previews.ts'
import { resume } from '../tasks/execution.ts'
import type { HostOperations } from './host-bridge.ts'
import type { Services } from './services.ts'

export const creationOperations = ({ engine, dialogs }: Services) =>
  ({
    write: { gated: true, run: (request: WriteInput) => write(engine, request) },
    speech: { gated: true, run: (request: SpeechRequest) => speech(engine, request) },
    'talk-plan': { run: (request: Parameters<typeof talkPlan>[1]) => talkPlan(engine, request) },
    talk: { gated: true, run: (request: TalkRequest) => talk(engine, request, { retryUnsubmitted: true }) },
    render: { gated: true, run: (config: RenderConfig) => compose(engine, config) },
    'prepare-packaging': { gated: true, run: (config: RenderConfig) => preparePackaging(engine, config) },
    recompose: { gated: true, run: (request: Parameters<typeof recompose>[1]) => recompose(engine, request) },
    'edit-packaging': { run: (request: Parameters<typeof editPackaging>[1]) => editPackaging(engine, request) },
    'editable-preview': { run: (request: PlanRequest) => editablePreview(engine, request) },
    'finalize-packaging': { run: (request: PlanRequest) => finalizePackaging(engine, request) },
    'retry-planning': { run: (id: string) => retryPlanning(engine, id) },
    'style-preview': { run: (config: RenderConfig) => previewStyle(engine, config) },
    'option-preview': { run: (request: OptionPreviewRequest) => previewOption(engine, request) },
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
    'export-bundle': {
      async run({ taskId, title }: { taskId: string; title?: string }) {
        const task = engine.state.tasks.find(({ id, operation }) => id === taskId && operation === 'render')
        if (task?.status !== 'succeeded') throw new Error('成片不可用')
        const folder = await dialogs.openFolder('选择导出目录')
        return folder ? { saved: true, files: await exportBundle(engine, task, folder, title) } : { saved: false }
      },
    },
  }) satisfies Partial<HostOperations>
