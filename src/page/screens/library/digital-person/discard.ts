/*
 * Deletes one image or video task after the user confirms, then refreshes the task list and
 * reports the outcome as a notice. The shared `running` flag turns further calls away while a
 * deletion is under way, and a failure ends in a message and the answer false, not in an
 * exception.
 */
import { kestoErrors } from '../../../../shared/errors/error-texts.ts'
import { render } from '../../../frame/render.ts'
import { deleteLocal } from '../../../host/deletion.ts'
import { vocaretLive } from '../../../host/live.ts'
import { kestoConfirm } from '../../../kit/confirm.ts'
import { status } from '../../../kit/notice.ts'
import { shell } from '../../../state/shell-state.ts'
import { avatarTasks, isDiscardable } from './tasks.ts'

let running = false

/** Throws away a picture or a video that is no presenter. `release` lets go of its file; answers whether it is gone. */
export async function discard(id: string, release = () => {}): Promise<boolean> {
  if (running || !isDiscardable(avatarTasks().find(task => task.id === id))) return false
  const { response } = await kestoConfirm({
    title: '删除这个待保存形象？',
    message: '它还没有保存到出镜形象，删除后不能恢复。',
    buttons: ['取消', '删除形象'],
    type: 'warning',
  })
  // The answer is a button position: 0 is 取消 and 1 is 删除形象, so anything but 1 leaves the task
  // alone.
  if (response !== 1) return false
  running = true
  release()
  try {
    await deleteLocal('avatar-task', id, { projectId: shell.projectId })
    await vocaretLive.refreshTasks()
    status('待保存形象已删除', 'done')
    return true
  } catch (error) {
    status(kestoErrors.message(error))
    return false
  } finally {
    running = false
    render()
  }
}
