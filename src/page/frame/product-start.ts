import { MEDIA_MISSING } from '../../shared/errors/media-missing.ts'
import { readAccount } from '../host/account.ts'
import { host, UNPREPARED } from '../host/bridge.ts'
import { vocaretLive } from '../host/live.ts'
import { shell } from '../state/shell-state.ts'
import { showFirstList } from './first-list.ts'
import { setStartupPhase } from './startup-card.ts'
import { initializeDesktop } from './workspace.ts'

/** Joins the page to the back end, loads the workspace, and lets interrupted work go on. Tells whether it could. */
async function initializeVocaretDesktop(): Promise<boolean> {
  vocaretLive.uiReady = false
  setStartupPhase('loading')
  try {
    if (!vocaretLive.ready) {
      await showFirstList()
      await vocaretLive.initialize()
    }
    await initializeDesktop()
    if (shell.appStartupPhase !== 'ready') return false
    vocaretLive.uiReady = true
    readAccount().catch(() => {}) // what is shown stays
    await host.activateRecovery()
    return true
  } catch (error) {
    const { code, message } = error as { code?: string; message: string }
    setStartupPhase('error', code === MEDIA_MISSING ? message : UNPREPARED)
    return false
  }
}

/** The latest start. What needs the back end waits for it. */
export let vocaretDesktopReady = Promise.resolve(false)

let starting = false

/** One start at a time: whoever asks meanwhile waits for it. */
export function startProduct(): Promise<boolean> {
  if (starting) return vocaretDesktopReady
  starting = true
  vocaretDesktopReady = initializeVocaretDesktop().finally(() => {
    starting = false
  })
  return vocaretDesktopReady
}
