/*
 * Uploads a post's files with the page's own code. A video is handed to the form's uploader, and
 * the form's state is then polled until the platform has prepared it. A picture goes through an
 * uploader object whose events settle a promise. Both report progress and throw when the file
 * isn't taken.
 */
import type { PageObject } from '../../engine/in-page/page-modules.ts'
import { platforms } from '../../engine/in-page/platforms.ts'
import { pictureAddress } from '../../engine/in-page/reading.ts'
import type { UploadTask } from '../../engine/in-page/uploads.ts'
import { partWith } from './page-objects.ts'
import type { ChannelsApi } from './services.ts'

// Files on their way up. The page's form takes the video as if it had been chosen there, so that the platform looks into
// it and prepares it; pictures go by the page's own uploader.

type Progress = (percent: unknown) => void

const VIDEO_LIMIT = 14 * 60_000
const EVERY = 500

export async function sendVideo({ form }: ChannelsApi, file: File, progress: Progress): Promise<PageObject> {
  const { postCreate } = form.$refs
  const editor = postCreate.$refs.postMediaEdit
  const uploader = partWith(editor, 'uploadFiles')
  // A video already in the list would be mixed up with ours, so the form must be empty first.
  if (!uploader || editor.fileList.length) throw new Error('the form has no free place for a video')
  uploader.uploadFiles([file])
  for (const end = Date.now() + VIDEO_LIMIT; Date.now() < end; ) {
    await new Promise(done => setTimeout(done, EVERY))
    const [entry, ...others]: PageObject[] = editor.fileList
    if (!entry) continue
    // Checked on every round: a second entry, or one that isn't our file, means that the form
    // changed meanwhile, and its result can't be taken for ours.
    if (others.length || !isCopy(entry.originFileObj, file) || entry.status === 'error') throw new Error('not taken')
    progress(entry.percent)
    // The form's media and its upload list are separate; the entry's uuid reappears as md5sum and
    // ties them together.
    const media = postCreate.postObjDesc.originState.media.find((one: PageObject) => one.md5sum === entry.uuid)
    // With asyncClip on, a finished upload isn't enough: the processed address and the CDN task
    // must be there too.
    const isPrepared = !editor.postStore?.asyncClip || (entry.processedResponse?.url && media?.urlCdnTaskId)
    if (entry.status === 'done' && editor.allUploaded && media?.url && media.mediaType === 4 && isPrepared)
      return { ...media }
  }
  throw new Error('late')
}

/**
 * Compared by name, size and time rather than identity; an entry without a file counts as foreign.
 */
const isCopy = (one: File | undefined, { name, size, lastModified }: File) =>
  one?.name === name && one.size === size && one.lastModified === lastModified

export async function sendPicture(
  { uploads, user }: ChannelsApi,
  file: File,
  progress: Progress,
  task: UploadTask,
): Promise<PageObject> {
  const { IsolatedFileUpload, UploadEvent, CdnFileType } = uploads
  const { cdnHost: host, cdnHostList, spareCdnHostList } = user.envInfo
  const hosts = { cdnHostList, spareCdnHostList }
  const options = { fileType: CdnFileType.picture, uploadParams: user.uploadParams, host, hosts }
  const uploader = new IsolatedFileUpload(file, options)
  // Set before the start, so that a cancellation can reach the upload while it runs.
  task.cancel = () => uploader.stop?.()
  const { url } = await new Promise<PageObject>((resolve, reject) => {
    uploader.on(UploadEvent.progress, ({ percent }: PageObject) => progress(percent))
    uploader.on(UploadEvent.success, resolve)
    uploader.on(UploadEvent.fail, reject)
    // A start that fails without a fail event would otherwise leave the promise pending; a
    // successful start settles nothing, only the success event does.
    Promise.resolve(uploader.start()).catch(reject)
  })
  if (!pictureAddress(url, platforms.channels.images)) throw new Error('not taken')
  return { url, md5sum: uploader.uuid }
}

/** The platform gives a file's address anew each time; this part of it stays. */
export const keyOf = (address: string): string | undefined =>
  URL.canParse(address) ? (new URL(address).searchParams.get('encfilekey') ?? undefined) : undefined
