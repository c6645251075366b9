/*
 * Shows the caption styles as pages of cards beside a form for the chosen one, and saves or
 * deletes the user's own. The id in opened decides which style is in the form; template lays the
 * unsaved edits over it, and both the form and save work from that result. Saving and deleting
 * write the whole list of own templates back through the host, and only then are the edits dropped
 * and the choice moved. Much of this needs at least one style, so the view and the buttons check
 * for an empty list first.
 */
import { html, nothing, type TemplateResult } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { styleMap } from 'lit-html/directives/style-map.js'
import { captionStyle } from '../../../../shared/video/caption-style.ts'
import { render } from '../../../frame/render.ts'
import { kesto } from '../../../host/adapter.ts'
import { vocaretLive } from '../../../host/live.ts'
import { actionButton } from '../../../kit/component-runtime.ts'
import { icon } from '../../../kit/icon-runtime.ts'
import { status } from '../../../kit/notice.ts'
import { vocaretLocal } from '../../../state/store.ts'
import type { Caption } from '../../../state/types.ts'
import { type LibraryTab, library, onPage } from '../tab.ts'
import { captionForm, forgetEdits, type Template, withEdits } from './caption-form.ts'

const SIDE = 400 // pixels of the frame that a card's line belongs to

const captions = (): Caption[] => vocaretLive.resources.captions
/**
 * The prefix is the only mark of an own template; save puts it on every new id.
 */
const isOwn = ({ id }: Pick<Caption, 'id'>): boolean => id.startsWith('custom-')

let opened = 'clean'

/**
 * Falls back to the first style when the opened id is not in the list. The list must not be empty.
 */
const inForm = (): Caption => captions().find(({ id }) => id === opened) ?? captions()[0]!

/** A style that ships is the start of one of the user's own. */
const template = (): Template => {
  // The suffix is only a proposal: a name typed into the form is among the edits and replaces it.
  const style = inForm()
  return withEdits({ ...style, name: isOwn(style) ? style.name : `${style.name} · 我的风格` })
}

/** Looks of subtitles; the user's own are made from them. */
export const captionsTab: LibraryTab = {
  id: 'captions',
  label: '字幕模板',
  count: () => captions().length,
  view: renderCaptions,
  pages: {
    action: 'caption-page',
    // Asked for at each use, so the number of cards follows the width of the window.
    size: () => (innerWidth < 1200 ? 8 : 12),
    total: () => captions().length,
    unit: '种样式',
    startsAgain: true,
  },
  buttons() {
    if (!captions().length) return nothing
    const own = isOwn(inForm())
    return html`${own ? actionButton('caption-template-remove', html`${icon('trash-2')}删除模板`, { kind: 'plain danger' }) : nothing}${actionButton(
      'caption-template-save',
      own ? '保存修改' : '保存为我的模板',
      { kind: 'primary' },
    )}`
  },
  actions: {
    'caption-library-select'(id) {
      // The edits go first, or they would be laid over the style that is opened next. Choosing the
      // card that is already open drops them too.
      forgetEdits()
      opened = id
      render()
    },
    'caption-template-save': save,
    'caption-template-remove': remove,
  },
}

function renderCaptions(): TemplateResult {
  if (!captions().length) return html`<p class="ui-empty scroll">字幕样式暂不可用，请稍后刷新</p>`
  return html`<div class="two"><div class="choices captions">${repeat(
    onPage(captionsTab, captions()),
    ({ id }) => id,
    card,
  )}</div>${captionForm(template())}</div>`
}

/**
 * The card shows the style as stored, without the edits in the form. It compares with inForm and
 * not with opened, so the fallback style is marked as well.
 */
function card(style: Caption): TemplateResult {
  const { id, name } = style
  return html`<button type="button" class="card" aria-pressed=${id === inForm().id} data-action="caption-library-select" data-id=${id}>
    <span class="swatch"><span class="caption-sample" style=${styleMap(captionStyle({}, style, SIDE, SIDE))}>让灵感成为作品</span></span>
    <span><b title=${name}>${name}</b>${isOwn(style) ? html`<small>我的模板</small>` : nothing}</span>${icon('check')}</button>`
}

/**
 * Leaves out the style in the form, so save can append its new version and remove can write the
 * list as it is. A shipped style has no entry among the own templates, so nothing is lost when it
 * is the one in the form.
 */
const others = () => {
  const { library } = vocaretLocal.state.preferences
  return { library, captionTemplates: library.captionTemplates.filter(({ id }) => id !== inForm().id) }
}

/**
 * An own template keeps its id and is replaced; a shipped one gives rise to a new entry. Either
 * way the result goes to the end of the list. Everything is read before the edits are dropped, and
 * if the host rejects, the lines after the await don't run and the edits remain in the form.
 */
async function save(): Promise<void> {
  const { name, ...style } = template()
  const id = isOwn(style) ? style.id : `custom-${crypto.randomUUID()}`
  const { library: settings, captionTemplates } = others()
  const saved = { ...style, id, name: name.trim() } as (typeof captionTemplates)[number]
  await kesto.saveLibrary({ ...settings, captionTemplates: [...captionTemplates, saved] })
  forgetEdits()
  opened = id
  // Turns to the page that holds the saved card, counted from 0: index 9 is on page 1 with eight
  // cards a page, and on page 0 with twelve.
  library.pages.captions = Math.floor(captions().findIndex(one => one.id === id) / captionsTab.pages!.size())
  render()
  status('字幕模板已保存', 'done')
}

async function remove(): Promise<void> {
  // Has to be read before opened changes, because the entry to leave out is found through it.
  const { library: settings, captionTemplates } = others()
  await kesto.saveLibrary({ ...settings, captionTemplates })
  forgetEdits()
  opened = 'clean'
  render()
  status('字幕模板已删除', 'done')
}
