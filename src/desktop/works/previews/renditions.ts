import { readFileSync } from 'node:fs'
import { extname } from 'node:path'
import type { MediaMetadata } from '../../../shared/library/media.ts'
import { SQUARE } from '../../base/plain-picture.ts'

// What the page can play, and how it is made from what it can't.

/** The page plays these as they are. */
const hasPlayableStreams = ({ video, codec, pixelFormat, audio, audioCodec }: MediaMetadata): boolean =>
  video && codec === 'h264' && pixelFormat === 'yuv420p' && (!audio || audioCodec === 'aac')

export const playable = (info: MediaMetadata, file: string): boolean =>
  ['.mp4', '.m4v'].includes(extname(file).toLowerCase()) && hasPlayableStreams(info)

export const validVideo = ({ video, duration, width, height }: MediaMetadata): boolean =>
  video && duration > 0 && duration < Number.POSITIVE_INFINITY && [width, height].every(side => side > 0)

/** Does the preview show what its source does? */
export function validPreview(info: MediaMetadata, source: MediaMetadata, file: string): boolean {
  const { width, height, duration, audio } = info
  const isSmall = hasPlayableStreams(source) || Math.max(width, height) <= 1280
  const shape = Math.abs(width / height - source.width / source.height)
  return (
    playable(info, file) &&
    validVideo(info) &&
    isSmall &&
    audio === source.audio &&
    Math.abs(duration - source.duration) < Math.max(0.2, source.duration / 1000) &&
    shape <= Math.max(0.01, 2 / height, 2 / width)
  )
}

const START = ['-hide_banner', '-loglevel', 'error', '-nostdin', '-y']
const fit = (side: number) =>
  `${SQUARE},scale=w='min(${side},iw)':h='min(${side},ih)':force_original_aspect_ratio=decrease:force_divisible_by=2,setsar=1`

/** Only what can't be played is encoded anew; streams that can get another container, which takes no time. */
export function previewArguments(source: string, info: MediaMetadata, target: string): string[] {
  const picture = ['-vf', `${fit(1280)},format=yuv420p`, '-c:v', 'libx264', '-preset', 'veryfast', '-crf', '24']
  const sound = ['-map', '0:a:0', '-c:a', 'aac', '-b:a', '128k', '-ac', '2']
  const encoded = [...picture, '-threads', '2', ...(info.audio ? sound : ['-an'])]
  const copied = [...(info.audio ? ['-map', '0:a:0'] : []), '-c', 'copy']
  const streams = ['-map', '0:v:0', ...(hasPlayableStreams(info) ? copied : encoded)]
  return [...START, '-i', source, ...streams, '-map_metadata', '-1', '-movflags', '+faststart', '-f', 'mp4', target]
}

export const previewTimeout = ({ duration }: MediaMetadata): number =>
  Math.min(1_800_000, Math.max(90_000, duration * 3000))

export function thumbnailArguments(source: string, { duration }: MediaMetadata, target: string): string[] {
  const picture = ['-map', '0:v:0', '-frames:v', '1', '-vf', fit(480), '-an', '-c:v', 'mjpeg', '-q:v', '3']
  const time = String(Math.min(1, duration / 2)) // many videos begin in the dark
  const file = ['-threads', '1', '-map_metadata', '-1', '-f', 'image2', target]
  return [...START, '-ss', time, '-i', source, ...picture, ...file]
}

export function validThumbnail({ video, width, height }: MediaMetadata, file: string): boolean {
  const bytes = readFileSync(file)
  const isJpeg =
    bytes.length >= 4 && bytes.readUInt16BE(0) === 0xffd8 && bytes.readUInt16BE(bytes.length - 2) === 0xffd9
  return isJpeg && video && [width, height].every(side => side > 0 && side <= 480)
}
