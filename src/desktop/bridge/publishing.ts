import type { PublishingOperation } from '../../shared/publishing/operations.ts'
import type { PublishingMark, PublishingSnapshot } from '../../shared/publishing/snapshot.ts'
import type { Account } from '../account/account.ts'
import type { Engine } from '../tasks/engine.ts'
import type { OnFirstUse } from './on-first-use.ts'

/** What the application needs of the publishing runtime. */
export interface PublishingRuntime {
  call(name: PublishingOperation, args: unknown[]): Promise<unknown>
  /** What the screens of one project read. */
  snapshot(projectId: string, since?: PublishingMark): Promise<PublishingSnapshot>
  mediaResponse(request: Request): Promise<Response>
  /** The deliveries on their way at this moment. */
  publisher: { active: { size: number } }
  stop(): Promise<void>
  close(): Promise<void>
}

type Publishing = OnFirstUse<PublishingRuntime>

/** Works with the runtime of the account that asked, or not at all. */
export async function usePublishing<T>(
  account: Account,
  publishing: Publishing,
  work: (runtime: PublishingRuntime) => Promise<T>,
): Promise<T> {
  const assertSame = account.guard('账号已变化，请在当前账号重新操作')
  const runtime = await publishing.get()
  assertSame()
  return work(runtime)
}

/**
 * Ends the session's publishing windows, once nothing is being made or published under it. Whoever comes back to their own
 * work, since the session ended by itself, finds it going on.
 */
export async function leaveSession(
  engine: Engine,
  { current }: Publishing,
  then: '切换账号' | '退出账号',
  isReturning = false,
) {
  const isPublishing = !!current?.publisher.active.size
  if ((engine.inflight.size || isPublishing) && !isReturning) throw new Error(`请等待当前生成或发布任务完成后${then}`)
  if (!isPublishing) await current?.stop()
}
