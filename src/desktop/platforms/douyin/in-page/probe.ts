/*
 * Takes one snapshot of the upload page: it clears the old marks, looks up the controls, marks
 * them anew and returns counts, texts and notices as one state. The marks stay on the page after
 * the probe, and the state tells whether a control was found once, several times or not at all.
 */
import { isDisabled, only } from '../../engine/in-page/elements.ts'
import { clearMarks, mark } from '../../engine/in-page/marks.ts'
import type { DouyinPageState } from '../page-state.ts'
import { coverKinds, findCover, findCoverDialog, findCoverPrompt } from './covers.ts'
import {
  descriptionFields,
  fieldText,
  imageInputs,
  loginButtons,
  publishButtons,
  titleFields,
  topicsIn,
  videoInputs,
} from './fields.ts'
import { failureNotice, showsSuccess, verification } from './notices.ts'
import { publishedId } from './publish.ts'
import { findSettings } from './settings.ts'

/**
 * These names are all that `clearMarks` is given, so a new mark attribute has to be added here as
 * well.
 */
const MARKS = [
  'data-kesto-title',
  'data-kesto-description',
  'data-kesto-video',
  'data-kesto-publish',
  'data-kesto-setting',
  'data-kesto-cover-dialog-input',
  'data-kesto-cover-dialog-confirm',
  'data-kesto-cover-prompt-skip',
  ...coverKinds.flatMap(kind => [`data-kesto-cover-${kind}`, `data-kesto-cover-picker-${kind}`]),
]

/** Looks at the upload page, and marks every control that can be told from all others. */
export function pageProbe(): DouyinPageState {
  // This has to come first: `findSettings` below sets marks too, and clearing later would remove
  // what this probe has just set.
  clearMarks(MARKS)
  const [titles, descriptions, videos, buttons] = [titleFields(), descriptionFields(), videoInputs(), publishButtons()]
  mark('data-kesto-title', titles)
  mark('data-kesto-description', descriptions)
  mark('data-kesto-video', videos)
  const button = mark('data-kesto-publish', buttons)
  // Takes the first match even if there are several, so these texts identify a field only when its
  // count is 1.
  const [title, description] = [fieldText(titles[0]), fieldText(descriptions[0])]
  const [portrait, landscape] = [findCover('portrait'), findCover('landscape')]
  // A login button counts only while there is no title field. `publishReady` needs a button that
  // got its mark and isn't disabled.
  return {
    topics: topicsIn(only(descriptions)),
    login: loginButtons().length > 0 && !titles.length,
    ...verification([title, description]),
    titleCount: titles.length,
    descriptionCount: descriptions.length,
    fileCount: videos.length,
    imageCount: imageInputs().length,
    title,
    description,
    publishButtonCount: buttons.length,
    publishReady: !!button && !isDisabled(button),
    success: showsSuccess(),
    successFor: publishedId(),
    settings: findSettings(),
    covers: { portrait, landscape },
    ...findCoverDialog(),
    ...findCoverPrompt(),
    remoteError: failureNotice(),
  }
}
