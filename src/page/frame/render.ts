import { render as draw } from 'lit-html'
import { emptyDraft, shell } from '../state/shell-state.ts'
import { drawFrame } from './frame.ts'
import { updateAccountHeader } from './header.ts'
import { drawing } from './screens.ts'
import { isCovered } from './startup-card.ts'

/**
 * Draws the current route, once there is a workspace to draw. Whoever changes what the page shows calls it; what stays the
 * same is left alone.
 */
export function render(): void {
  if (isCovered()) return
  if (!shell.data.account.loggedIn) forgetProject()
  for (const step of drawing.before) step()
  drawFrame()
  updateAccountHeader()
  const content = document.getElementById('content')!
  content.dataset.page = shell.route
  draw(drawing.screens[shell.route]?.view(), content)
  for (const step of drawing.after) step()
  if (location.hash !== `#${shell.route}`) history.replaceState(history.state, '', `#${shell.route}`)
}

/** Without an account there is nothing but the login page. */
function forgetProject() {
  shell.route = 'account'
  shell.projectId = shell.loadedProject = shell.outputPreview = ''
  shell.dirty = false
  shell.draft = emptyDraft()
  shell.selectedWorkIds.clear()
}
