import { existsSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Character } from '../../../shared/library/library.ts'
import type { Task } from '../../../shared/tasks/task.ts'
import { rm } from '../../base/files.ts'
import { UnusableAnswer } from '../../models/proof.ts'
import type { Engine } from '../../tasks/engine.ts'
import { estimateRange } from '../task-progress.ts'
import { prepareCycle } from './reference-cycle.ts'
import { videoCapabilities } from './talk-capabilities.ts'
import { prepareTalkVisual } from './talk-visual.ts'

// The lip-sync service gives a job its own id, so an answer that got lost leaves a talk without one. The account server
// knows a call by its content: the same upload, sent again, is answered from its record.

const uploadOf = (engine: Engine, task: Task): string => join(engine.root, 'talk-inputs', `${task.id}-upload.mp4`)

/** May a submission whose answer got lost be sent again to learn the id of its job? */
export const isRepeatable = (engine: Engine, task: Task): boolean =>
  engine.gateway.isMetered() && existsSync(uploadOf(engine, task))

export const forgetUpload = (engine: Engine, task: Task) => rm(uploadOf(engine, task), { force: true })

/** Hands the presenter and the narration to the service, and keeps the id of the job. */
export async function submitTalk(
  engine: Engine,
  task: Task<'talk'>,
  character: Character,
  speech: Task<'speech'>,
): Promise<void> {
  const { resolution } = task.payload
  const upload = uploadOf(engine, task)
  if (!task.submitted) await prepareUpload(engine, task, character, upload)
  else if (!isRepeatable(engine, task)) throw new Error('上次提交结果未知，未重复提交；请核对服务器任务后再操作')
  const files = [
    { name: 'visual', ext: 'mp4', mime: 'video/mp4', bytes: await readFile(upload) },
    { name: 'audio', ext: 'wav', mime: 'audio/wav', bytes: await readFile(engine.file(speech.outputId)) },
  ]
  const fields = { mode: 'video', ...(resolution && { resolution }) }
  await engine.notify(task, 'queued', { submitted: true })
  const { task_id } = await engine.gateway.call('talkOrder', { fields, files }).catch(async error => {
    if (error instanceof UnusableAnswer) await forgetUpload(engine, task) // the same upload would bring the same
    throw error
  })
  task.remoteId = task_id
  await engine.save()
  await forgetUpload(engine, task)
}

async function prepareUpload(engine: Engine, task: Task<'talk'>, character: Character, upload: string): Promise<void> {
  const { resolution } = task.payload
  const estimate = estimateRange(task, engine.state)
  await engine.notify(task, 'new', { stage: 'preparing', generationStartedAt: task.createdAt, estimate })
  const { ready, resolutions } = await videoCapabilities(engine)
  if (!ready) throw new Error('口播服务暂未就绪')
  if (resolution && !resolutions.some(offered => offered === resolution))
    throw new Error('口播服务当前不支持所选清晰度，请重新选择')
  await engine.gateway.admit() // a refusal must come before the work on the picture
  await prepareCycle(engine, task, await prepareTalkVisual(engine, character, task), upload)
  await engine.notify(task, 'new', { stage: 'uploading' })
}
