import { knownAccount } from '../host/account.ts'
import { kesto } from '../host/adapter.ts'
import { host } from '../host/bridge.ts'
import { vocaretLive } from '../host/live.ts'
import { kestoProjectMemory } from '../state/project-memory.ts'
import { shell } from '../state/shell-state.ts'
import { render } from './render.ts'
import { setStartupPhase } from './startup-card.ts'

/** Who is signed in. The browser reads all that it keeps when it is first asked for anything: the back end works meanwhile. */
async function readMemory() {
  const account = await knownAccount()
  kestoProjectMemory.remembered(account)
  return account
}

/** Shows the newest creations of the open project while all the rest is still read: that takes longer with every year. */
export async function showFirstList(): Promise<void> {
  if (!host.live || shell.route !== 'ai') return
  const [account, likely] = await Promise.all([readMemory(), host.firstList()])
  if (!account.loggedIn || !likely) return
  const projectId = kestoProjectMemory.choose(likely.frontendState.projects, '', account)
  const first = projectId === likely.projectId ? likely : await host.firstList(projectId)
  vocaretLive.begin(first!)
  shell.projectId = projectId
  shell.data = await kesto.snapshot(projectId)
  setStartupPhase('listed')
  render()
}
