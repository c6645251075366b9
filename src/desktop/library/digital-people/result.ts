import { join } from 'node:path'
import { assertTold, namesFile } from '../../models/proof.ts'
import { keepDownload } from '../../narration/outputs.ts'
import { isGone, ResultGone } from '../../narration/remote-job.ts'
import type { Engine } from '../../tasks/engine.ts'
import { acceptOutput } from '../../tasks/execution.ts'
import { type AvatarTask, owned } from './ownership.ts'
import type { AvatarStatus } from './resume.ts'

const PICTURES: Record<string, string> = { 'image/jpeg': '.jpg', 'image/webp': '.webp' }

/** Downloads a finished picture or video and keeps it when it is what the server says it is. */
export async function takeResult(
  engine: Engine,
  task: AvatarTask,
  { result: told, billing }: AvatarStatus,
): Promise<void> {
  await engine.notify(task, 'downloading', { stage: 'downloading' })
  const result = told ?? {} // null as long as it isn't known
  const { bytes: size = 0, sha256 = '', content_type = '' } = result
  assertTold(namesFile(result), task, '形象结果信息尚未确认，请继续查询原任务', '形象结果信息不完整，请重新生成')
  const bytes = await engine.account!.request<Buffer>(`/api/vocaret/avatar/tasks/${task.id}/result`).catch(error => {
    throw isGone(error) ? new ResultGone(error) : error
  })
  owned(engine, task.id)
  const isVideo = task.operation === 'avatar-video'
  const file = join(engine.root, 'outputs', task.id + (isVideo ? '.mp4' : (PICTURES[content_type] ?? '.png')))
  await engine.notify(task, 'downloading', { stage: 'checking' })
  const media = await keepDownload(bytes, file, {
    told: { bytes: size, sha256 },
    damaged: '形象下载校验未通过，请继续获取原结果',
    accepts: ({ video, width, height, duration }) =>
      video &&
      width > 0 &&
      height > 0 &&
      width === (result.width ?? width) &&
      height === (result.height ?? height) &&
      (!isVideo || (duration >= 1 && duration <= 30)),
    otherwise: '生成的形象无法使用，请重新生成',
  })
  owned(engine, task.id)
  await acceptOutput(engine, task, file, media, { serverResult: result, billing, stage: 'complete' })
}
