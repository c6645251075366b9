import type { DeletionRequest, DeletionResult } from '../../shared/contract.ts'
import type { StoredState } from '../../shared/page-state.ts'
import { catalog } from '../base/resources.ts'
import { pageStateTurn, readPageState } from '../library/page-state.ts'
import { reconcile } from '../library/reconcile.ts'
import type { Engine } from '../tasks/engine.ts'
import type { Surroundings } from './cleanup-draft.ts'
import { mediaInUse, selectFiles } from './cleanup-files.ts'
import { commit, isInterrupted } from './cleanup-journal.ts'
import { planCleanup } from './cleanup-plan.ts'
import { targets } from './cleanup-targets.ts'
import { references } from './media-references.ts'
import { difference } from './state-change.ts'

/**
 * Deletes one thing of the user with all that only it used. What anything else still uses stays. Without the page's own state
 * the saved one counts, as it is when the saves before this have ended.
 */
export function clean(
  engine: Engine,
  { frontendState, ...request }: DeletionRequest & { frontendState?: string | StoredState },
  { background }: Pick<Surroundings, 'background'> = {},
): Promise<DeletionResult> {
  return pageStateTurn(engine, async () => {
    const { kind, id } = request
    if (!Object.hasOwn(targets, kind) || typeof id !== 'string' || !id || id.length > 160)
      throw new Error('删除对象无效')
    if (isInterrupted(engine)) throw new Error('上次清理尚未完成，请重启客户端后重试')
    const own = frontendState ?? (await readPageState(engine))
    const page = typeof own === 'string' ? JSON.parse(own) : structuredClone(own)
    if (!Array.isArray(page?.projects) || !Array.isArray(page.works)) throw new Error('工程状态未准备好，请稍后重试')

    const { state } = engine
    const used = mediaInUse(state, reconcile<StoredState>(page, state))
    const around = surroundings(engine, background)
    const plan = planCleanup(state, page, request, around)
    // What tasks use that stay as they are is still in use: only the others can have been the last to need something.
    const stay = new Set(plan.state.tasks)
    const changed = state.tasks.filter(task => !stay.has(task))
    references(changed, state.files, used)
    const selected = selectFiles(engine.root, plan, used, around)
    return commit(engine, { change: difference(state, plan.state), frontendState: page, ...selected })
  })
}

const surroundings = (engine: Engine, background?: boolean): Surroundings => ({
  account: engine.account && { userId: engine.account.token ? engine.account.user?.id : undefined },
  isRunning: key => engine.inflight.has(key),
  builtInVoices: catalog().voices.map(({ id }) => id),
  preferences: engine.libraryPreferences?.get().library,
  naming: (tasks, words) => engine.naming(tasks, words),
  background,
})
