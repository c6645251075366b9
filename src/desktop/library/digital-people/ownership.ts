import type { Operation, Task } from '../../../shared/tasks/task.ts'
import type { Engine } from '../../tasks/engine.ts'

export type AvatarTask = Task<'avatar-image' | 'avatar-video' | 'avatar-profile'>

/** The signed-in user, whom a digital person belongs to. */
export function signedIn({ account }: Engine): string {
  if (!account?.token || !account.user) throw new Error('请先登录岚音口播')
  return account.user.id
}

export const FOREIGN = '这条形象任务不属于当前账号'

const OPERATIONS = new Set<Operation>(['avatar-image', 'avatar-video', 'avatar-profile'])

/** The task, if it belongs to the signed-in user. Asked again after every wait. */
export function owned(engine: Engine, id: string): AvatarTask {
  const user = signedIn(engine)
  const task = engine.state.tasks.find(one => one.id === id)
  if (!task || !OPERATIONS.has(task.operation) || task.billingOwner !== user) throw new Error(FOREIGN)
  return task as AvatarTask
}
