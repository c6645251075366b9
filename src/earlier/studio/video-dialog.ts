/*
 * Opens a dialog with one video and ties a player to it: mounted once the dialog exists, released
 * when it closes.
 */
import { type Content, vcModal } from '../../page/kit/dialog.ts'
import { keepPlayer } from '../../page/player/player.ts'
import { videoStage } from '../../page/player/video-stage.ts'

/** A dialog around one video. */
export function openVideo(
  title: string,
  video: Parameters<typeof videoStage>[0],
  actions: Content,
  closeLabel?: string,
): HTMLDialogElement {
  const dialog = vcModal(title, () => videoStage(video), actions, {
    closeLabel,
    width: '720px',
    layout: 'watching',
    // `player` is declared below; that works because this runs only on closing.
    closed: () => player.release(),
  })
  const player = keepPlayer(() => dialog.querySelector('.stage'))
  player.mount()
  return dialog
}
