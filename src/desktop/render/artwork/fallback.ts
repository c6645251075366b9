import type { Task } from '../../../shared/tasks/task.ts'
import type { Engine } from '../../tasks/engine.ts'
import { warn } from '../warn.ts'

const WARNING = '专属动效未通过检查，已使用分镜动效完成制作，可重新制作专属动效'

/** The storyboard's own components take the place of the artwork: the video is finished in any case. */
export async function useStoryboardFallback(engine: Engine, task: Task<'render'>, { message }: Error): Promise<void> {
  const plan = task.plan!
  delete plan.generatedArtwork
  plan.generatedArtworkFallback = { reason: message, at: Date.now() }
  task.artworkAttempt = { ...task.artworkAttempt, state: 'fallback', error: message }
  warn(task, WARNING)
  await engine.notify(task, 'running', { stage: 'artwork-fallback', message: '' })
}

/** Some scenes are better off with the storyboard's components; the others keep their artwork. */
export function leaveScenes(task: Task<'render'>, sceneIds: string[]): void {
  if (!sceneIds.length) return
  const reason = '部分场景使用已验证分镜组件'
  task.plan!.generatedArtworkFallback = { partial: true, sceneIds, reason, at: Date.now() }
  warn(task, `${sceneIds.length}个场景使用分镜组件，其余场景保留专属动效`)
}
