/*
 * Builds the shared pieces of the workbench as lit-html templates, from buttons and fields to
 * tabs, dialogs and the frame around a page. Most functions only turn options into markup and keep
 * no state. `openDialog`, `drawAnew` and `createShell` go further and put what they render into
 * the document. Inside a dialog `onAction` ties a button to its work; elsewhere listeners on the
 * document do. The chosen theme lives on the root element and, once the user has set one, in the
 * store.
 */
import { html, nothing, render, type TemplateResult } from 'lit-html'
import { data } from '../../page/kit/html.ts'
import { type IconName, icon } from '../../page/kit/icon-runtime.ts'
import { raiseNotices, status } from '../../page/kit/notice.ts'
import { read, write } from './store.ts'

// The workbench's own way to put its pages together: everything is drawn anew after each change, and its controls carry in
// `data-` attributes what the listeners of the page act on.

export type Markup = TemplateResult | string | typeof nothing | Markup[]

/**
 * The workbench's own names for icons. `satisfies` checks that each target exists in the icon set,
 * while the keys stay literal, so that `Icon` is made from them.
 */
const ICONS = {
  folder: 'folder',
  spark: 'sparkles',
  queue: 'list',
  film: 'film',
  clock: 'clock',
  monitor: 'users',
  download: 'download',
  play: 'play',
  plus: 'plus',
  right: 'arrow-right',
  upload: 'upload',
  person: 'user',
  info: 'info',
} as const satisfies Record<string, IconName>
export type Icon = keyof typeof ICONS

const VARIANTS = { primary: 'primary', ghost: 'plain', danger: 'danger' }
/**
 * `neutral` has no counterpart, so `statusMark` leaves the attribute out altogether.
 */
const TONES = { success: 'running', danger: 'failed', warning: 'waiting', info: 'draft', neutral: undefined }
export type Tone = keyof typeof TONES

interface ButtonOptions {
  action?: string
  variant?: keyof typeof VARIANTS
  icon?: Icon
  small?: boolean
  disabled?: boolean
  label?: string // read out, where the text alone says too little
  pressed?: boolean
  data?: DOMStringMap
}

/**
 * `??` gives way only to a missing value, so `pressed: false` is still written as
 * aria-pressed="false" and marks a toggle that is off, while a button without `pressed` isn't a
 * toggle at all. `options.data` is spread last: an `action` in it would win over `options.action`.
 */
export const button = (text: Markup, options: ButtonOptions = {}) =>
  html`<button type="button" class="ui-button ${options.variant ? VARIANTS[options.variant] : ''} ${options.small ? 'small' : ''}"
    ?disabled=${options.disabled ?? false} aria-label=${options.label ?? nothing} aria-pressed=${options.pressed ?? nothing}
    ${data({ ...(options.action && { action: options.action }), ...options.data })}>${options.icon ? icon(ICONS[options.icon]) : nothing}${text}</button>`

export const pageHeading = (title: string, description: Markup = '', actions: Markup = nothing) =>
  html`<header class="ui-heading"><div><h1 tabindex="-1">${title}</h1>${description ? html`<p>${description}</p>` : nothing}</div><div class="tools line">${actions}</div></header>`

interface FieldOptions {
  id?: string
  label: string
  value?: string | number
  multiline?: boolean
  type?: string
  placeholder?: string
  data?: DOMStringMap
  rows?: number
}

/**
 * A textarea gets its value as a property, an input as an attribute. The attribute is only an
 * input's default, so drawing over a field already typed in wouldn't change its text; `drawAnew`
 * avoids this with new elements. `type` has no effect on a multiline field, nor `rows` on the
 * other kind.
 */
export const field = ({
  id,
  label,
  value = '',
  multiline,
  type = 'text',
  placeholder,
  data: marks,
  rows,
}: FieldOptions) =>
  html`<label class="field ui-field"><span>${label}</span>${
    multiline
      ? html`<textarea id=${id ?? nothing} rows=${rows ?? 4} placeholder=${placeholder ?? nothing} .value=${String(value)} ${data(marks)}></textarea>`
      : html`<input id=${id ?? nothing} type=${type} placeholder=${placeholder ?? nothing} value=${value} ${data(marks)}>`
  }</label>`

export type Choice = readonly [value: string, label: string]

interface SelectOptions {
  id?: string
  label: string
  value: string
  options: readonly Choice[]
  data?: DOMStringMap
}

/**
 * If no choice equals `value`, nothing is marked and the browser shows the first one as though it
 * were chosen. With the value 'x' over 'a' and 'b' the user sees 'a'. `reference` guards against
 * this by putting 'x' in front with a warning as its label.
 */
export const select = ({ id, label, value, options: choices, data: marks }: SelectOptions) =>
  html`<label class="field ui-field"><span>${label}</span><select id=${id ?? nothing} ${data(marks)}>${choices.map(
    ([choice, name]) => html`<option value=${choice} ?selected=${choice === value}>${name}</option>`,
  )}</select></label>`

/** The same over things that may be gone: the user then sees that something is to be chosen anew. */
export const reference = ({ options: choices, ...rest }: SelectOptions) =>
  select({
    ...rest,
    options: choices.some(([value]) => value === rest.value)
      ? choices
      : [[rest.value, '当前引用不在工程中，请重选'], ...choices],
  })

export const statusMark = (text: string, tone: Tone = 'neutral', name?: Icon) =>
  html`<span class="status" data-status=${TONES[tone] ?? nothing}>${name ? icon(ICONS[name]) : nothing}${text}</span>`

export interface Column<Row> {
  label: string
  render(row: Row): Markup
}

export const dataTable = <Row>(caption: string, columns: Column<Row>[], rows: Row[]) =>
  html`<table class="ui-table"><caption>${caption}</caption><thead><tr>${columns.map(({ label }) => html`<th scope="col">${label}</th>`)}</tr></thead>
    <tbody>${rows.map(row => html`<tr>${columns.map(column => html`<td>${column.render(row)}</td>`)}</tr>`)}</tbody></table>`

export const emptyState = (title: string, description: string, actions: Markup = nothing) =>
  html`<section class="ui-empty"><h2>${title}</h2><p>${description}</p>${actions}</section>`

/**
 * `id` has to be unique on the page, because it begins the element id of each tab and tells
 * listeners which set was used. Only the selected tab can be reached with the Tab key; the others
 * have a tabindex of -1.
 */
interface TabSet {
  id: string
  label: string
  selected: string
  items: readonly Choice[]
}

/** Choosing one raises "ui:tab-change" on the document. */
export const tabs = ({ id, label, selected, items }: TabSet) =>
  html`<div role="tablist" aria-label=${label}>${items.map(
    ([value, name]) =>
      html`<button type="button" role="tab" id="${id}-${value}" aria-selected=${value === selected} tabindex=${value === selected ? 0 : -1}
        ${data({ uiTab: id, uiValue: value })}><span class="tab-label">${name}</span></button>`,
  )}</div>`

/**
 * To be called once: with a second listener each click would raise the event twice. As it sits on
 * the document, it also serves tabs that are drawn later.
 */
export const bindInteractions = () =>
  document.addEventListener('click', ({ target }) => {
    const tab = (target as Element).closest<HTMLElement>('[data-ui-tab]')
    if (!tab) return
    // `tabId` lets a listener find the tab again after a drawing, for example to focus it: the set
    // 'publish' with the value 'time' gives 'publish-time'.
    const detail = { id: tab.dataset.uiTab!, value: tab.dataset.uiValue!, tabId: tab.id }
    document.dispatchEvent(new CustomEvent<typeof detail>('ui:tab-change', { detail }))
  })

/** One of a few, each a button that carries what it sets. */
export const segment = (
  label: string,
  chosen: string,
  items: readonly Choice[],
  marks: (value: string) => DOMStringMap,
) =>
  html`<div class="segmented vc-segment" role="group" aria-label=${label}>${items.map(
    ([value, name]) =>
      html`<button type="button" aria-pressed=${value === chosen} ${data(marks(value))}>${name}</button>`,
  )}</div>`

export interface Dialog {
  el: HTMLDialogElement
  close(): void
}

export interface DialogOptions {
  title: string
  content?: Markup
  actions?: Markup
  wide?: boolean
}

/** Dialogs lie over one another and close in any order. */
export function openDialog({ title, content = nothing, actions = nothing, wide }: DialogOptions): Dialog {
  const el = document.createElement('dialog')
  // Only asks the element to close. The clearing up hangs on its `close` event, so the Escape key
  // goes through the same steps as the button.
  const close = () => el.close()
  render(
    html`<header class="ui-dialog-heading"><h2 tabindex="-1" autofocus>${title}</h2><button type="button" class="plain icon-only" aria-label="关闭" @click=${close}>${icon('x')}</button></header>
      <div class="dialog-body ui-dialog-body">${content}</div>${actions === nothing ? nothing : html`<footer>${actions}</footer>`}`,
    el,
  )
  if (wide) el.style.setProperty('--dialog', '720px')
  el.addEventListener('close', event => {
    // Reacts to this dialog's own closing, not to that of something within it.
    if (event.target !== el) return
    for (const media of el.querySelectorAll<HTMLMediaElement>('video, audio')) media.pause()
    raiseNotices()
    // The element isn't kept for another use; each opening builds a new one, which also drops the
    // listeners added to it.
    el.remove()
  })
  document.body.append(el)
  // `showModal` throws for an element outside the document, hence the append before it. It also
  // puts the dialog in the top layer above all that was there, so `raiseNotices` has to follow and
  // not precede it.
  el.showModal()
  raiseNotices()
  return { el, close }
}

export const notify = (message: string) => status(message, 'note')

/** Draws something whole in the place of what was there, so that no control keeps what was typed before. */
export function drawAnew(place: HTMLElement, markup: Markup) {
  // lit remembers for each container what it rendered and would patch the existing elements. A new
  // fragment has no such memory, so all elements are created again. Focus, scroll positions and
  // opened sections inside `place` are lost with the old ones.
  const fresh = document.createDocumentFragment()
  render(html`${markup}`, fresh)
  place.replaceChildren(fresh)
}

/** Runs when the button of an action inside a dialog is pressed. The page hears nothing of it. */
export function onAction({ el }: Dialog, action: string, work: () => unknown) {
  el.addEventListener('click', event => {
    // `closest` also catches a press on the icon within the button. The action stands in quotes in
    // the selector and so mustn't contain one itself.
    if (!(event.target as Element).closest(`[data-action="${action}"]`)) return
    // Keeps the event from the document but not from other listeners on the same dialog, so
    // several actions can be bound side by side. It comes before the work, so it holds even if
    // that throws.
    event.stopPropagation()
    work()
  })
}

/**
 * A missing element reads like an empty field, so a mistyped selector goes unnoticed. Textareas
 * and lists work as well, having a `value` too.
 */
export const textOf = (selector: string, root: ParentNode = document): string =>
  root.querySelector<HTMLInputElement>(selector)?.value ?? ''

// ---------- Themes ----------

const themes: readonly Choice[] = [
  ['graphite', '石墨'],
  ['ink', '墨蓝'],
]

const isTheme = ({ id }: { id?: string }) => themes.some(([theme]) => theme === id)
const put = (theme: string) => {
  document.documentElement.dataset.theme = theme
}

export function initTheme({ storageKey, defaultTheme }: { storageKey: string; defaultTheme: string }) {
  // The default is only applied, not stored, so a user who never chose gets whatever default is
  // passed next time.
  put(read<{ id: string }>(storageKey, isTheme)?.id ?? defaultTheme)
}

export function setTheme(id: string, { storageKey }: { storageKey: string }) {
  // The look changes first; should storing fail, the choice still holds for this visit.
  put(id)
  write(storageKey, { id })
}

/**
 * Reads the chosen theme from the root element, so it has to be drawn after `initTheme` and again
 * after `setTheme` to mark the right one.
 */
export const skinChoices = () =>
  html`<div class="tiles" role="radiogroup" aria-label="界面皮肤">${themes.map(([id, name]) => {
    const chosen = document.documentElement.dataset.theme === id
    return html`<button type="button" role="radio" aria-checked=${chosen} tabindex=${chosen ? 0 : -1} ${data({ themeChoice: id })}>${name}</button>`
  })}</div>`

// ---------- Frame ----------

interface Entry {
  id: string
  label: string
  icon: Icon
}

interface ShellOptions {
  brand: string
  projectName: string
  nav: Entry[]
  bottomNav: Entry[]
  active: string
  accountLabel: string
  /** It shows what could be, and does nothing outside this page. */
  preview?: boolean
}

/**
 * The part of the frame that changes with each move; brand, navigation and account label are fixed
 * when the shell is created.
 */
interface Place {
  route: string
  label: string
  projectName: string
}

export function createShell(root: HTMLElement, options: ShellOptions) {
  const { brand, nav, bottomNav, accountLabel, preview } = options
  const entries = (list: Entry[], active: string) =>
    list.map(
      ({ id, label, icon: name }) =>
        html`<button type="button" aria-current=${id === active ? 'page' : nothing} ${data({ route: id })}>${icon(ICONS[name])}${label}</button>`,
    )
  // Renders into the same root each time, so lit changes only the values that differ. The section
  // for the page has no value inside and is left untouched, together with whatever was drawn into
  // it.
  const update = ({ route, label, projectName }: Place) =>
    render(
      html`<div class="app">
        <aside class="sidebar"><p class="brand">${icon('brand')}${brand}</p>
          <button type="button" class="project" title="切换工程" ${data({ action: 'projects' })}><span><small>当前工程</small><b class="cut">${projectName}</b></span>${icon('chevron-right')}</button>
          <nav aria-label="创作">${entries(nav, route)}</nav><nav aria-label="账号">${entries(bottomNav, route)}</nav></aside>
        <header class="topbar"><p class="crumb"><span>${projectName}</span> / <span>${label}</span></p><small data-save></small>
          ${preview ? html`<small class="chip status" title="这里的制作、账号和发布都是演示，不连接任何平台">演示</small>` : nothing}
          <button type="button" class="plain icon-only" ${data({ action: 'settings' })}>${icon('settings')}</button>
          <button type="button" class="plain" ${data({ route: 'account' })}>${accountLabel}</button></header>
        <main class="ui-main"><section class="ui-page"></section></main>
      </div>`,
      root,
    )
  // The first drawing has to come before the lookup below, which would otherwise find nothing. The
  // label stays empty until the caller's first `update`.
  update({ route: options.active, label: '', projectName: options.projectName })
  // Looked up just once, which works because later updates keep these two elements.
  const [page, main] = ['.ui-page', '.ui-main'].map(part => root.querySelector<HTMLElement>(part)!)
  return { page: page!, main: main!, update }
}
