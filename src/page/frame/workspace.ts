import { render as draw, html } from 'lit-html'
import type { AccountSnapshot } from '../../shared/account/account.ts'
import { kestoErrors } from '../../shared/errors/error-texts.ts'
import { accountListeners, confirmedAccount, currentAccount, keepAccount } from '../host/account.ts'
import { kesto } from '../host/adapter.ts'
import { host } from '../host/bridge.ts'
import { staleListeners } from '../host/deletion.ts'
import { liveListeners, vocaretLive } from '../host/live.ts'
import { hideNotice, status } from '../kit/notice.ts'
import { kestoProjectMemory } from '../state/project-memory.ts'
import { emptyDraft, type Route, shell, signedOutWorkspace } from '../state/shell-state.ts'
import { vocaretLocal } from '../state/store.ts'
import type { WorkspaceSnapshot } from '../state/types.ts'
import { render } from './render.ts'
import { showSaveNotice } from './save-notice.ts'
import { setStartupPhase } from './startup-card.ts'

/** Another project is open, or the same one is read afresh: what was being edited in the last one is over. */
export const projectListeners: ((workspace: WorkspaceSnapshot) => void)[] = []
/** Nobody is signed in any more: every screen forgets what belongs to the last user. */
export const signOutListeners: (() => void)[] = []

const PATIENCE = 20_000

/** The first load of the workspace, and every new try of it. */
export async function initializeDesktop(): Promise<void> {
  const attempt = ++shell.appStartupSequence
  const overtaken = () => attempt !== shell.appStartupSequence
  shell.busy = true
  let timer: ReturnType<typeof setTimeout> | undefined
  const late = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(new Error('读取工作区超时，请重新加载重试。')), PATIENCE)
  })
  try {
    await Promise.race([refresh({ startupSequence: attempt }), late])
  } catch (error) {
    const isOver = (error as { status?: number }).status === 401 && endSession(currentAccount())
    if (overtaken() || isOver) return
    shell.appStartupSequence++ // the answer that is still on its way comes too late
    setStartupPhase('error', kestoErrors.message(error))
  } finally {
    clearTimeout(timer)
    shell.busy = false
  }
}

interface RefreshOptions {
  /** Reads the project's draft again although it is the same project. */
  loadDraft?: boolean
  /** The start that asks; a newer one makes its answer stale. */
  startupSequence?: number
  /** Where it leads, once it is there. */
  route?: Route
}

/** Reads the open project again and draws it. Without one, the project that this account had open last is taken. */
export async function refresh({ loadDraft = false, startupSequence, route }: RefreshOptions = {}): Promise<void> {
  const read = async () => {
    const workspace = await kesto.snapshot(shell.projectId)
    if (startupSequence !== undefined && startupSequence !== shell.appStartupSequence) return false
    if (rejectLoggedOutSnapshot(workspace)) return false
    shell.data = workspace
    return true
  }
  if (!(await read())) return
  if (route) shell.route = route
  const { projects, account } = shell.data
  const chosen = kestoProjectMemory.choose(projects, shell.projectId, account)
  if (chosen !== shell.projectId) {
    shell.projectId = chosen
    if (chosen && !(await read())) return
  }
  if (loadDraft || shell.loadedProject !== shell.projectId) {
    Object.assign(shell, { draft: shell.data.draft, dirty: false, loadedProject: shell.projectId, outputPreview: '' })
    for (const listener of projectListeners) listener(shell.data)
  }
  showProjects()
  kestoProjectMemory.save(account, shell.projectId)
  setStartupPhase('ready')
  render()
  hideNotice()
}

/** The hidden list through which every switch of projects goes. */
function showProjects(): void {
  const select = document.querySelector<HTMLSelectElement>('#project')
  if (!select) return
  const { projects } = shell.data
  const none = html`<option value="">尚无工程</option>`
  draw(projects.length ? projects.map(({ id, name }) => html`<option value=${id}>${name}</option>`) : none, select)
  select.value = shell.projectId
}

/** Goes to the login page when the account says that nobody is signed in; tells whether it did. */
export function rejectLoggedOutSnapshot({
  account,
  version,
}: Pick<WorkspaceSnapshot, 'account'> & { version?: string }) {
  if (account.loggedIn !== false) return false
  Object.assign(shell, {
    data: signedOutWorkspace(account, version ?? shell.data.version),
    draft: emptyDraft(),
    dirty: false,
    projectId: '',
    loadedProject: '',
    outputPreview: '',
    route: 'account',
  })
  shell.selectedWorkIds.clear()
  for (const listener of signOutListeners) listener()
  hideNotice()
  for (const media of document.querySelectorAll<HTMLMediaElement>('audio, video')) media.pause()
  for (const dialog of document.querySelectorAll<HTMLDialogElement>('dialog[open]')) dialog.close()
  showProjects()
  setStartupPhase('ready')
  render()
  return true
}

/** The same for a session that the user has not ended, such as one that another device has taken over. */
export function endSession(account: AccountSnapshot): boolean {
  shell.sessionEnded = !account.loggedIn && !shell.leaving
  return rejectLoggedOutSnapshot({ account })
}

/** The back end tells of every change of the account but those that the page asks for. */
function takePushed(account: AccountSnapshot): void {
  const wasSignedIn = currentAccount().loggedIn
  keepAccount(account)
  if (wasSignedIn) endSession(account)
}

/** Another device may have taken over the session while the window was away: the answer tells the back end. */
export function checkDesktopSession(): void {
  if (!document.hidden && shell.data.account.loggedIn) confirmedAccount().catch(() => {})
}

/** Shows the newest account. Who is signed in changes only with a whole new workspace. */
function takeAccount(account: AccountSnapshot): void {
  const shown = shell.data.account
  const same = account.user?.id === shown.user?.id && account.server === shown.server
  if (!shown.loggedIn || !account.loggedIn || !same) return
  shell.data.account = account
  render() // prices and the balance stand on many buttons
}

/** Redraws the library for what the back end told of it, unless a dialog is being filled in. */
function paintLibrary(): void {
  if (shell.route !== 'assets' || document.querySelector('dialog[open]')) return
  const { assets, liveMusicJobs } = vocaretLocal.state
  shell.data.assets = assets[shell.projectId] ?? []
  shell.data.musicJobs = liveMusicJobs.filter(({ project }) => project === shell.projectId)
  render()
}

/** Listens to the back end and to the window, for as long as the page lives. */
export function startWorkspace(): void {
  document.documentElement.dataset.platform = host.platform
  if (!host.live) vocaretLocal.load() // a back end has all that the browser has
  vocaretLocal.onSaved.push(failure => showSaveNotice(failure))
  accountListeners.push(takeAccount)
  liveListeners.library.push(paintLibrary)
  document.addEventListener('close', paintLibrary, true) // what was told meanwhile
  staleListeners.push(() => status('移除已完成，资源列表同步暂未完成，可稍后刷新', 'note'))
  host.onAccountSynced(takePushed)
  addEventListener('focus', checkDesktopSession)
  document.addEventListener('visibilitychange', checkDesktopSession)
  let isGivenUp = false
  const leave = () => {
    isGivenUp = true
    host.quitApp()
  }
  addEventListener('beforeunload', event => {
    if (isGivenUp || !vocaretLive.ready) return // a page that is still reading has nothing to save
    try {
      vocaretLocal.saveLast()
    } catch (failure) {
      event.preventDefault() // the window stays, with all that is not on disk
      showSaveNotice(failure, leave)
    }
  })
}
