import { keepFilesOut } from './file-zone.ts'
import { startFocus } from './focus.ts'
import { startMotion } from './motion.ts'
import { startNames } from './name-in-place.ts'
import { startOneSound } from './one-sound.ts'
import { startPasting } from './paste.ts'
import { startTooltip } from './tooltip.ts'
import { startControls } from './ui.ts'
import { startVoicePlayers } from './voice-player.ts'

/** Everything of the kit that listens to the whole page. */
export function startKit() {
  startControls()
  startNames()
  startFocus()
  startTooltip()
  startPasting()
  startVoicePlayers()
  startOneSound()
  keepFilesOut()
  startMotion()
}

/** Begins a page that stands by itself, without the application's frame. Answers the place for its views. */
export function startPage(title: string): HTMLElement {
  const place = document.createElement('main')
  const notice = document.createElement('div')
  Object.assign(notice, { id: 'status', className: 'notice', role: 'status', popover: 'manual' })
  document.title = title
  document.body.dataset.startup = 'ready'
  document.body.replaceChildren(place, notice)
  startKit()
  return place
}
