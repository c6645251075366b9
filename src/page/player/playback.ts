import { kestoPreviewControls } from '../kit/preview-controls.ts'

// How a video is played: by its button, by the space key, picture by picture.

/** Runs for every picture that a video shows, while it plays and when it is moved. */
export function everyFrame(video: HTMLVideoElement, show: () => void, signal: AbortSignal): void {
  const next = () => {
    if (signal.aborted) return
    show()
    video.requestVideoFrameCallback(next)
  }
  video.requestVideoFrameCallback(next)
}

interface PlaybackOptions {
  name?: string
  isLocked?: () => boolean
  onError: (error: Error) => void
}

/** Makes a button play and pause a video. It shows what the user wants, also while the video still gets ready. */
export function bindPreviewPlayback(
  video: HTMLVideoElement,
  button: HTMLButtonElement,
  { name = '预览', isLocked = () => false, onError }: PlaybackOptions,
): () => void {
  const bound = new AbortController()
  const { signal } = bound
  let attempt = 0
  let pending = false
  let wanted = false

  const show = () => {
    kestoPreviewControls.setPlay(button, !wanted)
    button.ariaLabel = button.title = `${wanted ? '暂停' : '播放'}${name}`
    button.ariaBusy = pending ? 'true' : null
  }
  const sync = () => {
    if (pending) return
    wanted = !video.paused && !video.ended
    show()
  }
  const toggle = async () => {
    const mine = ++attempt
    wanted = pending = !wanted && !isLocked()
    show()
    if (!wanted) return video.pause()
    const failure = await video.play().catch((error: Error) => error)
    if (mine !== attempt || signal.aborted) return
    pending = false
    sync()
    if (failure && failure.name !== 'AbortError') onError(failure)
  }
  button.addEventListener('click', toggle, { signal })
  for (const type of ['play', 'pause', 'ended', 'error', 'emptied']) video.addEventListener(type, sync, { signal })
  sync()
  return () => {
    bound.abort()
    video.pause()
  }
}

/** What takes the space key for itself. */
const TAKES_KEYS = 'input, textarea, select, button, a, [contenteditable], [role="slider"], [role="option"]'

/** Does a key ask this player to play or pause? Then it does. */
export function pressPlay(event: KeyboardEvent, button: HTMLButtonElement): boolean {
  const { key, isComposing, altKey, ctrlKey, metaKey, repeat, target } = event
  if (key !== ' ' || isComposing || altKey || ctrlKey || metaKey) return false
  const taker = (target as Element).closest(TAKES_KEYS)
  if (taker && taker !== button) return false
  event.preventDefault()
  if (!repeat) button.click()
  return true
}
