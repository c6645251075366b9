import { html } from 'lit-html'
import type { SubtitleCue, SubtitlePreset, SubtitleStyle } from '../../shared/video/subtitle-types.ts'
import type { Taker } from '../frame/dispatch.ts'
import { clock } from '../kit/format.ts'
import { $ } from '../kit/html.ts'
import { status } from '../kit/notice.ts'
import { kestoPreviewControls } from '../kit/preview-controls.ts'
import { filled, fillTo } from '../kit/ui.ts'
import { bindPreviewPlayback, everyFrame, pressPlay } from './playback.ts'
import { cueAt, paintSubtitle, subtitleDrawing } from './subtitles.ts'

// The large video of a screen: a `data-preview` section with a video in its frame, and this bar somewhere below.

export interface Playing {
  /** Another name is another video. */
  name: string
  /** How loud it plays is kept under this, its name unless said. */
  sound?: string
  /** Is something about to take its place, so that it must not play? */
  isLocked?: () => boolean
  /** Where a video that has just come in the place of another goes on; asked for once. */
  goesOn?: () => { time: number; plays: boolean } | undefined
  /** Subtitles that are not in the picture; they are drawn into its `data-live-subtitle`. */
  subtitles?: () => { cues?: SubtitleCue[]; preset?: SubtitlePreset & Partial<SubtitleStyle> }
}

type Bar = HTMLElement & { playing: Playing }

export const playerControls = (
  usable: boolean,
  playing: Playing,
) => html`<div class="player" data-preview-bar .playing=${playing}>
  <button type="button" class="plain icon-only" data-preview-play aria-label="播放预览" ?disabled=${!usable}></button><time>0:00</time>
  <input type="range" data-preview-seek min="0" max="100" step="0.1" value="0" aria-label="预览进度" ?disabled=${!usable} ${filled()}>
  ${kestoPreviewControls.markup()}</div>`

export const playBySpace: Taker = (_, event) => {
  const button = $<HTMLButtonElement>('[data-preview-play]')
  return !!button && !$('dialog[open]') && pressPlay(event as KeyboardEvent, button)
}

interface Mounted {
  video: HTMLVideoElement
  name: string
  refresh: () => void
  release: () => void
}

/** Keeps the player bound that a part of the page shows: call `mount` after every drawing there. */
export function keepPlayer(stageOf: () => HTMLElement | null) {
  let mounted: Mounted | undefined
  const release = () => {
    mounted?.release()
    mounted = undefined
  }
  return {
    /** Leaves it alone while it is still the same one. */
    mount() {
      const stage = stageOf()
      const video = stage?.querySelector('video')
      const bar = stage?.querySelector<Bar>('[data-preview-bar]')
      if (mounted && (mounted.video !== video || mounted.name !== bar?.playing.name)) release()
      if (stage && video && bar) mounted ??= mount(stage, video, bar)
      mounted?.refresh()
    },
    pause: () => mounted?.video.pause(),
    release,
  }
}

const ofPage = keepPlayer(() => $('[data-preview]'))
export const mountPreview = ofPage.mount
/** Something else is about to be heard. */
export const pausePreview = ofPage.pause

function mount(stage: HTMLElement, video: HTMLVideoElement, bar: Bar): Mounted {
  const { name, sound = name } = bar.playing
  const bound = new AbortController()
  const { signal } = bound
  const frame = video.parentElement!
  const time = bar.querySelector('time')!
  const seek = bar.querySelector<HTMLInputElement>('[data-preview-seek]')!
  const play = bar.querySelector<HTMLButtonElement>('[data-preview-play]')!
  const isLocked = () => !!bar.playing.isLocked?.()

  const show = () => {
    const { duration, ended } = video
    const currentTime = ended ? duration : video.currentTime // the last picture begins before the end
    time.textContent = duration > 0 ? `${clock(currentTime)} / ${clock(duration)}` : clock(currentTime)
    const share = duration > 0 ? (currentTime / duration) * 100 : 0
    seek.value = String(share)
    fillTo(seek, share)
    const subtitle = frame.querySelector<HTMLElement>('[data-live-subtitle]')
    const { cues, preset } = (subtitle && bar.playing.subtitles?.()) ?? {}
    if (subtitle) paintSubtitle(subtitle, cueAt(cues, currentTime), frame, preset)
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
  video.addEventListener('ended', show, { signal }) // the last picture was shown before
  if (bar.playing.subtitles) subtitleDrawing().then(() => signal.aborted || show())
  for (const type of ['loadstart', 'loadedmetadata', 'emptied']) video.addEventListener(type, refresh, { signal })
  const goOn = () => {
    const from = bar.playing.goesOn?.()
    if (!from || isLocked()) return
    video.currentTime = Math.min(from.time, Math.max(0, video.duration - 0.05))
    if (from.plays) video.play().catch(() => {}) // the user can press play
  }
  video.addEventListener('loadedmetadata', goOn, { signal })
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
  const releaseControls = kestoPreviewControls.mount(bar, video, { key: sound, fullscreenTarget: stage })
  const releasePlay = bindPreviewPlayback(video, play, {
    isLocked,
    onError: () => status('预览暂时无法播放，请重试'),
  })
  return {
    video,
    name,
    refresh,
    release() {
      bound.abort()
      resized.disconnect()
      releaseControls()
      releasePlay()
    },
  }
}
