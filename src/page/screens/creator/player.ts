import { shownSubtitles } from '../../../shared/video/large-texts.ts'
import type { RenderPlan } from '../../../shared/video/render-plan.ts'
import { captionOf as drawnCaption } from '../../../shared/video/subtitle-track.ts'
import type { SubtitleCue } from '../../../shared/video/subtitle-types.ts'
import type { Taker } from '../../frame/dispatch.ts'
import { clock } from '../../kit/format.ts'
import { $ } from '../../kit/html.ts'
import { status } from '../../kit/notice.ts'
import { kestoPreviewControls } from '../../kit/preview-controls.ts'
import { fillTo } from '../../kit/ui.ts'
import { session } from './session.ts'
import { creator, isShown } from './state.ts'
import { captionOf } from './style/packaging.ts'

// The video of each step, or of a saved work: its controls, and the subtitles that are not in its picture.

/** Shows one subtitle over a video as it will be in the finished picture, or none. */
export function paintSubtitle(
  element: HTMLElement,
  cue: SubtitleCue | undefined,
  frame: HTMLElement,
  preset = captionOf(),
): void {
  element.hidden = !cue
  if (!cue) return
  const { lines, place, style } = drawnCaption(cue, preset, frame.clientWidth, frame.clientHeight)
  const rules = Object.entries({ ...place, ...style }).map(([name, value]) => `${name}:${value}`)
  element.style.cssText = rules.join(';')
  element.textContent = lines.join('\n')
}

const shown = new WeakMap<RenderPlan, SubtitleCue[]>()

/** The subtitles that a finished video doesn't already say in large. */
function shownIn(plan?: RenderPlan): SubtitleCue[] {
  if (!plan) return []
  if (!shown.has(plan)) shown.set(plan, shownSubtitles(plan))
  return shown.get(plan)!
}

export const cueAt = (cues: SubtitleCue[] = [], time = 0) => cues.find(({ start, end }) => start <= time && time < end)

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

export const playBySpace: Taker = (_, event) => {
  const button = $<HTMLButtonElement>('[data-creator="preview-play"]')
  return !!button && !$('dialog[open]') && pressPlay(event as KeyboardEvent, button)
}

interface Mounted {
  video: HTMLVideoElement
  owner: string
  refresh: () => void
  release: () => void
}

let mounted: Mounted | undefined

/** After every drawing: binds the player that is shown now, unless it is still the same one. */
export function mountPreview(): void {
  const stage = $('[data-preview]')
  const video = stage?.querySelector('video')
  const bar = stage?.querySelector<HTMLElement>('[data-preview-bar]')
  if (mounted && (mounted.video !== video || mounted.owner !== creator.creationId || !bar)) {
    mounted.release()
    mounted = undefined
  }
  if (stage && video && bar) mounted ??= mount(stage, video, bar)
  mounted?.refresh()
}

/** Something else is about to be heard. */
export const pausePreview = () => mounted?.video.pause()

/** While the final video is made nothing is played: it will take this one's place. */
const isLocked = () => isShown() && session().busy === 'final'

function mount(stage: HTMLElement, video: HTMLVideoElement, bar: HTMLElement): Mounted {
  const owner = creator.creationId
  const bound = new AbortController()
  const { signal } = bound
  const frame = video.parentElement!
  const time = bar.querySelector('time')!
  const seek = bar.querySelector<HTMLInputElement>('[data-creator-seek]')!
  const play = bar.querySelector<HTMLButtonElement>('[data-creator="preview-play"]')!

  const show = () => {
    const { currentTime, duration } = video
    time.textContent = clock(currentTime)
    const share = duration > 0 ? (currentTime / duration) * 100 : 0
    seek.value = String(share)
    fillTo(seek, share)
    const subtitle = frame.querySelector<HTMLElement>('[data-live-subtitle]')
    if (subtitle) paintSubtitle(subtitle, cueAt(shownIn(session().plan), currentTime), frame)
  }
  const refresh = () => {
    const { videoWidth, videoHeight } = video
    if (videoWidth) frame.style.setProperty('--ratio', String(videoWidth / videoHeight))
    for (const control of bar.querySelectorAll<HTMLButtonElement | HTMLInputElement>('button, input'))
      control.disabled = isLocked() || !video.currentSrc
    if (isLocked()) video.pause()
    show()
  }
  everyFrame(video, show, signal)
  for (const type of ['loadstart', 'loadedmetadata', 'emptied']) video.addEventListener(type, refresh, { signal })
  video.addEventListener('play', () => isLocked() && video.pause(), { signal })
  seek.addEventListener(
    'input',
    () => {
      if (video.duration > 0) video.currentTime = (seek.valueAsNumber / 100) * video.duration
    },
    { signal },
  )
  const resized = new ResizeObserver(show)
  resized.observe(frame)
  const releaseControls = kestoPreviewControls.mount(bar, video, { key: `creator-${owner}`, fullscreenTarget: stage })
  const releasePlay = bindPreviewPlayback(video, play, {
    isLocked,
    onError: () => status('预览暂时无法播放，请重试'),
  })
  return {
    video,
    owner,
    refresh,
    release() {
      bound.abort()
      resized.disconnect()
      releaseControls()
      releasePlay()
    },
  }
}
