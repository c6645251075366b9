import { html, type TemplateResult } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { styleMap } from 'lit-html/directives/style-map.js'
import { kestoMedia } from '../../../../shared/publishing/publishing-media.ts'
import { icon } from '../../../kit/icon-runtime.ts'
import { filmStrip } from '../../../player/film-strip.ts'
import { clamp, formatTime, type Size } from './geometry.ts'

/** No video has two pictures within this time. */
const MOMENT = 0.001 // seconds
const STEP = 0.01 // of the slider

interface FilmOptions {
  /** Where the user was in the work. */
  start: number
  opened: (size: Size) => void
  changed: () => void
  /** Without `lost` the video can still be used. */
  failed: (message: string, lost?: boolean) => void
}

/** The video of a work, in which the user looks for a picture. */
export class Film {
  readonly video = document.createElement('video')
  readonly #strip: HTMLElement
  readonly #options: FilmOptions
  /** When the picture begins that is seen now; unknown while another one is on its way. */
  #seen: number | undefined
  #closed = false

  constructor(workId: string, options: FilmOptions) {
    const { video } = this
    const source = kestoMedia('output-preview', workId)
    const lost = () => options.failed('作品画面暂时无法读取，请上传封面图片', true)
    this.#options = options
    this.#strip = filmStrip(source, '作品画面', () => options.failed('缩略图暂不可用，仍可拖动时间条选择画面'))
    video.onloadedmetadata = () => {
      const { videoWidth: width, videoHeight: height } = video
      try {
        options.opened({ width, height })
        this.#seek(options.start)
      } catch {
        lost()
      }
    }
    video.onerror = lost
    video.onseeking = () => {
      this.#seen = undefined
    }
    for (const type of ['seeked', 'play', 'pause', 'ended', 'canplay']) video.addEventListener(type, options.changed)
    Object.assign(video, { muted: true, playsInline: true, preload: 'auto', ariaLabel: '作品选帧画面', src: source })
    this.#follow()
  }

  #follow(): void {
    this.video.requestVideoFrameCallback((_, { mediaTime }) => {
      if (this.#closed) return
      this.#seen = this.video.seeking ? undefined : mediaTime
      this.#options.changed()
      this.#follow()
    })
  }

  get #last(): number {
    return Math.max(0, (this.video.duration || 0) - MOMENT)
  }

  #seek(time: number): void {
    this.video.currentTime = clamp(time + STEP > this.#last ? this.#last : time, 0, this.#last)
    this.#options.changed()
  }

  /** Is the picture there that was asked for? */
  get isSettled(): boolean {
    return !this.video.seeking && this.video.readyState >= HTMLMediaElement.HAVE_CURRENT_DATA
  }

  /** A time at which just the picture is shown that is seen now. */
  get moment(): number {
    return clamp((this.#seen ?? this.video.currentTime) + MOMENT, 0, this.#last)
  }

  readonly #toggle = () => {
    if (!this.video.paused) return this.video.pause()
    this.video.play().catch(() => this.#options.failed('作品暂时无法播放，请重新打开封面设置'))
  }

  readonly #slide = (event: Event) => {
    this.video.pause()
    this.#seek((event.target as HTMLInputElement).valueAsNumber)
  }

  /** The way through the video, picture by picture. */
  timeline(disabled: boolean): TemplateResult {
    const { currentTime, duration, paused } = this.video
    const share = duration > 0 ? currentTime / duration : 0
    const label = paused ? '播放视频' : '暂停视频'
    const clock = `${formatTime(currentTime)} / ${formatTime(duration)}`
    return html`<div class="timeline"><div class="canvas" style=${styleMap({ '--zoom': '1', '--at': `${share * 100}%` })}>${this.#strip}<input
        type="range" aria-label="选择封面画面时间" aria-valuetext=${clock} min="0" max=${this.#last} step=${STEP}
        .value=${live(String(currentTime))} ?disabled=${disabled} @input=${this.#slide}><span class="playhead"></span></div>
      <div class="player"><button type="button" class="plain icon-only" aria-label=${label} title=${label} aria-pressed=${!paused}
        ?disabled=${disabled || !this.isSettled} @click=${this.#toggle}>${icon(paused ? 'play' : 'pause')}</button><time>${clock}</time></div></div>`
  }

  close(): void {
    this.#closed = true
    this.video.removeAttribute('src')
    this.video.load()
  }
}
