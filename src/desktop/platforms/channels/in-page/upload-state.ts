import { innermost, only, textOf } from '../../engine/in-page/elements.ts'
import { shown } from './everywhere.ts'

// How far the form is with its video. Only the parts for that are read: the user's own text may speak of uploads, too.

const PLACES = '.post-upload-wrap, .post-media-preview-wrap'
const BARS =
  'progress, [role=progressbar], .weui-desktop-progress, .el-progress, [class*=upload-progress], [class*=uploadProgress]'
const BUSY = /上传中|正在上传|处理中|转码中|封面生成中/
const DONE = /上传成功|上传完成/

function isFull(bar: HTMLElement): boolean {
  const value = bar.getAttribute('aria-valuenow') ?? bar.getAttribute('value')
  const most = bar.getAttribute('aria-valuemax') ?? bar.getAttribute('max') ?? (bar.tagName === 'PROGRESS' ? 1 : 100)
  return value ? Number(value) >= Number(most) : /(^|\s)100\s*%/.test(textOf(bar))
}

/** Until it is up, the page shows a video from the user's own disk. */
const isElsewhere = (address: string) => /^https?:/.test(address) && new URL(address).origin !== location.origin

export function findUpload(): { uploading: boolean; uploaded: boolean } {
  const text = shown(PLACES).map(textOf).join('\n')
  const video = only(shown('.post-media-preview-wrap video')) as HTMLVideoElement | undefined
  const source = video?.currentSrc || video?.src || ''
  const busy = BUSY.test(text) || !innermost(shown(BARS)).every(isFull)
  const uploaded = !busy && source !== '' && (isElsewhere(source) || DONE.test(text))
  return { uploading: busy || (source !== '' && !uploaded), uploaded }
}
