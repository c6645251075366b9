import type { OwnSetting } from '../../../../shared/publishing/platforms/declared.ts'
import { kuaishouText } from '../../../../shared/publishing/post-text.ts'
import type { PageObject } from '../../engine/in-page/page-modules.ts'
import type { PostOrder } from '../api-records.ts'

// A post as the page itself would send it.

const texts =
  'coverTitle collectionId longitude latitude domain secondDomain pkCoverKey profileCoverKey movieId kceInfo'.split(' ')
const numbers = ['photoType', 'poiId', 'notifyResult']
const flags = 'openPrePreview riseQuality useAiCaptionCover useAiCaption isUseIdealTime useAiCover'.split(' ')
const all = (names: string[], value: unknown) => Object.fromEntries(names.map(name => [name, value]))

/** What 快手 tells of an upload besides what belongs into a post. */
const ofTheFile =
  'onvideoFileName onvideoFileSize fileSize fileToken fileType fileName width height url coverMediaId duration videoFirstFrameURL videoSizeHeight videoSizeWidth needDeleteKey'.split(
    ' ',
  )

const setters: Record<OwnSetting<'kuaishou'>, (value: unknown) => Record<string, boolean>> = {
  allowSameFrame: value => ({ allowSameFrame: value !== false }),
  showNearby: value => ({ disableNearbyShow: value === false }),
}

/** The fields of the request. `finished` is what 快手 said of the uploaded video, `coverKey` names the user's own cover. */
export function postFields({ draft }: PostOrder, finished: PageObject, coverKey?: string): Record<string, unknown> {
  const { scheduleAt, allowDownload } = draft.settings
  const fields: Record<string, unknown> = {
    ...all(texts, ''),
    ...all(numbers, 0),
    ...all(flags, false),
    activityIds: [],
    coverKey: '',
    coverType: 1,
    coverCropped: false,
    ...finished,
    ...(coverKey && { coverKey, coverType: 2, coverCropped: true }),
    coverTimeStamp: 0,
    caption: kuaishouText(draft),
    photoStatus: 1,
    publishTime: scheduleAt ? Date.parse(scheduleAt) : 0,
    downloadType: allowDownload === false ? 2 : 1,
    declareInfo: {},
    chapters: [],
  }
  for (const [name, fieldsOf] of Object.entries(setters)) Object.assign(fields, fieldsOf(draft.settings[name]))
  for (const name of ofTheFile) delete fields[name]
  return fields
}
