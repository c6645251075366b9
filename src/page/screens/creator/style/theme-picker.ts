/*
 * Lets the user search, filter, preview and choose a colour theme in a dialog. One view object
 * holds the search text, category, pointed entry and chosen entry; handlers change it through set,
 * which redraws the dialog from it. The look is read once on opening and serves both as the
 * comparison for "nothing changed" and as the base of what apply stores.
 */
import { html, nothing } from 'lit-html'
import { type ColorTheme, colorThemeCatalog } from '../../../../shared/video/color-themes.ts'
import { redraw, vcModal } from '../../../kit/dialog.ts'
import { icon } from '../../../kit/icon-runtime.ts'
import { searchBox, segmented } from '../../../kit/ui-components.ts'
import { choose } from '../draft.ts'
import { whileOpen } from '../state.ts'
import { elementSelection } from './packaging.ts'
import { largeThemeSample, themeSample } from './style-samples.ts'

const SMART = { id: 'smart', name: '智能搭配' }
/**
 * An empty category means no filter.
 */
const CATEGORIES = [
  ['', '全部'],
  ['深色', '深色'],
  ['浅色', '浅色'],
] as const

/** Chooses the colours and the finish of all that is drawn into a video. */
export function chooseTheme(): void {
  const isOpen = whileOpen()
  const before = elementSelection()
  // Pointing and choosing are kept apart: the detail pane shows the pointed theme if there is one,
  // otherwise the chosen one, and only the chosen one is applied.
  const view = { chosen: before.theme, pointed: '', text: '', category: '' as ColorTheme['category'] | '' }
  const set = (change: Partial<typeof view>) => {
    Object.assign(view, change)
    redraw(dialog)
  }
  const apply = () => {
    dialog.close()
    // Applying the theme that was already set changes nothing, so a finished preview isn't put in
    // question for it.
    if (!isOpen() || view.chosen === before.theme) return
    // Custom colours are taken out of the look, so they don't outlive a change of theme.
    const { customColors: _, ...look } = before
    choose({ visualElements: { ...look, theme: view.chosen }, style: 'elements' }, 'packaging')
  }

  const fits = ({ name }: { name: string }) => name.toLocaleLowerCase().includes(view.text.trim().toLocaleLowerCase())
  // The category filters catalogue themes only. The smart entry is tested by name alone, so it
  // stays visible under both dark and light, and it isn't in the count below.
  const found = () =>
    colorThemeCatalog.filter(theme => fits(theme) && (!view.category || theme.category === view.category))

  // Focus and blur do the same as the pointer, so keyboard users get the preview too. Leaving
  // clears the pointed id, and the pane returns to the chosen theme.
  const entry = (id: string, kind: string, content: unknown) => {
    const point = () => set({ pointed: id })
    const leave = () => set({ pointed: '' })
    return html`<button type="button" class=${kind} aria-pressed=${id === view.chosen} @click=${() => set({ chosen: id })}
      @pointerenter=${point} @focus=${point} @pointerleave=${leave} @blur=${leave}>${content}${icon('check')}</button>`
  }
  const smart = () =>
    entry(SMART.id, 'setting', html`${icon('sparkles')}<span>${SMART.name}<small>根据内容选择配色与质感</small></span>`)

  const dialog = vcModal(
    '配色与质感',
    () => html`<div class="line">${searchBox({
      name: '搜索配色与质感',
      placeholder: '搜索色系或质感',
      search: text => set({ text }),
    })}${segmented({
      name: '配色明暗',
      items: CATEGORIES,
      chosen: view.category,
      choose: category => set({ category }),
    })}</div>
      <div class="choices">${fits(SMART) ? smart() : nothing}${found().map(({ id, name }) =>
        entry(id, 'card', html`${themeSample(id)}${name}`),
      )}${fits(SMART) || found().length ? nothing : html`<p class="ui-empty">没有匹配的配色</p>`}</div>
      ${detail(view.pointed || view.chosen)}`,
    () => html`<small>${found().length} 套配色与质感</small><button type="button" class="plain" data-vc-close>取消</button>
      <button type="button" class="primary" @click=${apply}>应用</button>`,
    { width: '1080px', layout: 'chooser', steady: true },
  )
  // Relies on vcModal having drawn its content by the time it returns.
  dialog.querySelector<HTMLInputElement>('[type="search"]')!.focus()
}

/**
 * An id that isn't in the catalogue, such as "smart", gets the text for automatic colours and no
 * palette.
 */
function detail(id: string) {
  const known = colorThemeCatalog.find(theme => theme.id === id)
  if (!known)
    return html`<aside>${largeThemeSample(id)}<h3>${SMART.name}</h3><p>根据文案与素材设计配色，实际效果随内容调整。</p></aside>`
  const { background, panel, text, accent } = known.theme
  const colors = [background, panel, text, accent]
  return html`<aside>${largeThemeSample(id)}<h3>${known.name}</h3><p>预览展示图文场景的配色与质感。</p>
    <ul class="palette">${colors.map(color => html`<li title=${color} style="background: ${color}"></li>`)}</ul></aside>`
}
