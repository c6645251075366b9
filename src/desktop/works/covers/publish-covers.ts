import { randomUUID } from 'node:crypto'
import { chmodSync, copyFileSync, lstatSync, mkdtempSync, realpathSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { MediaMetadata } from '../../../shared/library/media.ts'
import { type CoverAspect, LARGEST_COVER } from '../../../shared/publishing/draft.ts'
import type { CropArea } from '../../../shared/publishing/operations.ts'
import { type FileStamp, fileStamp, sameFile } from '../../base/file-stamp.ts'
import { flushFiles, placeFile, rmSync } from '../../base/files.ts'
import { ffmpeg } from '../../base/media.ts'
import { execute, probe, shownAt } from '../media.ts'
import {
  assertPicture,
  assertPixels,
  assertSize,
  CoverError,
  coverFilter,
  cropFilter,
  frameFilter,
} from './cover-picture.ts'

/** What covers need of those who publish. */
export interface CoverRecords {
  /** Holds the covers, each as its id with `.jpg`. */
  folder: string
  owner(): string
  /** Answers a check that fails with the message once another session is signed in. */
  guard(message: string): () => void
  /** The video of a work that the signed-in person can publish. */
  workFile(workId: string): string
  /** The file of a cover that the signed-in person may use. */
  coverFile(id: string): string
  register(id: string): void
  isPending(id: string): boolean
  /** Does a draft, a publication or a written text have it? */
  isUsed(id: string): boolean
  forget(id: string): void
}

interface Options {
  signal?: AbortSignal
}

/** A picture that becomes a cover. */
interface Source {
  file: string
  aspect: CoverAspect
  filter: string
  /** Where in a video. */
  time?: number
  /** Fails when the picture is no longer what was chosen. */
  check?(): void
}

interface Job {
  folder: string
  signal: AbortSignal | undefined
  /** Fails when the user, the account, the work or the folder is no longer behind it. */
  check(): void
}

const CHANGED = '封面图片已变化，请重新选择'

/** Makes pictures for publications, from videos and from the user's own. Each is a new file; none is ever replaced. */
export class PublishCovers {
  private readonly records: CoverRecords
  /** What this run made: only that can be thrown away again. */
  private readonly made = new Map<string, { owner: string; workId: string; stamp: FileStamp }>()
  private readonly crops = new Map<string, Set<{ stop: AbortController; done: Promise<unknown> }>>()

  constructor(records: CoverRecords) {
    this.records = records
  }

  /** The picture that a work shows at a time. */
  captureCover(workId: string, time: number, aspect: CoverAspect = 'original', options: Options = {}): Promise<string> {
    return this.make(workId, options, async job => {
      const filter = frameFilter(aspect)
      const file = this.records.workFile(workId)
      const info = await look(file, job)
      if (!info.video || !(time >= 0 && time < info.duration)) throw new CoverError('请选择视频时长内的封面画面')
      assertPixels(info)
      return { file, aspect, filter, time: await shownAt(file, time, job.signal) }
    })
  }

  importCover(workId: string, file: string, aspect: CoverAspect = 'original', options: Options = {}): Promise<string> {
    return this.make(workId, options, async job => {
      const filter = coverFilter(aspect)
      const copy = privateCopy(file, job)
      assertPicture(await look(copy.file, job))
      return { ...copy, aspect, filter }
    })
  }

  importBytes(workId: string, bytes: Uint8Array, options: Options = {}): Promise<string> {
    const isPicture = bytes instanceof Uint8Array && bytes.length >= 12 && bytes.length <= LARGEST_COVER
    if (!isPicture) return Promise.reject(new CoverError('请选择 20 MB 以内的封面图片'))
    return this.make(workId, options, async job => {
      const file = join(job.folder, 'source')
      writeFileSync(file, bytes, { flag: 'wx', mode: 0o600 })
      assertPicture(await look(file, job))
      return { file, aspect: 'original', filter: coverFilter('original') }
    })
  }

  /** Cuts a cover out of another one; that one can't be thrown away meanwhile. */
  async cropCover(workId: string, id: string, aspect: CoverAspect, area: CropArea, { signal }: Options = {}) {
    const stop = new AbortController()
    const done = this.make(
      workId,
      { signal: signal ? AbortSignal.any([signal, stop.signal]) : stop.signal },
      async job => {
        const copy = privateCopy(this.controlled(id), job)
        const info = await look(copy.file, job)
        assertPicture(info)
        return { ...copy, aspect, filter: cropFilter(info, aspect, area) }
      },
    )
    const crop = { stop, done: done.catch(() => {}) }
    const others = this.crops.get(id) ?? new Set()
    this.crops.set(id, others.add(crop))
    try {
      return await done
    } finally {
      others.delete(crop)
      if (!others.size) this.crops.delete(id)
    }
  }

  /** Throws away a cover that was made in this run, unless something uses it. */
  async discardCover(workId: string, id: string): Promise<{ removed: boolean }> {
    const check = this.binding(workId)
    const made = this.made.get(id)
    const isFree = () => this.records.isPending(id) && !this.records.isUsed(id)
    if (made?.workId !== workId || made.owner !== this.records.owner() || !isFree()) return { removed: false }
    const crops = [...(this.crops.get(id) ?? [])]
    for (const { stop } of crops) stop.abort()
    await Promise.all(crops.map(({ done }) => done))
    check()
    if (!isFree()) return { removed: false }
    const file = this.controlled(id)
    if (!sameFile(made.stamp, fileStamp(file))) throw new CoverError('封面文件已变化，已保留文件，请重新选择')
    try {
      rmSync(file)
    } catch (cause) {
      throw new CoverError('封面暂时无法清理，请关闭预览后重试', { cause })
    }
    this.made.delete(id)
    this.records.forget(id)
    return { removed: true }
  }

  /** The file of a cover that is really in the covers' folder. */
  private controlled(id: string): string {
    let file = ''
    try {
      file = this.records.coverFile(id)
    } catch (cause) {
      throw new CoverError('封面不属于当前账号或已不可用', { cause })
    }
    if (pictureStamp(file) && realpathSync(file) !== join(realpathSync(this.records.folder), `${id}.jpg`))
      throw new CoverError('封面路径无效')
    return file
  }

  /** Notes who makes a cover for what, and answers the check that it is still so. */
  private binding(workId: string): () => void {
    const checkAccount = this.records.guard('账号已退出或变化，封面处理已停止')
    let file = ''
    try {
      file = this.records.workFile(workId)
    } catch (cause) {
      throw new CoverError('作品不可用或已变化，请重新选择作品', { cause })
    }
    const stamp = fileStamp(file)
    if (!stamp?.size) throw new CoverError('封面或作品文件不可读取，请重新选择')
    return () => {
      checkAccount()
      if (!sameFile(stamp, fileStamp(file))) throw new CoverError('作品已变化，封面处理已停止')
    }
  }

  private async make(workId: string, { signal }: Options, prepare: (job: Job) => Promise<Source>): Promise<string> {
    const binding = this.binding(workId)
    const folder = workingFolder(this.records.folder)
    const check = () => {
      if (signal?.aborted) throw new CoverError('封面处理已取消')
      binding()
      folder.check()
    }
    try {
      check()
      const job = { folder: folder.path, signal, check }
      return await this.write(workId, await prepare(job), job)
    } catch (error) {
      check() // whoever stopped it is the reason
      if (error instanceof CoverError) throw error
      throw new CoverError('封面处理失败，请换一张图片或视频画面重试', { cause: error })
    } finally {
      folder.remove()
    }
  }

  private async write(workId: string, source: Source, job: Job): Promise<string> {
    const { file, aspect, filter, time } = source
    const check = () => {
      job.check()
      source.check?.()
    }
    check()
    const result = join(job.folder, 'result.jpg')
    const seek = time === undefined ? [] : ['-ss', String(time)]
    const input = ['-v', 'error', '-nostdin', '-y', '-threads', '2', '-filter_threads', '1', ...seek, '-i', file]
    const picture = ['-map', '0:v:0', '-frames:v', '1', '-an', '-sn', '-map_metadata', '-1', '-vf', filter, '-q:v', '2']
    await execute(ffmpeg, [...input, ...picture, '-threads', '2', result], { signal: job.signal, timeout: 30_000 })
    check()
    const info = await look(result, job)
    assertPicture(info)
    assertSize(info, aspect)
    await flushFiles([result])
    check()

    chmodSync(result, 0o600)
    const id = randomUUID()
    const cover = join(this.records.folder, `${id}.jpg`)
    placeFile(result, cover)
    this.records.register(id)
    this.made.set(id, { owner: this.records.owner(), workId, stamp: fileStamp(cover)! })
    return id
  }
}

/** A folder of one job inside the covers'. It is gone afterwards, unless somebody put another one in its place. */
function workingFolder(covers: string) {
  const identity = (path: string) => {
    const info = lstatSync(path, { bigint: true, throwIfNoEntry: false })
    return info?.isDirectory() ? `${info.dev}:${info.ino}:${realpathSync(path)}` : undefined
  }
  const failed = '封面目录不可用，请重新打开工程后重试'
  if (!identity(covers)) throw new CoverError(failed)
  let path = ''
  try {
    path = mkdtempSync(join(covers, '.edit-'))
  } catch (cause) {
    throw new CoverError(failed, { cause })
  }
  const own = identity(path)
  const check = () => {
    if (identity(path) !== own) throw new CoverError('封面目录已变化，处理已停止；请重新打开工程后重试')
  }
  const remove = () => {
    if (identity(path) === own) rmSync(path, { recursive: true, force: true })
  }
  return { path, check, remove }
}

async function look(file: string, { signal, check }: Job): Promise<MediaMetadata> {
  const limit = AbortSignal.timeout(10_000)
  try {
    return await probe(file, signal ? AbortSignal.any([signal, limit]) : limit)
  } catch (cause) {
    check()
    const late = '封面读取超时，请换一张图片重试'
    throw new CoverError(limit.aborted ? late : '封面或视频不可读取，请重新选择', { cause })
  }
}

function pictureStamp(file: string): FileStamp {
  const stamp = fileStamp(file)
  if (!stamp?.size) throw new CoverError('封面或作品文件不可读取，请重新选择')
  if (stamp.size > LARGEST_COVER) throw new CoverError('封面图片最大 20 MB')
  return stamp
}

/** Copies a picture, so that it stays as it is while it is worked on. */
function privateCopy(file: string, { folder }: Job): Pick<Source, 'file' | 'check'> {
  const stamp = pictureStamp(file)
  const copy = join(folder, 'source')
  copyFileSync(file, copy)
  const check = () => {
    if (!sameFile(stamp, fileStamp(file))) throw new CoverError(CHANGED)
  }
  check()
  return { file: copy, check }
}
