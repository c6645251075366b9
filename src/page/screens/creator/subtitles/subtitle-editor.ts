/*
 * Opens the dialog in which a copy of a video's subtitles is edited and then handed to the
 * caller's apply function. SubtitleEditing holds the state; an update of it draws the templates
 * again and calls showTime, which also runs as the video plays and brings subtitle, playhead and
 * clock to the video's time. Pointer and arrow keys on the picture move a subtitle, while the
 * properties and timeline templates work on the same editing object. Closing asks first if the
 * cues differ, and closed ends what runs beside the dialog.
 */
import { html, nothing } from 'lit-html'
import type { SubtitleCue, SubtitleFont, SubtitlePreset } from '../../../../shared/video/subtitle-types.ts'
import { mayDiscard } from '../../../kit/confirm.ts'
import { holdOpen, redraw, vcModal } from '../../../kit/dialog.ts'
import { fillTo } from '../../../kit/ui.ts'
import { filmStrip } from '../../../player/film-strip.ts'
import { bindPreviewPlayback, everyFrame, pressPlay } from '../../../player/playback.ts'
import { cueAt, paintSubtitle, subtitleDrawing } from '../../../player/subtitles.ts'
import { messageOf } from '../state.ts'
import { preciseClock, within } from './subtitle-cuts.ts'
import { SubtitleEditing } from './subtitle-editing.ts'
import { subtitleProperties } from './subtitle-properties.ts'
import { follow, subtitleTimeline } from './subtitle-timeline.ts'

export interface SubtitleEditorOptions {
  /** The video, without subtitles in its picture. */
  source: string
  cues: SubtitleCue[]
  duration: number
  presets: SubtitlePreset[]
  fonts: readonly SubtitleFont[]
  /** The style of subtitles that have none of their own. */
  preset?: SubtitlePreset
  /** Takes the edited subtitles; when it fails the dialog says why and stays. */
  apply: (cues: SubtitleCue[]) => Promise<unknown>
}

/**
 * Percent of the picture for one key press; y grows downwards.
 */
const STEPS: Record<string, [x: number, y: number]> = {
  ArrowLeft: [-1, 0],
  ArrowRight: [1, 0],
  ArrowUp: [0, -1],
  ArrowDown: [0, 1],
}

/** Corrects the subtitles of a video on a timeline, beside the picture that they belong to. */
function open({ source, presets, fonts, apply, ...track }: SubtitleEditorOptions): HTMLDialogElement {
  const { duration, preset } = track
  const editing = new SubtitleEditing(track, () => {
    redraw(dialog)
    showTime()
  })
  // Made once, so that each drawing puts the same element back instead of building the strip
  // again.
  const film = filmStrip(source, '口播成片')
  let applying = false

  const hold = (held: boolean) => {
    applying = held
    holdOpen(dialog, held)
  }
  // Both buttons are disabled while apply runs. A failure leaves editing.cues as they are, so the
  // user can press again.
  async function finish() {
    video.pause()
    editing.error = ''
    hold(true)
    try {
      await apply(editing.cues)
      hold(false)
      dialog.close()
    } catch (failure) {
      editing.error = messageOf(failure, '字幕未能保存，请重试')
      hold(false)
    }
  }

  /** Takes hold of the subtitle in the picture. */
  const drag = (event: PointerEvent) => {
    // Where no subtitle is shown, indexOf gives -1 and the press is ignored.
    const selected = editing.cues.indexOf(cueAt(editing.cues, video.currentTime)!)
    if (event.button || selected < 0) return
    editing.take(selected)
    // The place at the press is the base for the whole drag, so the limits and rounding in put
    // don't add up. In a frame 400 pixels wide, 40 pixels to the right take x from 50 to 60.
    const { x, y } = editing.current!
    const { clientWidth, clientHeight } = frame
    follow(event, ({ clientX, clientY }) =>
      editing.put(
        x + ((clientX - event.clientX) / clientWidth) * 100,
        y + ((clientY - event.clientY) / clientHeight) * 100,
      ),
    )
  }
  const nudge = (event: KeyboardEvent) => {
    const [x, y] = STEPS[event.key] ?? []
    if (x === undefined || !editing.current) return
    event.preventDefault()
    video.pause()
    editing.put(editing.current.x + x, editing.current.y + y!)
  }

  const dialog = vcModal(
    '字幕剪辑',
    () => html`<section class="stage" aria-label="字幕预览">
        <div class="screen"><figure class="frame"><video src=${source} playsinline preload="auto"></video><figcaption class="live-subtitle"
          tabindex="0" aria-label="拖动字幕调整位置，方向键微调" @pointerdown=${drag} @keydown=${nudge}></figcaption></figure></div>
        <div class="player"><button type="button" class="plain icon-only"></button><time></time><input type="range" min="0" max=${duration}
          step="0.01" aria-label="字幕预览进度" @input=${() => editing.seek(position.valueAsNumber)}></div>
      </section>
      ${subtitleProperties(editing, { presets, fonts })}${subtitleTimeline(editing, film)}`,
    () => html`<button type="button" class="plain" data-vc-close ?disabled=${applying}>取消</button><button type="button" class="primary"
      aria-busy=${applying || nothing} ?disabled=${applying} @click=${finish}>应用字幕</button>`,
    { width: '1280px', layout: 'cutting-room', mayClose, closed },
  )

  const find = <E extends Element = HTMLElement>(selector: string) => dialog.querySelector<E>(selector)!
  // Looked up once, as the templates keep these elements from one drawing to the next.
  // editing.video has to be set before anything seeks or pauses.
  const video = find<HTMLVideoElement>('video')
  const frame = find('.frame')
  const subtitle = find('.live-subtitle')
  const play = find<HTMLButtonElement>('.player button')
  const time = find('.player time')
  const position = find<HTMLInputElement>('.player input')
  const playhead = find('.playhead')
  editing.video = video

  function showTime() {
    const at = within(video.currentTime, 0, duration)
    const percent = (at / duration) * 100
    const cue = cueAt(editing.cues, at)
    // While the video plays the selection follows it; when it is paused the user's choice stays.
    // selected is set directly because update would call showTime again from within itself.
    if (!video.paused && cue && cue !== editing.current) {
      editing.selected = editing.cues.indexOf(cue)
      redraw(dialog)
      find('.clip[aria-selected="true"]').scrollIntoView({ block: 'nearest', inline: 'nearest' })
    }
    paintSubtitle(subtitle, cue, frame, preset)
    playhead.style.setProperty('--at', `${percent}%`)
    playhead.ariaValueNow = at.toFixed(2)
    playhead.ariaValueText = preciseClock(at)
    position.value = String(at)
    fillTo(position, percent)
    time.textContent = `${preciseClock(at)} / ${preciseClock(duration)}`
  }

  const bound = new AbortController()
  everyFrame(video, showTime, bound.signal)
  const resized = new ResizeObserver(showTime)
  resized.observe(frame)
  // The subtitle in hand is shown as soon as the size of the video is known, a hundredth past its
  // start so that the time lies inside it.
  video.onloadedmetadata = () => {
    frame.style.setProperty('--ratio', String(video.videoWidth / video.videoHeight))
    if (editing.current) editing.seek(editing.current.start + 0.01)
  }
  bindPreviewPlayback(video, play, {
    name: '字幕预览',
    onError: () => editing.update({ error: '视频暂时无法播放，请重新打开字幕剪辑' }),
  })
  dialog.addEventListener('keydown', event => pressPlay(event, play))
  showTime()
  subtitleDrawing().then(showTime)
  return dialog

  async function mayClose() {
    // editing works on a clone, so track.cues still holds what was opened, and equal JSON means
    // there is nothing to lose.
    if (JSON.stringify(editing.cues) === JSON.stringify(track.cues)) return true
    video.pause()
    return mayDiscard('放弃字幕修改？')
  }

  function closed() {
    bound.abort()
    resized.disconnect()
    // Without a source, load makes the element let go of the video it held.
    video.removeAttribute('src')
    video.load()
  }
}

export const vocaretSubtitleEditor = { open }
