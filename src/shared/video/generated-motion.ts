import type { VisualElementSelection } from './visual-elements.ts'

/** Are motion graphics ordered, and paid, that are made for this one narration? Where a choice leaves enough open. */
export const motionIsGenerated = (selection?: VisualElementSelection | null): boolean =>
  !!selection &&
  selection.presenterMode === 'smart' &&
  selection.materialsMode === 'smart' &&
  selection.motionMode === 'smart' &&
  selection.information.some(kind => kind !== 'subtitles')
