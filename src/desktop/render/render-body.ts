import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { MediaInfo } from '../../shared/library/media.ts'
import type { Task, TaskResult } from '../../shared/tasks/task.ts'
import { correctedSubtitles } from '../../shared/video/corrected-subtitles.ts'
import { rename, rm } from '../base/files.ts'
import { ffmpeg, ffprobe, MediaError, probe } from '../base/media.ts'
import { align } from '../narration/alignment/align.ts'
import { type Engine, startAttempt } from '../tasks/engine.ts'
import { makeOutputFolder, outputFile } from '../tasks/execution.ts'
import type { ResumeOptions } from '../tasks/kinds.ts'
import { outputIdOf } from '../tasks/state.ts'
import { artifacts } from './artifacts.ts'
import { useStoryboardFallback } from './artwork/fallback.ts'
import { ensureArtwork } from './artwork/make-artwork.ts'
import { layoutCheck } from './checks/layout-check.ts'
import { inspect, lastsAsLong } from './checks/quality.ts'
import { cuesFromAlignment } from './composition/narration-cues.ts'
import { usable } from './materials.ts'
import { planRender, refreshSubtitles } from './planning/planning.ts'
import { candidate, commit } from './render-receipt.ts'
import { ArtworkFailure, type RenderProgress, render } from './run-renderer.ts'
import { findSpeech, MISSING_MATERIALS, presentPlan } from './sources.ts'
import { stageRender } from './staging.ts'
import { tidyRender } from './tidy.ts'
import { warn } from './warn.ts'

// One run of a render. Each step goes on from what the task already holds, so a run can be taken up anywhere.

interface Run extends ResumeOptions {
  talk: Task<'talk'>
  planOnly: boolean
}

export async function renderBody(engine: Engine, task: Task<'render'>, run: Run): Promise<TaskResult> {
  try {
    return await steps(engine, task, run)
  } catch (error) {
    const open = (task.planningAttempt && !task.plan) || task.artworkAttempt?.state === 'unknown'
    await engine.notify(task, open ? 'unknown' : 'failed', { message: (error as Error).message })
    throw error
  }
}

async function steps(engine: Engine, task: Task<'render'>, { talk, planOnly, ...options }: Run): Promise<TaskResult> {
  const { payload } = task
  const folder = join(engine.root, 'renders', task.id)
  await mkdir(folder, { recursive: true })
  await makeOutputFolder(engine)
  startAttempt(task)
  task.renderAttemptStartedAt = Date.now()
  await engine.notify(task, 'running', { stage: 'alignment', progress: 0 })

  const speech = findSpeech(engine, talk)
  const script = speech.payload.text
  const duration = payload.previewSeconds || talk.media!.duration
  const materials = usable(engine, payload.materials, payload.projectId)
  if (!task.plan) {
    const cues = cuesFromAlignment(await align(engine, speech.id, script), duration)
    if (!cues.length) throw new Error('字幕对齐没有返回有效分句')
    await planRender(engine, task, { cues, script, duration, materials }, options)
    const corrected = correctedSubtitles(engine.state.tasks, talk.id, payload.subtitlePreset)
    if (corrected && !payload.previewSeconds)
      Object.assign(task.plan!, { subtitleCues: structuredClone(corrected), subtitleEdited: true })
  }
  const { width, height } = payload.outputFrame
  await ensureArtwork(engine, task, { script, width, height, materials }, options)
  refreshSubtitles(task.plan!, script)
  if (planOnly) {
    await engine.notify(task, 'planned', { stage: 'planned' })
    return engine.result(task)
  }

  const output = outputFile(engine, task)
  const make = async () => {
    const plan = presentPlan(engine, task)
    if (plan.inserts.length < task.plan!.inserts.length) warn(task, MISSING_MATERIALS)
    task.plan = plan
    await engine.save()
    await stageRender(engine, task, folder, { talk, speech, duration })
    return capture(engine, task, folder, output)
  }
  const rendered = await make().catch(async error => {
    if (!(error instanceof ArtworkFailure)) throw error
    await useStoryboardFallback(engine, task, error)
    return make()
  })
  await finish(engine, task, { folder, output, rendered, duration })
  return engine.result(task)
}

const SAVE_PROGRESS_EVERY = 1500

/** The rendered file: one that an earlier run finished, else a new one. */
async function capture(engine: Engine, task: Task<'render'>, folder: string, output: string): Promise<string> {
  const part = output.replace(/\.mp4$/, '.part.mp4')
  const earlier = await candidate(task, folder, [output, part])
  if (earlier) return earlier
  await engine.notify(task, 'running', { stage: 'capture', progress: 0, lastProgressAt: Date.now() })
  const onProgress = (progress: RenderProgress) => {
    const now = Date.now()
    Object.assign(task, progress, { updatedAt: now, lastProgressAt: now, eventSequence: (task.eventSequence ?? 0) + 1 })
    if (now - (task.progressSavedAt ?? 0) > SAVE_PROGRESS_EVERY) {
      task.progressSavedAt = now
      engine.save().catch(() => {}) // the next save of a step reports a full disk
    }
    engine.emit({ ...engine.taskView(task), projectId: task.payload.projectId, status: 'running', ...progress })
  }
  await render({ projectDir: folder, output: part, ffmpeg, ffprobe, onProgress })
  await commit(task, part, engine.save)
  return part
}

interface Finished {
  folder: string
  output: string
  rendered: string
  duration: number
}

async function finish(
  engine: Engine,
  task: Task<'render'>,
  { folder, output, rendered, duration }: Finished,
): Promise<void> {
  await engine.notify(task, 'running', { stage: 'checking', progress: 99 })
  const media = await probe(rendered).catch(error => {
    // Only what was really read and found wanting is thrown away.
    const { started, definitive } = error.cause ?? {}
    if (error instanceof MediaError && !(started && definitive)) throw error
    return undefined
  })
  if (!media || !isWhole(media, duration, task.payload.outputFrame)) {
    // Kept with its receipt, the same bad file would be found and refused at every retry.
    delete task.renderReceipt
    await rm(rendered, { force: true })
    throw new Error('合成结果的音视频或尺寸校验未通过')
  }
  const layout = layoutCheck(join(folder, 'index.html')).catch(() => undefined)
  const { sha256, bytes } = task.renderReceipt ?? {}
  const quality = {
    ...(await inspect({ file: rendered, media, expectedDuration: duration, layout })),
    taskId: task.id,
    renderAttempt: task.progressAttempt ?? 0,
    renderReceipt: sha256 ? { sha256, bytes } : null,
  }
  const base = output.replace(/\.mp4$/, '')
  const files = {
    ...(await artifacts(rendered, base, task.plan!)),
    report: join(folder, 'quality.json'),
  }
  await writeFile(files.report, JSON.stringify(quality, null, 2))
  if (rendered !== output) await rename(rendered, output)
  const outputId = outputIdOf(task)
  engine.register(outputId, output)
  const ids = Object.entries(files).map(([kind, file]) => {
    engine.register(`${kind}-${task.id}`, file)
    return [kind, `${kind}-${task.id}`]
  })
  const done = { outputId, media, quality, artifacts: Object.fromEntries(ids), stage: 'complete', progress: 100 }
  await engine.notify(task, 'succeeded', done)
  await tidyRender(engine, task).catch(() => {}) // the next start tries again
}

const isWhole = (media: MediaInfo, duration: number, frame: { width: number; height: number }): boolean =>
  media.video &&
  media.audio &&
  lastsAsLong(media.duration, duration) &&
  media.width === frame.width &&
  media.height === frame.height
