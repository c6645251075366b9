import { html, nothing, type TemplateResult } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { data } from './html.ts'
import { type IconName, icon } from './icon-runtime.ts'
import { filled, percentOf } from './ui.ts'

type Text = string | number | TemplateResult | typeof nothing

interface FieldNotes {
  count?: string // right of the name
  hint?: string // says more about the count
  over?: boolean // the count is past its limit
  error?: string
}

/** A named control with what there is to say about it. */
export const field = (name: Text, control: unknown, { count, hint, over, error }: FieldNotes = {}) =>
  html`<label class="field"><span>${name}${count === undefined ? nothing : html`<small class=${over ? 'warning' : ''} title=${hint ?? nothing}>${count}</small>`}</span>${control}${error ? html`<small class="error" role="alert">${error}</small>` : nothing}</label>`

export interface Tab {
  id: string
  name: string
  count?: number | string
  title?: string
  disabled?: boolean
  picture?: TemplateResult // before the name
  mark?: TemplateResult // after it
}

interface TabsOptions {
  name: string
  items: Tab[]
  chosen: string
  joined?: boolean // a small filter instead of the parts of a screen
  data?: (id: string) => DOMStringMap
  choose?: (id: string) => void
}

/** One stop for the Tab key; arrows, Home and End choose. */
export const tabs = ({ name, items, chosen, joined, data: marks, choose }: TabsOptions) =>
  html`<div role="tablist" class=${joined ? 'segmented' : nothing} aria-label=${name}>${items.map(
    ({
      id,
      name,
      count,
      title,
      disabled = false,
      picture,
      mark,
    }) => html`<button type="button" role="tab" aria-selected=${id === chosen}
      tabindex=${id === chosen ? 0 : -1} title=${title ?? nothing} ?disabled=${disabled} ${data(marks?.(id))}
      @click=${choose ? () => choose(id) : nothing}>${picture ?? nothing}<span class="tab-label">${name}</span>${count === undefined ? nothing : html`<small>${count}</small>`}${mark ?? nothing}</button>`,
  )}</div>`

/** One page of a list after the other, counted from 0. */
export function pager(page: number, pages: number, turn: (page: number) => void) {
  const go =
    (to: number) =>
    ({ currentTarget }: Event) => {
      turn(to)
      const pressed = currentTarget as HTMLButtonElement
      if (pressed.disabled) pressed.parentElement!.querySelector('output')!.focus() // there is nothing more that way
    }
  return html`<button type="button" class="plain" ?disabled=${page === 0} @click=${go(page - 1)}>上一页</button><output
    tabindex="-1" aria-live="polite">${page + 1} / ${pages}</output><button type="button" class="plain"
    ?disabled=${page + 1 >= pages} @click=${go(page + 1)}>下一页</button>`
}

interface SearchOptions {
  name: string
  placeholder: string
  text?: string // what it begins with
  search: (text: string) => void
}

/** What an input method composes is searched for when it is a text. */
export const searchBox = ({ name, placeholder, text = '', search }: SearchOptions) => {
  const typed = (event: Event) => search((event.target as HTMLInputElement).value)
  return html`<input type="search" aria-label=${name} placeholder=${placeholder} value=${text}
    @input=${(event: InputEvent) => event.isComposing || typed(event)} @compositionend=${typed}>`
}

interface SegmentedOptions<T extends string> {
  name: string
  items: readonly (readonly [id: T, name: string])[]
  chosen?: T
  choose: (id: T) => void
}

/** A few ways to do something, of which one is in force. */
export const segmented = <T extends string>({ name, items, chosen, choose }: SegmentedOptions<T>) =>
  html`<div class="segmented" role="group" aria-label=${name}>${items.map(
    ([id, label]) =>
      html`<button type="button" aria-pressed=${id === chosen} @click=${() => choose(id)}>${label}</button>`,
  )}</div>`

interface SliderOptions {
  id?: string
  name: string
  value: number
  min?: number
  max?: number
  step?: number
  disabled?: boolean
  className?: string
  data?: DOMStringMap
  change?: (value: number) => void
}

/** A slider with its name and its value in percent above it. */
export const slider = (options: SliderOptions) => {
  const { id, name, value, min = 0, max = 100, step = 1, disabled = false, className = '', change } = options
  const percent = percentOf(value, max)
  return html`<label class="field ${className}"><span>${name}<output aria-hidden="true" .value=${live(percent)}></output></span><input type="range"
    id=${id ?? nothing} aria-label=${name} aria-valuetext=${percent} min=${min} max=${max} step=${step} .value=${live(String(value))}
    ?disabled=${disabled} ${data(options.data)} ${filled()}
    @input=${change ? (event: Event) => change((event.target as HTMLInputElement).valueAsNumber) : nothing}></label>`
}

export interface EmptyStateOptions {
  title: string
  description?: string
  action?: string
  label?: string
  route?: string
  className?: string
  icon?: IconName
}

/** What stands where nothing is yet: what will be here, and the first step. */
const empty = ({ title, description, action, label, route, className = '', icon: name }: EmptyStateOptions) =>
  html`<div class="ui-empty ${className}">${name ? icon(name) : nothing}<h2>${title}</h2>${description ? html`<p>${description}</p>` : nothing}${
    label && (action || route)
      ? html`<button type="button" class="primary" data-action=${action || nothing} data-route=${action ? nothing : route}>${label}</button>`
      : nothing
  }</div>`

/** A volume from 0 to 200%. */
const volume = (id: string, name: string, value: number, className = 'volume-field') =>
  slider({ id, name, value, max: 2, step: 0.05, className })

export const kestoUI = Object.freeze({ empty, volume })
