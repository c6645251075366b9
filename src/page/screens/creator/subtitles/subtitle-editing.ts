import { subtitleStyle } from '../../../../shared/video/subtitle-styles.ts'
import type { SubtitleCue, SubtitlePreset, SubtitleStyle } from '../../../../shared/video/subtitle-types.ts'
import { joined, moved, type Span, split, timed, within } from './subtitle-cuts.ts'

interface Track {
  cues: SubtitleCue[]
  duration: number
  /** The style of subtitles that have none of their own. */
  preset?: SubtitlePreset
}

/** The subtitles of a video while they are corrected: a copy, of which one is in hand. */
export class SubtitleEditing {
  readonly cues: SubtitleCue[]
  readonly duration: number
  readonly preset?: SubtitlePreset
  selected: number
  zoom = 1
  error = ''
  /** Plays beside them; it is there once the dialog is. */
  video!: HTMLVideoElement
  /** Shows what has changed. */
  readonly #draw: () => void

  constructor({ cues, duration, preset }: Track, draw: () => void) {
    this.cues = structuredClone(cues)
    this.duration = duration
    this.preset = preset
    this.selected = cues.length ? 0 : -1
    this.#draw = draw
  }

  get current(): SubtitleCue | undefined {
    return this.cues[this.selected]
  }

  get style(): SubtitleStyle {
    const own = this.current?.style
    return { ...subtitleStyle({ ...this.preset, ...own }), presetId: own?.presetId ?? this.preset?.id ?? '' }
  }

  update(change: Partial<Pick<SubtitleEditing, 'selected' | 'zoom' | 'error'>>): void {
    Object.assign(this, change)
    this.#draw()
  }

  change(fields: Partial<SubtitleCue>): void {
    Object.assign(this.current!, fields)
    this.update({ error: '' })
  }

  restyle(fields: Partial<SubtitleStyle>): void {
    this.change({ style: { ...this.style, ...fields } })
  }

  restyleAll(): void {
    const { style } = this
    for (const cue of this.cues) cue.style = { ...style }
    this.update({ error: '' })
  }

  seek(time: number): void {
    this.video.currentTime = within(time, 0, this.duration)
  }

  /** Takes a subtitle in hand. While the video plays, the one that is heard would take its place. */
  take(selected: number): void {
    this.video.pause()
    this.update({ selected })
  }

  select(selected: number): void {
    this.take(selected)
    const { current } = this
    if (current) this.seek(Math.min(current.start + 0.01, current.end - 0.01))
  }

  /** Gives the subtitle in hand other times, as far as its neighbours let it, and shows its beginning. */
  retime(wanted: Span): void {
    this.#place(timed(this.cues, this.selected, wanted, this.duration))
  }

  move(from: Span, by: number): void {
    this.#place(moved(this.cues, this.selected, from, by, this.duration))
  }

  #place(span: Span): void {
    this.change(span)
    this.seek(span.start + Math.min(0.01, (span.end - span.start) / 2))
  }

  /** Moves it over the picture, in percent of that. */
  put(x: number, y: number): void {
    this.change({ x: within(Number(x.toFixed(2)), 10, 90), y: within(Number(y.toFixed(2)), 5, 95) })
  }

  split(caret: number): void {
    const parts = split(this.current!, caret)
    if (parts) this.#replace(1, ...parts)
    else this.update({ error: '请把文字光标放在要拆分的位置' })
  }

  /** It and the next one as one, where that is possible. */
  get joined(): SubtitleCue | undefined {
    return joined(this.current, this.cues[this.selected + 1])
  }

  join(): void {
    this.#replace(2, this.joined!)
  }

  remove(): void {
    this.#replace(1)
  }

  #replace(count: number, ...others: SubtitleCue[]): void {
    this.cues.splice(this.selected, count, ...others)
    this.select(Math.min(this.selected, this.cues.length - 1))
  }
}
