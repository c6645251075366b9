import { kesto } from '../host/adapter.ts'
import { poll } from '../kit/poller.ts'
import { shell } from '../state/shell-state.ts'
import { updateAccountHeader } from './header.ts'
import { render } from './render.ts'
import { rejectLoggedOutSnapshot } from './workspace.ts'

const isWaiting = ({ analysisStatus }: { analysisStatus?: string }) =>
  analysisStatus === 'queued' || analysisStatus === 'running'

async function ask() {
  const { projectId, data } = shell
  const workspace = await kesto.snapshot(projectId)
  if (shell.projectId !== projectId || shell.data !== data || rejectLoggedOutSnapshot(workspace)) return
  data.assets = workspace.assets
  if (shell.route === 'assets') render()
  else updateAccountHeader()
}

/** Follows the materials of the open project for as long as the back end looks into any of them. */
export const startMaterialPoll = () =>
  poll(ask, { every: 2000, needed: () => !shell.busy && !!shell.projectId && shell.data.assets.some(isWaiting) })
