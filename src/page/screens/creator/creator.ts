import { html } from 'lit-html'
import { presenterListeners } from '../../frame/product.ts'
import { render } from '../../frame/render.ts'
import type { Screen } from '../../frame/screens.ts'
import { projectListeners, signOutListeners } from '../../frame/workspace.ts'
import { liveListeners } from '../../host/live.ts'
import { shell } from '../../state/shell-state.ts'
import { vocaretLocal } from '../../state/store.ts'
import { takePresenter } from './content/appearances.ts'
import { stopAudition } from './content/audition.ts'
import { contentPage } from './content/content-page.ts'
import { ensureHighTalkPlan, highQualityAvailable, refreshTalkCapabilities, talkAbility } from './content/quality.ts'
import { characterOf, draft, save } from './draft.ts'
import { finalPage } from './final/final-page.ts'
import { pageHeader } from './frame-parts.ts'
import { creationList } from './list/list.ts'
import { forgetUntouched, openCreation, showList } from './list/opening.ts'
import { followAutopilot } from './making/autopilot.ts'
import { attachPending, followTask } from './making/follow.ts'
import { vocaretCreations } from './making/records.ts'
import { session } from './session.ts'
import { creator, isShown, liveTasks, recordOf, redrawBackground } from './state.ts'
import { stylePage } from './style/style-page.ts'
import { finishSaves } from './works.ts'

// The screen "AI 创作": the list of creations, or one of them on its way from a script to a finished video.

export const vocaretCreator = { openCreation, showList }

const pages = [contentPage, stylePage, finalPage]

export const creatorScreen: Screen = {
  name: 'AI 创作',
  menu: 'main',
  icon: 'ai',
  view: () => (isShown() ? html`${pageHeader()}${pages[draft().step]!()}` : creationList()),
  crumb: () => (isShown() ? `AI 创作 / ${vocaretCreations.title(draft())}` : 'AI 创作'),
  enter() {
    creator.showList = true
  },
}

/** Before every drawing: what is drawn is the open project's, and as far as the back end has got with it. */
export function prepareCreation(): void {
  if (recordOf(creator.creationId)?.projectId !== shell.projectId) creator.showList = true
  if (!isShown()) {
    stopAudition()
    if (creator.showList) forgetUntouched()
    return
  }
  const { qualities } = talkAbility
  if (vocaretCreations.reconcileTalkQuality(draft(), creator.creationId, liveTasks(), qualities, characterOf())) save()
  attachPending()
}

let ticking: ReturnType<typeof setInterval> | undefined

/** After every drawing: the time that work takes is counted, and parts that have a price are planned. */
export function keepUp(): void {
  clearInterval(ticking)
  if (!isShown()) return
  const { busy, voiceURL } = session()
  if (busy === 'main' || busy === 'final') ticking = setInterval(render, 1000)
  if (draft().step === 0 && voiceURL && highQualityAvailable()) ensureHighTalkPlan()
}

export function startCreator(): void {
  liveListeners.merged.push(vocaretCreations.migrate, refreshTalkCapabilities)
  liveListeners.task.push(followTask, followAutopilot)
  liveListeners.tasks.push(() => creator.showList && redrawBackground())
  presenterListeners.push(takePresenter)
  projectListeners.push(finishSaves)
  signOutListeners.push(() => {
    stopAudition()
    Object.assign(creator, { creationId: '', showList: true, sessions: new Map() })
  })
  addEventListener('pagehide', () => {
    stopAudition()
    if (vocaretLocal.backing && isShown()) save()
  })
}
