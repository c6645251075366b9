/*
 * Lays ruler, film strip, clips and playhead on one canvas whose width stands for the video's
 * duration, and turns presses and keys on them into calls on SubtitleEditing. Times become
 * percentages of the duration, and pixels become times by the canvas's width. A drag goes through
 * follow and reckons from the values at the press, not from the last move, so limits met on the
 * way leave no offset. Changes draw the dialog again while the handler of the drag stays in force.
 */
import { html, nothing } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { repeat } from 'lit-html/directives/repeat.js'
import type { SubtitleCue } from '../../../../shared/video/subtitle-types.ts'
import { clock } from '../../../kit/format.ts'
import { $ } from '../../../kit/html.ts'
import { type IconName, icon } from '../../../kit/icon-runtime.ts'
import { nextItem } from '../../../kit/roving.ts'
import { filled } from '../../../kit/ui.ts'
import { marks, preciseClock, whyApart } from './subtitle-cuts.ts'
import type { SubtitleEditing } from './subtitle-editing.ts'

/** Follows the pointer that has pressed an element until it is released. */
export function follow(event: PointerEvent, move: (event: PointerEvent) => void): void {
  // currentTarget is only set while the event is being handled, so it is kept here.
  const element = event.currentTarget as HTMLElement
  // Once captured, the pointer keeps reporting to this element after leaving it. The loss of
  // capture covers cancellation as well as release.
  element.setPointerCapture(event.pointerId)
  element.onpointermove = move
  element.onlostpointercapture = () => {
    element.onpointermove = null
  }
}

const DIRECTIONS: Record<string, number> = { ArrowLeft: -1, ArrowRight: 1 }

/** All subtitles in their times, under the pictures of the video. */
export function subtitleTimeline(editing: SubtitleEditing, film: HTMLElement) {
  const { cues, current, duration, zoom } = editing
  const share = (time: number) => `${(time / duration) * 100}%`

  const tool = (label: string, picture: IconName, usable: boolean, press: () => void, why = '') =>
    html`<button type="button" class="plain" title=${why || nothing} ?disabled=${!usable} @click=${press}>${icon(picture)}${label}</button>`
  // The textarea keeps its caret when the button takes the focus.
  const split = () => editing.split($<HTMLTextAreaElement>('.properties textarea')!.selectionStart)
  const enlarge = ({ target }: Event) => {
    editing.update({ zoom: (target as HTMLInputElement).valueAsNumber })
    // Comes after the drawing, so that the playhead is centred in the canvas at its new zoom.
    $('.playhead')!.scrollIntoView({ block: 'nearest', inline: 'center' })
  }

  const goTo = (event: PointerEvent) => {
    if (event.button) return
    editing.video.pause()
    // Measured at the press, with the scrolling already in it: 200 of 800 pixels in a video of 60
    // seconds is second 15.
    const { left, width } = $('.canvas')!.getBoundingClientRect()
    const go = ({ clientX }: PointerEvent) => editing.seek(((clientX - left) / width) * duration)
    // A press without a move seeks too.
    go(event)
    follow(event, go)
  }
  const step = (event: KeyboardEvent) => {
    const direction = DIRECTIONS[event.key]
    if (!direction) return
    event.preventDefault()
    editing.seek(editing.video.currentTime + direction * 0.1)
  }

  return html`<section class="timeline" aria-label="字幕时间轴">
    <header class="line"><h3>字幕轨道</h3>
      ${tool('拆分字幕', 'scissors', !!current, split)}${tool('合并下一条', 'merge', !!editing.joined, () => editing.join(), whyApart(current, cues[editing.selected + 1]))}${tool(
        '删除字幕',
        'trash-2',
        !!current,
        () => editing.remove(),
      )}
      <label class="zoom end">${icon('minus')}<input type="range" aria-label="时间轴缩放" min="1" max="6" step="0.25"
        .value=${live(String(zoom))} ${filled()} @input=${enlarge}>${icon('plus')}</label></header>
    <div class="tracks"><div class="names"><span>时间</span><span>画面</span><span>字幕</span></div>
      <div class="scroll"><div class="canvas" style="--zoom: ${zoom}">
        <div class="ruler" title="点击定位播放时间" @pointerdown=${goTo}>${marks(duration, zoom).map(
          time => html`<time style="left: ${share(time)}">${clock(time)}</time>`,
        )}</div>
        ${film}
        <div class="clips" role="listbox" aria-label="字幕列表">${repeat(
          cues,
          ({ id }) => id,
          (cue, index) => clip(editing, cue, index),
        )}</div>
        <div class="playhead" role="slider" tabindex="0" aria-label="播放位置" aria-valuemin="0" aria-valuemax=${duration}
          @pointerdown=${goTo} @keydown=${step}></div>
      </div></div></div>
  </section>`
}

/** Its ends are dragged to change them, its middle to move it. */
function clip(editing: SubtitleEditing, { text, start, end }: SubtitleCue, index: number) {
  const { selected, duration } = editing
  const drag = (event: PointerEvent) => {
    if (event.button) return
    // The selected clip is only taken, which leaves the video at its time; select would also seek
    // to the clip's start.
    if (index === selected) editing.take(index)
    else editing.select(index)
    const { edge } = (event.target as HTMLElement).dataset
    const { clientWidth } = $('.canvas')!
    follow(event, ({ clientX }) => {
      const by = ((clientX - event.clientX) / clientWidth) * duration
      // timed moves the end when the start passes it, so the start is held back here. Dragging the
      // start of a cue from 2 to 3 by 2 seconds asks for 2.95, and the end stays at 3.
      if (edge === 'start') editing.retime({ start: Math.min(start + by, end - 0.05), end })
      else if (edge === 'end') editing.retime({ start, end: end + by })
      else editing.move({ start, end }, by)
    })
  }
  const press = (event: KeyboardEvent) => {
    const { key, shiftKey } = event
    const direction = DIRECTIONS[key]
    const other = nextItem(key, index, editing.cues.length)
    // Left and right come first, so they shift the clip whatever nextItem answers. take goes
    // before move because move works on the selected subtitle.
    if (direction) {
      editing.take(index)
      editing.move({ start, end }, direction * (shiftKey ? 0.01 : 0.1))
    } else if (key === 'Enter' || key === ' ') editing.select(index)
    else if (other !== undefined) {
      editing.select(other)
      // Another clip is the selected one after the drawing, so the focus has to follow it.
      $('.clip[aria-selected="true"]')!.focus()
    } else return
    event.preventDefault()
  }
  return html`<div class="clip" role="option" tabindex=${index === selected ? 0 : -1} aria-selected=${index === selected}
    aria-label="${text} ${preciseClock(start)}至${preciseClock(end)}" title=${text}
    style="left: ${(start / duration) * 100}%; width: ${(Math.max(0, end - start) / duration) * 100}%"
    @pointerdown=${drag} @keydown=${press}><i data-edge="start"></i>${text}<i data-edge="end"></i></div>`
}
