import { keepFilesOut } from './file-zone.ts'
import { startFocus } from './focus.ts'
import { startMotion } from './motion.ts'
import { startOneSound } from './one-sound.ts'
import { startPasting } from './paste.ts'
import { startTooltip } from './tooltip.ts'
import { startControls } from './ui.ts'
import { startVoicePlayers } from './voice-player.ts'

/** Everything of the kit that listens to the whole page. */
export function startKit() {
  startControls()
  startFocus()
  startTooltip()
  startPasting()
  startVoicePlayers()
  startOneSound()
  keepFilesOut()
  startMotion()
}
