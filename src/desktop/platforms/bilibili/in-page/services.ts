import type { DraftContent } from '../../../../shared/publishing/draft.ts'
import { type CreatorPage, creatorApi } from '../../engine/in-page/creator-api.ts'
import type { PageObject } from '../../engine/in-page/page-modules.ts'
import { platforms } from '../../engine/in-page/platforms.ts'
import { personName } from '../../engine/in-page/reading.ts'
import { isSame } from '../../engine/in-page/uploads.ts'
import { businessOf, type CoverPair, fillArchive, formOf, mayHide, rootOf, taskOf } from './archive.ts'
import { videoInputs } from './fields.ts'

// 哔哩哔哩's page keeps a post in its view components: these take files, settings and the order to send.

const DONE = 3
const FAILED = 4
const stampOf = ({ name, size, lastModified }: File) => ({ name, size, mtime: lastModified })

/** The largest part of this shape from the middle of a picture, as the address of its data. */
async function crop(picture: ImageBitmap, ratio: number): Promise<string> {
  const width = Math.min(picture.width, picture.height * ratio)
  const height = width / ratio
  const canvas = document.createElement('canvas')
  canvas.width = Math.round(width)
  canvas.height = Math.round(height)
  const [left, top] = [(picture.width - width) / 2, (picture.height - height) / 2]
  canvas.getContext('2d')!.drawImage(picture, left, top, width, height, 0, 0, canvas.width, canvas.height)
  return canvas.toDataURL('image/jpeg', 0.92)
}

const uploadPage: CreatorPage<{ draft: DraftContent }, CoverPair> = {
  host: platforms.bilibili.hosts.creator,
  path: '/york/videoup',

  missing() {
    const root = rootOf()
    if (!root) return 'vue_root'
    return typeof root.$api?.pre === 'function' ? undefined : 'identity_api'
  },

  async user() {
    const { mid, name } = (await rootOf().$api.pre())?.myinfo ?? {}
    return mid ? { uid: String(mid), name: personName(name) } : undefined
  },

  inputs: videoInputs,

  video(file) {
    const videos: PageObject[] = rootOf().$taskConfig.tasks.flatMap(({ videoTasks }: PageObject) => videoTasks)
    const [video, ...others] = videos.filter(one => one.file && isSame(stampOf(one.file), stampOf(file)))
    if (others.length) throw new Error('原生上传任务不唯一')
    if (!video) return 0
    const { status, errorTip, progress, cid, filename } = video
    if (status === FAILED || errorTip) throw new Error(errorTip || 'B站视频处理失败')
    return status === DONE && cid && filename ? { key: filename, cid, filename } : Math.round(progress) || 0
  },

  async cover(file) {
    const picture = await createImageBitmap(file)
    try {
      const { $api } = formOf()
      const upload = async (ratio: number): Promise<string> => {
        const { url } = (await $api.uploadImage(await crop(picture, ratio))) ?? {}
        if (!url) throw new Error('封面上传未完成')
        return url
      }
      return { main: await upload(16 / 9), extra: await upload(4 / 3) }
    } finally {
      picture.close()
    }
  },

  fill: ({ draft }, media) => fillArchive(draft, media),

  stand() {
    const form = formOf()
    const task = taskOf(form)
    const files = task.videoTasks.map(({ file, status, errorTip }: PageObject) => [
      file && stampOf(file),
      status,
      errorTip,
    ])
    return { task: task.id, mayHide: mayHide(), files, post: businessOf(form, task) }
  },

  send: post => formOf().$api.submitArchive(post),

  read({ code, aid, bvid, data }) {
    const named = bvid ?? data?.bvid
    return { code: code ?? 0, objectId: aid ?? data?.aid, ...(named && { bvid: String(named) }) }
  },
}

export const apiBridge = creatorApi(uploadPage)
