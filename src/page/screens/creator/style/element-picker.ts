/*
 * Opens a dialog in which one group of the look is chosen, with a small film on each option card
 * and a large example beside them. The choice lives in local variables: a press replaces it and
 * redraws the dialog, and the draft is changed only when the user applies. Pointing at or focusing
 * a card changes the large example after a short pause, without choosing anything. Closing stops
 * the timer and the frame updates and unloads the films.
 */
import { html, nothing } from 'lit-html'
import type { ChoiceMode, VisualElementGroup } from '../../../../shared/video/visual-elements.ts'
import { redraw, vcModal } from '../../../kit/dialog.ts'
import { clock } from '../../../kit/format.ts'
import { icon } from '../../../kit/icon-runtime.ts'
import { fillTo } from '../../../kit/ui.ts'
import { segmented } from '../../../kit/ui-components.ts'
import { bindPreviewPlayback, everyFrame } from '../../../player/playback.ts'
import { choose } from '../draft.ts'
import { whileOpen } from '../state.ts'
import {
  choiceOf,
  chooseMode,
  chooseOption,
  countNote,
  hintOf,
  isComplete,
  modesOf,
  withChoice,
} from './element-choice.ts'
import { elementSelection } from './packaging.ts'

const EXAMPLE = 8 // seconds
const PAUSE = 120 // ms that the pointer stays before an example is shown large

const standsStill = () => matchMedia('(prefers-reduced-motion: reduce)').matches
/**
 * play() rejects when a film is unloaded before it has started, which happens whenever the pointer
 * just passes over a card; that is no error here.
 */
const play = (video: HTMLVideoElement) => standsStill() || video.play().catch(() => {})

/** Takes the film out of a player, which then shows its first picture. */
function unload(video: HTMLVideoElement) {
  // Removing the source alone does not stop the film; load() makes the element reset and show its
  // poster again.
  video.removeAttribute('src')
  video.load()
}

/** Chooses what a group of the look may do, with an example of every option that shows what a user will get. */
export function openElementPicker(group: VisualElementGroup): void {
  const { key } = group
  const isOpen = whileOpen()
  // The look as it was on opening. Changes of mode fall back on it, and applying merges the choice
  // into it.
  const before = elementSelection()
  const example = (id: string, kind: 'mp4' | 'png') => `style-demos/${key}-${id}.${kind}`
  // A Set keeps the order of first appearance, so the headings follow the order of the options.
  const categories = [...new Set(group.options.map(([, , category]) => category))]
  let choice = choiceOf(group, before)
  // The option in the large example, which need not be a chosen one.
  let shown = choice.chosen[0] ?? group.options[0]![0]
  let broken = false

  const take = (next: typeof choice) => {
    choice = next
    redraw(dialog)
  }
  const apply = () => {
    dialog.close()
    // Another creation may have been opened behind the dialog; the choice must not land in that
    // one.
    if (isOpen()) choose({ visualElements: withChoice(before, group, choice), style: 'elements' }, 'packaging')
  }

  let soon: ReturnType<typeof setTimeout> | undefined
  // One timer serves all cards, so passing over several within the pause shows only the last.
  const show = (id: string) => {
    clearTimeout(soon)
    soon = setTimeout(() => {
      // The dialog may have closed during the pause. An example that is already shown plays on
      // instead of starting over.
      if (!dialog.open || shown === id) return
      shown = id
      broken = false
      // The redraw puts the new source on the player, so it has to come before play().
      redraw(dialog)
      play(video)
    }, PAUSE)
  }
  // The event may come from a child of the card; currentTarget is the card itself.
  const filmOf = (event: Event) => (event.currentTarget as Element).querySelector('video')!
  const enter = (event: Event, id: string) => {
    show(id)
    // With reduced motion the large example still changes, but the film of the card is not even
    // loaded.
    if (standsStill()) return
    const film = filmOf(event)
    film.src = example(id, 'mp4')
    play(film)
  }

  const option = ([id, name]: (typeof group.options)[number]) =>
    html`<button type="button" class="card" data-option=${id} aria-pressed=${choice.chosen.includes(id)}
      @click=${() => take(chooseOption(group, choice, id))} @focus=${() => show(id)}
      @pointerenter=${(event: Event) => enter(event, id)} @pointerleave=${(event: Event) => unload(filmOf(event))}><video muted loop
      playsinline preload="none" poster=${example(id, 'png')}></video>${name}${icon('check')}</button>`

  const modes = () =>
    html`<div class="line">${segmented<ChoiceMode>({
      name: key === 'information' ? '文字与图形搭配方式' : '编排方式',
      items: modesOf(group),
      chosen: choice.mode,
      choose: mode => take(chooseMode(group, choice, mode, before)),
    })}<small>${hintOf(group, choice)}</small></div>`

  // The markup reads choice, shown and broken afresh at every redraw, so those variables must be
  // set before redraw is called.
  const dialog = vcModal(
    group.name,
    () => html`${choice.mode ? modes() : nothing}
      <div class="choices">${categories.map(
        category =>
          html`${category ? html`<h3>${category}</h3>` : nothing}${group.options
            .filter(([, , own]) => own === category)
            .map(option)}`,
      )}</div>
      <aside class="example"><h3>${group.options.find(([id]) => id === shown)![1]} · 动态示意</h3>
        <video muted loop playsinline preload="metadata" aria-label="风格动态示意" poster=${example(shown, 'png')} src=${example(shown, 'mp4')}
          @error=${() => {
            broken = true
            redraw(dialog)
          }}></video>
        ${broken ? html`<small role="status">示意暂时无法播放</small>` : nothing}
        <div class="player"><button type="button" class="plain icon-only"></button><input type="range" min="0" max=${EXAMPLE} step="0.01" value="0"
          aria-label="示意播放进度"><time></time></div></aside>`,
    () => html`<small>${countNote(group, choice)}</small><button type="button" class="plain" data-vc-close>取消</button>
      <button type="button" class="primary" ?disabled=${!isComplete(group, choice)} @click=${apply}>应用</button>`,
    { width: '1080px', layout: 'chooser', closed },
  )

  // Looked up once: lit-html keeps these elements across redraws and changes only their
  // attributes, so the listeners below stay attached when another example is shown.
  const video = dialog.querySelector<HTMLVideoElement>('.example video')!
  const seek = dialog.querySelector<HTMLInputElement>('[aria-label="示意播放进度"]')!
  const time = dialog.querySelector('time')!
  const bound = new AbortController()
  const showTime = () => {
    const { currentTime } = video
    seek.value = String(currentTime)
    // The bar is filled in percent of the example's length: 2 of 8 seconds fill 25.
    fillTo(seek, (currentTime / EXAMPLE) * 100)
    time.textContent = `${clock(currentTime)} / ${clock(EXAMPLE)}`
  }
  seek.oninput = () => {
    video.currentTime = seek.valueAsNumber
  }
  // Fires when a new source replaces the old film, which puts the slider and the time back to the
  // start.
  video.addEventListener('emptied', showTime)
  everyFrame(video, showTime, bound.signal)
  bindPreviewPlayback(video, dialog.querySelector<HTMLButtonElement>('.example .player button')!, {
    name: '示意',
    onError: () => {},
  })
  // Fills in the time before any frame has played, which matters most when reduced motion keeps
  // the film still.
  showTime()
  play(video)

  // A function declaration, so that it can be handed to vcModal above. It covers the films of the
  // cards as well as the large one, so none goes on loading or playing after the dialog is gone.
  function closed() {
    clearTimeout(soon)
    bound.abort()
    for (const film of dialog.querySelectorAll('video')) unload(film)
  }
}
