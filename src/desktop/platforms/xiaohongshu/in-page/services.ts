import type { DraftContent } from '../../../../shared/publishing/draft.ts'
import { type CreatorPage, creatorApi } from '../../engine/in-page/creator-api.ts'
import type { PageObject } from '../../engine/in-page/page-modules.ts'
import { platforms } from '../../engine/in-page/platforms.ts'
import { personName } from '../../engine/in-page/reading.ts'
import { isSame } from '../../engine/in-page/uploads.ts'
import { fillNote, mayDeclareOriginal, type NoteMedia, noteServices } from './note.ts'
import { pageProbe, videoInputs } from './probe.ts'

// 小红书's page keeps a note in stores of its own. Its parts take files and texts, and its own function sends them.

const page = globalThis as PageObject
const PROCESSED = 5

const valuesOf = (state: PageObject, names: string) =>
  Object.fromEntries(names.split(' ').map(name => [name, state[name]?.value ?? null]))
const stampOf = ({ name, size, lastModified }: File) => ({ name, size, mtime: lastModified })

/** A note is there when the platform names it; an answer of plain success may come without a code. */
function readAnswer(answer: PageObject) {
  const { code, success, data } = answer
  const isCodeless = code === undefined || code === null || code === 'N/A'
  const ids = [data, answer].flatMap(place => [place?.note_id, place?.noteId, place?.id])
  return { code: isCodeless && success === true ? 0 : code, objectId: ids.find(id => id) }
}

const noteEditor: CreatorPage<{ draft: DraftContent }, NoteMedia['cover']> = {
  host: platforms.xiaohongshu.hosts.creator,
  path: '/publish/publish',
  missing: () => (typeof page.publish?.getUserState === 'function' ? undefined : 'identity_api'),

  async user() {
    const { publish } = page
    await publish.initUserInfo()
    const { id, nickName } = publish.getUserState().userInfo.value ?? {}
    return id ? { uid: String(id), name: personName(nickName) } : undefined
  },

  inputs: videoInputs,

  video(file) {
    const [draft, progress] = [page.publish.getDraftState(), page.publish.getPublishState()]
    const { failReason, status, firstFrameReady, uploadPercent } = progress
    if (failReason.value) throw new Error(failReason.value)
    const own: File | null = draft.videoFile.value
    if (own && !isSame(stampOf(own), stampOf(file))) throw new Error('原生上传视频已变化')
    const { fileid } = draft.video.value ?? {}
    const isDone = own && status.value === PROCESSED && firstFrameReady.value && fileid
    return isDone ? { key: fileid } : Number(uploadPercent.value) || 0
  },

  async cover(file) {
    const picture = await createImageBitmap(file)
    const { width, height } = picture
    picture.close()
    const { fileId, previewUrl } = await page._publisher.uploader.getUploader('image-uploader').upload(file)
    if (!fileId || !previewUrl) throw new Error('封面上传未完成')
    const record = {
      fileid: fileId,
      width,
      height,
      frame: { ts: 0, isUserSelect: false, isUpload: true },
      stickers: { neptune: [], version: 2 },
      fonts: [],
      extra_info_json: '{}',
      selectionSource: 'upload',
    }
    return { record, url: previewUrl }
  },

  fill({ draft }, media, person) {
    pageProbe() // marks the editor, which can't be told by its hint once something stands in it
    return fillNote(draft, media, person)
  },

  stand() {
    const { publish } = page
    const draft = publish.getDraftState()
    const { videoFile } = draft
    return {
      file: videoFile.value && stampOf(videoFile.value),
      mayDeclareOriginal: mayDeclareOriginal(),
      ...valuesOf(draft, 'video title desc descInnerHTML descLength hashTag ats cover coverUrl coverEdited'),
      ...valuesOf(publish.getSettingStore(), 'privacyInfo postTiming postTime original originalDateStamp'),
      ...valuesOf(publish.getSettingStore(), 'userDeclaration interactionPermissionBind'),
      ...valuesOf(publish.getPublishState(), 'status firstFrameReady failReason'),
    }
  },

  send: async note => noteServices().post(note),
  read: readAnswer,
}

export const apiBridge = creatorApi(noteEditor)
