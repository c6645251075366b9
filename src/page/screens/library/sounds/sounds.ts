/*
 * Builds the library tab that lists the sound effects, with a category choice and a text search
 * among its tools. Both inputs write into one shared filter through the same function, which also
 * goes back to the first page and renders. The list and the page total run the same filter over
 * the live resources, so the pager counts what matches.
 */
import { html, type TemplateResult } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { render } from '../../../frame/render.ts'
import { vocaretLive } from '../../../host/live.ts'
import { options, select } from '../../../kit/select.ts'
import { searchBox } from '../../../kit/ui-components.ts'
import { soundRow } from '../../../kit/voice-player.ts'
import type { SoundEffect } from '../../../state/types.ts'
import { tilesThatFit } from '../page-size.ts'
import { type LibraryTab, library, onPage } from '../tab.ts'

/** What is shown of the sounds; empty shows all. */
const wanted = { text: '', category: '' }

const sounds = (): SoundEffect[] => vocaretLive.resources.soundEffects

/**
 * An empty category skips its test and an empty text is contained in every string, so the initial
 * filter lets all sounds through.
 */
function matching(all: SoundEffect[], { text, category } = wanted): SoundEffect[] {
  const part = text.toLowerCase()
  return all.filter(
    sound =>
      (!category || sound.category === category) && `${sound.name} ${sound.sourceId}`.toLowerCase().includes(part),
  )
}

/**
 * Fields absent from the change keep their value, so a new text leaves the chosen category alone.
 */
const want = (change: Partial<typeof wanted>) => {
  Object.assign(wanted, change)
  library.pages.sfx = 0
  render()
}

/** The sound effects that ship with the application, to listen to. */
export const soundsTab: LibraryTab = {
  id: 'sfx',
  label: '音效素材',
  // Counts all sounds, whatever the filter says.
  count: () => sounds().length,
  view: renderSounds,
  tools,
  pages: { action: 'sfx-page', size: tilesThatFit, total: () => matching(sounds()).length, unit: '个音效' },
}

function tools(): TemplateResult {
  // The `Set` keeps each category once, in the order of first appearance.
  const categories = [...new Set(sounds().map(({ category }) => category))].map(name => ({ id: name, name }))
  const choose = (event: Event) => want({ category: (event.target as HTMLSelectElement).value })
  return html`${select(
    html`<select aria-label="音效分类" @change=${choose}>${options(
      [{ id: '', name: '全部分类' }, ...categories],
      wanted.category,
    )}</select>`,
  )}${searchBox({ name: '搜索音效', placeholder: '搜索音效', text: wanted.text, search: text => want({ text }) })}`
}

function renderSounds(): TemplateResult {
  const shown = onPage(soundsTab, matching(sounds()))
  if (!shown.length) return html`<p class="ui-empty scroll">没有匹配的音效</p>`
  return html`<ul class="sounds scroll">${repeat(
    shown,
    ({ id }) => id,
    ({ category, duration, ...sound }) => soundRow({ ...sound, about: `${category} · ${duration.toFixed(2)} 秒` }),
  )}</ul>`
}
