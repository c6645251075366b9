/*
 * Turns a video into a file that the page can show, a playable preview or a thumbnail, and keeps
 * the results in a cache folder. `made` checks the reference and derives a key from path, stamp
 * and rendition; requests with the same key share one job. In it `make` probes the source, returns
 * the source or an earlier result when that will do, and otherwise converts into a partial file
 * that gets its final name only after passing validation. The output is retained meanwhile, so
 * that the clean-up scheduled afterwards can't take it.
 */
import { randomUUID } from 'node:crypto'
import { closeSync, mkdirSync, openSync, realpathSync } from 'node:fs'
import { isAbsolute, join, resolve } from 'node:path'
import type { MediaMetadata } from '../../../shared/library/media.ts'
import { hash } from '../../base/digest.ts'
import { type FileStamp, fileStamp, stampText } from '../../base/file-stamp.ts'
import { renameSync, rmSync } from '../../base/files.ts'
import { ffmpeg } from '../../base/media.ts'
import { execute, probe } from '../media.ts'
import { type CacheLimits, PreviewCache } from './preview-cache.ts'
import {
  playable,
  previewArguments,
  previewTimeout,
  thumbnailArguments,
  validPreview,
  validThumbnail,
  validVideo,
} from './renditions.ts'
import { assertWanted, Lane, SharedJobs } from './shared-jobs.ts'

export interface VideoReference {
  path: string
  /** What the file must still be. */
  size?: number
  /**
   * Size and time are each checked only when given.
   */
  mtime?: number
}

interface Tools {
  probe: typeof probe
  execute: typeof execute
}

/** Something that is made of a video. Each kind has places of its own, so that a click never waits for a whole list. */
interface Rendition {
  /**
   * Part of the cache key: with another version, files made earlier are no longer found and get
   * made anew.
   */
  version: string
  /**
   * `PreviewCache` recognises only jpg and mp4; a file with another ending would never be recorded
   * or evicted.
   */
  extension: string
  making: Lane
  probing: Lane
  servesAsIs(info: MediaMetadata, file: string): boolean
  arguments(source: string, info: MediaMetadata, target: string): string[]
  timeout(info: MediaMetadata): number
  isValid(info: MediaMetadata, source: MediaMetadata, file: string): boolean
  failed: string
}

const renditions = (): Record<'preview' | 'thumbnail', Rendition> => ({
  preview: {
    version: 'h264-preview-v1',
    extension: 'mp4',
    making: new Lane(),
    probing: new Lane(),
    servesAsIs: playable,
    arguments: previewArguments,
    timeout: previewTimeout,
    isValid: validPreview,
    failed: '视频预览转换未通过校验',
  },
  thumbnail: {
    version: 'single-frame-thumbnail-v2',
    extension: 'jpg',
    making: new Lane(),
    probing: new Lane(),
    servesAsIs: () => false,
    arguments: thumbnailArguments,
    timeout: () => 30_000,
    isValid: (info, _, file) => validThumbnail(info, file),
    failed: '视频封面生成未通过校验',
  },
})

/**
 * Serves two purposes: how long a probe's result is reused, and how long a cancellation holds for
 * requests that come after it.
 */
const FRESH = 60_000 // milliseconds
const MAX_PROBES = 256
const MAX_CANCELED = 128

/** Gives the page a file that it can play for any video, made once for all who ask. */
export class MediaPreviews {
  private readonly directory: string
  private readonly tools: Tools
  private readonly cache: PreviewCache
  private readonly renditions = renditions()
  private readonly jobs = new SharedJobs<string>()
  private readonly probes = new SharedJobs<MediaMetadata>()
  private readonly probed = new Map<string, { at: number; info: MediaMetadata }>()
  /**
   * Several requests may run under one key; a cancellation stops them all.
   */
  private readonly requests = new Map<string, Set<AbortController>>()
  private readonly canceled = new Map<string, number>()
  private cleaning: NodeJS.Timeout | undefined

  constructor({ directory, cache, ...tools }: { directory: string; cache?: CacheLimits } & Partial<Tools>) {
    this.directory = resolve(directory)
    this.tools = { probe, execute, ...tools }
    this.cache = new PreviewCache(this.directory, cache)
  }

  /** The path of a video that the page can play: the file itself when it can. */
  file(video: VideoReference, { signal }: { signal?: AbortSignal } = {}): Promise<string> {
    return this.made('preview', video, signal)
  }

  thumbnail(video: VideoReference, { signal }: { signal?: AbortSignal } = {}): Promise<string> {
    return this.made('thumbnail', video, signal)
  }

  /** The same as `file`, for a request that somebody may cancel by its key, even before it comes. */
  async materialFile(video: VideoReference, { signal, key }: { signal?: AbortSignal; key: string }): Promise<string> {
    // A key that was never canceled counts from 0 and passes. One canceled 10 seconds ago gives
    // 10,000, which is below 60,000, and is refused; after a minute it passes again.
    if (Date.now() - (this.canceled.get(key) ?? 0) < FRESH) throw new Error('预览已取消')
    this.canceled.delete(key)
    const stop = new AbortController()
    const running = this.requests.get(key) ?? new Set()
    this.requests.set(key, running.add(stop))
    try {
      return await this.file(video, { signal: signal ? AbortSignal.any([signal, stop.signal]) : stop.signal })
    } finally {
      running.delete(stop)
      if (!running.size) this.requests.delete(key)
    }
  }

  cancelMaterialRequest(key: string): void {
    // Deleting first moves the key to the end of the map, so that `dropOldest` sees it as the
    // newest.
    this.canceled.delete(key)
    this.canceled.set(key, Date.now())
    dropOldest(this.canceled, MAX_CANCELED)
    for (const stop of this.requests.get(key) ?? []) stop.abort()
  }

  retain(file: string): () => void {
    return this.cache.retain(file)
  }

  private async made(kind: 'preview' | 'thumbnail', video: VideoReference, signal?: AbortSignal): Promise<string> {
    assertWanted(signal)
    if (typeof video.path !== 'string' || !isAbsolute(video.path)) throw new Error('预览文件无效')
    // Links to the same video resolve to one path and so share one result.
    const source = realpathSync(video.path)
    const stamp = fileStamp(source)
    if (!stamp?.size) throw new Error('视频文件不可用')
    if ((video.size ?? stamp.size) !== stamp.size || (video.mtime ?? stamp.mtime) !== stamp.mtime)
      throw new Error('视频已移动或变更，请重新选择')
    const rendition = this.renditions[kind]
    // A changed video or a new version leads to another name, so an outdated result is never
    // served.
    const key = hash(JSON.stringify([source, stampText(stamp), rendition.version]))
    return this.jobs.ask(key, signal, async stop => {
      const output = join(this.directory, `${key}.${rendition.extension}`)
      const release = this.cache.retain(output)
      try {
        const file = await this.make(rendition, { source, stamp, output, signal: stop })
        // For a video that is served as it is, this does nothing, as long as it lies outside the
        // cache folder.
        await this.cache.touch(file)
        this.scheduleCleanup()
        return file
      } finally {
        release()
      }
    })
  }

  private async make(
    rendition: Rendition,
    job: { source: string; stamp: FileStamp; output: string; signal: AbortSignal },
  ) {
    const { source, stamp, output, signal } = job
    // Called after waiting, since the request may have been dropped or the video replaced in the
    // meantime.
    const check = () => {
      assertWanted(signal)
      const now = fileStamp(source)
      if (!now || stampText(now) !== stampText(stamp)) throw new Error('预览生成期间视频发生变化，请重新选择')
    }
    const info = await this.probeFile(source, rendition.probing, signal)
    check()
    if (!validVideo(info)) throw new Error('视频无法读取')
    if (rendition.servesAsIs(info, source)) return source
    if (output === source) throw new Error('预览缓存与原视频冲突')

    const isValid = async (file: string) =>
      !!fileStamp(file)?.size && rendition.isValid(await this.probeFile(file, rendition.probing, signal), info, file)
    // A missing or unreadable result just counts as not made. That swallows a cancellation too,
    // which the check below brings up again.
    const isMade = await isValid(output).catch(() => false)
    check()
    if (isMade) return output

    return rendition.making.run(signal, async () => {
      check()
      // `<key>.mp4` becomes `<key>-<uuid>.partial.mp4`. `PreviewCache` knows this pattern and
      // clears such files when they are over an hour old.
      const part = output.replace(/\.(\w+)$/, `-${randomUUID()}.partial.$1`)
      mkdirSync(this.directory, { recursive: true, mode: 0o700 })
      // `wx` fails if the file exists, and the mode leaves it to its owner alone.
      closeSync(openSync(part, 'wx', 0o600))
      try {
        const options = { signal, timeout: rendition.timeout(info) }
        await this.tools.execute(ffmpeg, rendition.arguments(source, info, part), options)
        const isGood = await isValid(part)
        check()
        if (!isGood) throw new Error(rendition.failed)
        // Within one folder the name changes in one step, so nobody finds a half-written file
        // under the final name.
        renameSync(part, output)
        await this.cache.record(output).catch(() => {}) // then it is never evicted, but it plays
        return output
      } catch (error) {
        // After a cancellation the caller gets that as the reason, not the error of the stopped
        // tool.
        assertWanted(signal)
        throw error
      } finally {
        rmSync(part, { force: true })
      }
    })
  }

  private async probeFile(file: string, lane: Lane, signal: AbortSignal): Promise<MediaMetadata> {
    const stamp = fileStamp(file)
    const key = JSON.stringify([file, stamp && stampText(stamp)])
    const known = this.probed.get(key)
    if (known && Date.now() - known.at < FRESH) return known.info
    // Keeps the two kinds apart while they run: joined, a thumbnail's probe would wait in the
    // preview's lane. Finished results are shared by both.
    const isThumbnail = lane === this.renditions.thumbnail.probing
    const info = await this.probes.ask(`${isThumbnail}${key}`, signal, stop =>
      lane.run(stop, () => this.tools.probe(file, stop)),
    )
    this.probed.delete(key)
    this.probed.set(key, { at: Date.now(), info })
    dropOldest(this.probed, MAX_PROBES)
    return info
  }

  /** Looks a minute later whether something has to go, unless something is being made then. */
  private scheduleCleanup(): void {
    // One timer at a time, and `unref` lets the process end without waiting for it. The field is
    // emptied first, so that a busy moment can set the next one.
    this.cleaning ??= setTimeout(() => {
      this.cleaning = undefined
      if (this.jobs.size) this.scheduleCleanup()
      else void this.cache.cleanup()
    }, 60_000).unref()
  }
}

function dropOldest(map: Map<string, unknown>, limit: number): void {
  // A map goes through its keys in the order they were added: with 258 entries and a limit of 256,
  // the first two go.
  for (const key of map.keys()) if (map.size > limit) map.delete(key)
}
