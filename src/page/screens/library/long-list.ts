import { html, nothing, type TemplateResult } from 'lit-html'
import { render } from '../../frame/render.ts'
import { drawn } from '../../kit/html.ts'

const STEP = 60

let count = STEP

/** Every tab begins at the top. */
export const startAtTop = (): void => {
  count = STEP
}

const options: IntersectionObserverInit & { scrollMargin: string } = { scrollMargin: '900px' }
const end = new IntersectionObserver(entries => {
  if (!entries.some(({ isIntersecting }) => isIntersecting)) return
  end.disconnect()
  count += STEP
  render()
}, options)

const watch = drawn(element => {
  end.disconnect()
  end.observe(element)
})

/** The part of a long list that has been in reach, so that it opens at once; `more` stands at its end. */
export const inReach = <T>(list: readonly T[]): { part: readonly T[]; more: TemplateResult | typeof nothing } => ({
  part: list.slice(0, count),
  more: list.length > count ? html`<i class="more" ${watch}></i>` : nothing,
})
