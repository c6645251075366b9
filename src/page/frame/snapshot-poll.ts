import { kesto } from '../host/adapter.ts'
import { status } from '../kit/notice.ts'
import { poll } from '../kit/poller.ts'
import { shell } from '../state/shell-state.ts'
import { updateAccountHeader } from './header.ts'
import { render } from './render.ts'
import { rejectLoggedOutSnapshot } from './workspace.ts'

// The back end tells of its work as it goes on. Whoever waits for some of it asks too, so that nothing is missed: all
// of them by this one poll.

const isUnderstood = () =>
  shell.data.assets.some(({ analysisStatus = '' }) => /^(queued|running)$/.test(analysisStatus))
const isComposed = () => shell.data.musicJobs.some(({ status }) => status === 'running')

let asked = 0

async function ask() {
  const { projectId, data } = shell
  asked = Date.now()
  const workspace = await kesto.snapshot(projectId)
  if (shell.projectId !== projectId || shell.data !== data || rejectLoggedOutSnapshot(workspace)) return
  Object.assign(data, { assets: workspace.assets, musicJobs: workspace.musicJobs })
  if (shell.route === 'assets') render()
  else updateAccountHeader()
}

async function follow() {
  const music = isComposed()
  try {
    await ask()
  } catch (error) {
    if (music) status('音乐进度暂未同步，稍后自动重试', 'note')
    throw error
  }
}

const AFTER_RETURN = 250
const OFTEN_ENOUGH = 5000

/** Somebody who comes back to the window finds what has happened meanwhile. */
function askOnReturn() {
  let timer: ReturnType<typeof setTimeout> | undefined
  const later = () => {
    clearTimeout(timer)
    timer = setTimeout(() => {
      const isOpen = !document.hidden && shell.projectId && shell.data.account.loggedIn && !shell.busy
      if (isOpen && Date.now() - asked > OFTEN_ENOUGH) ask().catch(() => {}) // what is shown stays
    }, AFTER_RETURN)
  }
  addEventListener('focus', later)
  document.addEventListener('visibilitychange', later)
}

/** Follows the open project for as long as the back end works on anything in its library. */
export function startSnapshotPoll() {
  poll(follow, {
    every: 2000,
    needed: () => !shell.busy && !!shell.projectId && (isUnderstood() || isComposed()),
  })
  askOnReturn()
}
