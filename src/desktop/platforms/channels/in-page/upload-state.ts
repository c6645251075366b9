import { innermost, only, textOf } from '../../engine/in-page/elements.ts'
import type { ChannelsPageState } from '../page-state.ts'
import { shown } from './everywhere.ts'

// How far the form is with its video. Only the parts for that are read: the user's own text may speak of uploads, too.

const PLACES = '.post-upload-wrap, .post-media-preview-wrap'
const BARS =
  'progress, [role=progressbar], .weui-desktop-progress, .el-progress, [class*=upload-progress], [class*=uploadProgress]'
const SENDING = /上传中|正在上传/
const PROCESSING = /处理中|转码中|封面生成中/
const DONE = /上传成功|上传完成/

/** Undefined where a bar doesn't say how far it is. */
function percentOf(bar: HTMLElement): number | undefined {
  const value = bar.getAttribute('aria-valuenow') ?? bar.getAttribute('value')
  const most = bar.getAttribute('aria-valuemax') ?? bar.getAttribute('max') ?? (bar.tagName === 'PROGRESS' ? 1 : 100)
  const percent = value
    ? (Number(value) / Number(most)) * 100
    : Number(/(?:^|\s)(\d+(?:\.\d+)?)\s*%/.exec(textOf(bar))?.[1])
  return Number.isFinite(percent) ? Math.round(percent) : undefined
}

/** Until it is up, the page shows a video from the user's own disk. */
const isElsewhere = (address: string) => /^https?:/.test(address) && new URL(address).origin !== location.origin

export function findUpload(): Pick<ChannelsPageState, 'uploading' | 'uploaded' | 'percent' | 'processing'> {
  const text = shown(PLACES).map(textOf).join('\n')
  const video = only(shown('.post-media-preview-wrap video')) as HTMLVideoElement | undefined
  const source = video?.currentSrc || video?.src || ''
  const bars = innermost(shown(BARS)).map(percentOf)
  const isSending = SENDING.test(text) || bars.some(percent => !(percent! >= 100))
  const isWorkedOn = PROCESSING.test(text)
  const busy = isSending || isWorkedOn
  const uploaded = !busy && source !== '' && (isElsewhere(source) || DONE.test(text))
  return {
    uploading: busy || (source !== '' && !uploaded),
    uploaded,
    percent: bars.length && !bars.includes(undefined) ? Math.min(...(bars as number[])) : undefined,
    processing: isWorkedOn && !isSending,
  }
}
