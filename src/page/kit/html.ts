import { noChange } from 'lit-html'
import { Directive, directive, type ElementPart, type PartInfo, PartType } from 'lit-html/directive.js'

export const $ = <E extends Element = HTMLElement>(selector: string) => document.querySelector<E>(selector)

/** Gives an element its `data-` attributes, for controls that are drawn here and acted on elsewhere. */
export const data = directive(
  class extends Directive {
    constructor(part: PartInfo) {
      super(part)
      if (part.type !== PartType.ELEMENT) throw new Error('data() belongs to an element')
    }

    override update({ element }: ElementPart, [values]: [DOMStringMap | undefined]) {
      for (const [name, value] of Object.entries(values ?? {})) (element as HTMLElement).dataset[name] = value
      return noChange
    }

    render(_values?: DOMStringMap) {
      return noChange
    }
  },
)

const afterDrawing = directive(
  class extends Directive {
    override update({ element }: ElementPart, [change]: [(element: Element) => void]) {
      change(element)
      return noChange
    }

    render(_change: (element: Element) => void) {
      return noChange
    }
  },
)

/** Runs on an element at every drawing, when all that stands before it in its template is in place. */
export const drawn = <E extends Element = HTMLElement>(change: (element: E) => void) =>
  afterDrawing(change as (element: Element) => void)
