import { only } from '../../engine/in-page/elements.ts'
import { mark } from '../../engine/in-page/marks.ts'
import type { ChannelsPageState } from '../page-state.ts'
import { findCover } from './covers.ts'
import { dialogs } from './dialogs.ts'
import { present } from './everywhere.ts'
import { atForm, descriptionFields, fieldText, isIdle, publishButtons, titleFields, videoInputs } from './fields.ts'
import { failureNotice, verification } from './notices.ts'
import { publishedId } from './publish-watch.ts'
import { findUpload } from './upload-state.ts'

const MARKS = ['data-kesto-video', 'data-kesto-cover']

/** Looks at the page for posts, and marks the inputs for files that can be told from all others. */
export function pageProbe(): ChannelsPageState {
  for (const name of MARKS) for (const input of present(`[${name}]`)) input.removeAttribute(name)
  const here = atForm()
  const ifHere = (find: () => HTMLElement[]) => (here ? find() : [])
  const found = [titleFields, descriptionFields, videoInputs, publishButtons].map(ifHere)
  const [titles, descriptions, videos, buttons] = found
  mark('data-kesto-video', videos!)
  const button = only(buttons!)
  const blockingDialog = dialogs().length > 0
  return {
    login: /\/login(\.html|\/|$)/.test(location.pathname),
    ...verification(),
    remoteError: failureNotice(),
    blockingDialog,
    titleCount: titles!.length,
    title: fieldText(only(titles!)),
    descriptionCount: descriptions!.length,
    description: fieldText(only(descriptions!)),
    fileCount: videos!.length,
    ...findUpload(),
    cover: findCover(),
    publishButtonCount: buttons!.length,
    publishReady: !!button && !isIdle(button) && !blockingDialog,
    successFor: publishedId(),
  }
}
