import { html, nothing, type TemplateResult } from 'lit-html'
import { AsyncDirective, directive } from 'lit-html/async-directive.js'
import { repeat } from 'lit-html/directives/repeat.js'
import { drawn } from './html.ts'

const STEP = 60

type Rows = [list: readonly unknown[], id: (one: unknown) => unknown, row: (one: unknown) => TemplateResult]

const options: IntersectionObserverInit & { scrollMargin: string } = { scrollMargin: '900px' }

/** Lives as long as the list stands in the page, so that every list begins at its top. */
class Growing extends AsyncDirective {
  #count = STEP
  #rows: Rows = [[], String, () => html``]
  readonly #end = new IntersectionObserver(entries => {
    if (!entries.some(({ isIntersecting }) => isIntersecting)) return
    this.#count += STEP
    this.setValue(this.render(...this.#rows))
  }, options)
  readonly #watch = drawn(element => {
    this.#end.disconnect()
    this.#end.observe(element)
  })

  render(...rows: Rows): TemplateResult {
    this.#rows = rows
    const [list, id, row] = rows
    return html`${repeat(list.slice(0, this.#count), id, row)}${
      list.length > this.#count ? html`<i class="more" ${this.#watch}></i>` : nothing
    }`
  }

  override disconnected(): void {
    this.#end.disconnect()
  }
}
const growing = directive(Growing)

/** The rows of a long list that have been in reach, so that it opens at once; it grows while the user scrolls. */
export const growingList = <T>(list: readonly T[], id: (one: T) => unknown, row: (one: T) => TemplateResult) =>
  growing(...([list, id, row] as unknown as Rows))
