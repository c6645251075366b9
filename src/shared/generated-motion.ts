import type { VisualElementSelection } from './visual-elements.ts'

/** Does a choice leave enough open for motion graphics that are made for this one narration? */
export const enabled = (selection?: VisualElementSelection | null): boolean =>
  !!selection &&
  selection.presenterMode === 'smart' &&
  selection.materialsMode === 'smart' &&
  selection.motionMode === 'smart' &&
  selection.information.some(kind => kind !== 'subtitles')
