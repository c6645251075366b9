import type { TemplateResult } from 'lit-html'
import type { IconName } from '../kit/icon-runtime.ts'
import type { Route } from '../state/shell-state.ts'

export interface Screen {
  name: string
  view: () => TemplateResult
  /** Where its button stands; the account's is in the top row. */
  menu?: 'main' | 'tools'
  icon?: IconName
  hint?: string
  /** Shows things of all projects. */
  everywhere?: boolean
  /** Where in the screen the user is, for the top row. */
  crumb?: () => string
  /** The pointer is on its button: what takes long to read may begin. */
  approach?: () => void
  /** Fetches what the screen needs when the user comes to it; it is drawn at once, and again when that is there. */
  enter?: () => unknown
}

type Step = () => void

/** What a drawing is made of. `wiring.ts` fills it; the steps run in the order of their lists. */
export const drawing = {
  screens: {} as Partial<Record<Route, Screen>>,
  before: [] as Step[],
  after: [] as Step[],
}
