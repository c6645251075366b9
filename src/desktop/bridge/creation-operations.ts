import { basename, extname } from 'node:path'
import { start } from '../autopilot/autopilot.ts'
import { control, submit } from '../autopilot/batch.ts'
import { copyFile } from '../base/files.ts'
import { safeName } from '../base/safe-name.ts'
import { creationsShowing, creationTasks, taskList } from '../library/task-lists.ts'
import { speech } from '../narration/speech/speech.ts'
import { talk, talkPlan } from '../narration/talk/talk.ts'
import { write } from '../narration/write.ts'
import { exportBundle } from '../render/export-bundle.ts'
import {
  composeVideo,
  editablePreview,
  editPackaging,
  finalizePackaging,
  preparePackaging,
  previewOption,
  previewStyle,
  recompose,
  retryPlanning,
} from '../render/operations.ts'
import { resume } from '../tasks/execution.ts'
import type { HostOperations } from './host-bridge.ts'
import type { Services } from './services.ts'

export const creationOperations = ({ engine, dialogs }: Services) =>
  ({
    write: { gated: true, run: request => write(engine, request) },
    speech: { gated: true, run: request => speech(engine, request) },
    talkPlan: { run: request => talkPlan(engine, request) },
    talk: { gated: true, run: request => talk(engine, request, { retryUnsubmitted: true }) },
    render: { gated: true, run: config => composeVideo(engine, config) },
    preparePackaging: { gated: true, run: config => preparePackaging(engine, config) },
    recompose: { gated: true, run: request => recompose(engine, request) },
    editPackaging: { run: request => editPackaging(engine, request) },
    editablePreview: { run: request => editablePreview(engine, request) },
    finalizePackaging: { run: request => finalizePackaging(engine, request) },
    retryPlanning: { run: (id, planOnly) => retryPlanning(engine, id, planOnly) },
    previewStyle: { run: config => previewStyle(engine, config) },
    previewOption: { run: request => previewOption(engine, request) },
    autopilot: { gated: true, run: input => start(engine, input) },
    autopilotBatch: { gated: true, run: input => submit(engine, input) },
    autopilotBatchControl: { run: request => control(engine, request) },
    resumeTask: { run: id => resume(engine, id, { retryUnsubmitted: true }) },
    taskSnapshot: { run: async since => taskList(engine, since) },
    creationsShowing: { run: async id => creationsShowing(engine, id) },
    creationTasks: { run: async id => creationTasks(engine, id) },
    exportMedia: {
      async run(id, name) {
        const file = engine.file(id)
        const target = await dialogs.saveFile(name ? safeName(name, extname(file)) : basename(file))
        if (target) await copyFile(file, target)
        return { saved: !!target }
      },
    },
    exportBundle: {
      async run({ taskId, title }) {
        const task = engine.find('render', taskId)
        if (task?.status !== 'succeeded') throw new Error('成片不可用')
        const folder = await dialogs.openFolder('选择导出目录')
        return folder ? { saved: true, files: await exportBundle(engine, task, folder, title) } : { saved: false }
      },
    },
  }) satisfies Partial<HostOperations>
