import type { VisualElementSelection } from './visual-elements.ts'

/** Does a choice leave enough open for motion graphics that are made for this one narration? */
export const enabled = (selection?: VisualElementSelection | null): boolean =>
  !!selection &&
  selection.presenterMode === 'smart' &&
  selection.materialsMode === 'smart' &&
  selection.motionMode === 'smart' &&
  selection.information.some(kind => kind !== 'subtitles')

/** Such graphics can't be made yet: the storyboard's own components stand in their place, and only they are charged. */
const AVAILABLE: boolean = false

/** Are they ordered, and paid, with a video of this choice? */
export const isOrdered = (selection?: VisualElementSelection | null): boolean => AVAILABLE && enabled(selection)
