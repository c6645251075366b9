import type { HostFailure } from '../../shared/contract.ts'
import { knownAccount, readAccount } from '../host/account.ts'
import { kesto } from '../host/adapter.ts'
import { hideNotice, status } from '../kit/notice.ts'
import { isStale } from '../kit/scope.ts'
import { shell } from '../state/shell-state.ts'
import { endSession } from './workspace.ts'

/** Asked in turn about a failed operation; the first that answers true has shown it in a way of its own. */
export const failureTakers: ((failure: HostFailure) => boolean)[] = []

const SESSION_ENDED = /HTTP 401|登录已失效|会话已失效|请先登录星鹿账号/

function setBusy(busy: boolean): void {
  shell.busy = busy
  document.getElementById('status')!.ariaBusy = busy ? 'true' : null
}

/** Answers a press for which there is no time. */
export const askToWait = (): void => status('上一步操作还在进行，请稍候', 'note')

/** Runs what the user asked for. One at a time: whatever comes meanwhile is dropped, not kept for later. */
export async function run(operation: () => Promise<unknown>): Promise<void> {
  if (shell.busy) return askToWait()
  setBusy(true)
  try {
    await operation()
  } catch (error) {
    await explain(error as HostFailure)
  } finally {
    setBusy(false)
  }
  // It may have cost something. Nobody waits for the new balance: the next click is free at once.
  if (shell.data.account.loggedIn) readAccount().catch(() => {})
}

/** For what may take minutes: the user goes on meanwhile, and hears of a failure all the same. */
export const beside = (operation: () => Promise<unknown>): void => void operation().catch(explain)

async function explain(failure: HostFailure): Promise<void> {
  if (isStale(failure) || failureTakers.some(takes => takes(failure))) return
  const message = failure.message ?? String(failure)
  if ((failure.status === 401 || SESSION_ENDED.test(message)) && endSession(await knownAccount())) return
  status(`操作失败：${message.replace(/^Error invoking remote method .*?: Error: /, '')}`)
}

/** Keeps the clips of the open project; called before everything that leaves it. */
export async function save(): Promise<void> {
  if (!shell.projectId || !shell.dirty) return
  await kesto.saveDraft(shell.projectId, shell.draft)
  shell.dirty = false
  hideNotice()
}
