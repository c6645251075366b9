import {
  closeSync,
  constants,
  copyFileSync,
  existsSync,
  fsyncSync,
  ftruncateSync,
  linkSync,
  openSync,
  readSync,
  renameSync as renameAtOnceSync,
  rmSync as rmAtOnceSync,
  statSync,
  writeSync,
} from 'node:fs'
import { chmod, copyFile as copyAtOnce, mkdir, open, rename as renameAtOnce, rm as rmAtOnce } from 'node:fs/promises'
import { dirname } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'

// On Windows a file that anybody reads, a virus scanner for one, can't be replaced, renamed or removed for a moment.
// Whatever is goes through here and is tried again for some seconds.

const HELD = new Set(['EPERM', 'EBUSY', 'EACCES', 'ENOTEMPTY'])
const PAUSE = 100 // milliseconds
const [TRIES, TRIES_AT_ONCE] = [50, 10] // nothing else runs while the second kind waits

const isHeld = ({ code = '' }: NodeJS.ErrnoException) => process.platform === 'win32' && HELD.has(code)

async function patiently<T>(work: () => Promise<T>): Promise<T> {
  for (let tries = 1; ; tries++)
    try {
      return await work()
    } catch (error) {
      if (tries === TRIES || !isHeld(error as Error)) throw error
      await pause(PAUSE)
    }
}

function patientlySync<T>(work: () => T): T {
  for (let tries = 1; ; tries++)
    try {
      return work()
    } catch (error) {
      if (tries === TRIES_AT_ONCE || !isHeld(error as Error)) throw error
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, PAUSE)
    }
}

interface Removal {
  recursive?: boolean
  /** It is only tidied up: what is missing, or still in use after all, fails nothing. */
  force?: boolean
}

const tolerate = ({ force }: Removal, error: unknown): void => {
  if (!force || !isHeld(error as Error)) throw error
}

export const rename = (from: string, to: string): Promise<void> => patiently(() => renameAtOnce(from, to))
export const renameSync = (from: string, to: string): void => patientlySync(() => renameAtOnceSync(from, to))

/** Writes over what is there. The copy is on the disk afterwards: the user may remove the original. */
export async function copyFile(from: string, to: string): Promise<void> {
  await patiently(() => copyAtOnce(from, to))
  await flushFiles([to])
}

export const rm = (path: string, removal: Removal = {}): Promise<void> =>
  patiently(() => rmAtOnce(path, removal)).catch(error => tolerate(removal, error))

export function rmSync(path: string, removal: Removal = {}): void {
  try {
    patientlySync(() => rmAtOnceSync(path, removal))
  } catch (error) {
    tolerate(removal, error)
  }
}

// For half a minute and longer what was written is only in memory, and a power cut takes it. So a file and its name are
// flushed before any record names it, and whoever reads such a record asks whether the file is there as it says.

/**
 * Flushes files and their names, so that a record of them can be saved. What has gone meanwhile needs nothing, and what
 * can't be flushed, or is held for long, is whole all the same: the system writes it a little later.
 */
export async function flushFiles(files: Iterable<string>): Promise<void> {
  const folders = new Set<string>()
  for (const file of files) {
    folders.add(dirname(file))
    await patiently(() => flushFile(file)).catch((error: NodeJS.ErrnoException) => {
      if (!GONE.has(error.code!) && !CANT_FLUSH.has(error.code!) && !isHeld(error)) throw error
    })
  }
  for (const folder of folders) await flushFolder(folder)
}

const isWindows = process.platform === 'win32'
const FLUSHED = isWindows ? 'r+' : 'r' // Windows flushes only what is open for writing

async function flushFile(file: string): Promise<void> {
  if (isWindows) await chmod(file, 0o600) // copies of what a messenger has received are read-only
  await flush(file, FLUSHED)
}

async function flush(path: string, flags: string): Promise<void> {
  const handle = await open(path, flags)
  await handle.sync().finally(() => handle.close())
}

function flushSync(path: string, flags: string): void {
  const handle = openSync(path, flags)
  try {
    fsyncSync(handle)
  } finally {
    closeSync(handle)
  }
}

/** Is a file there, and as large as its record says, where that says anything? What a power cut has emptied isn't. */
export function isThere(file: string | null | undefined, bytes?: number): boolean {
  const found = file ? statSync(file, { throwIfNoEntry: false }) : undefined
  return !!found?.isFile() && found.size > 0 && (bytes ?? found.size) === found.size
}

/** A part of a file, in bytes. */
export type Part = [from: number, length: number]

/** Opens the file for all of them. Each counts until the next one is read: new memory takes much longer than to read. */
export function* readParts(file: string, parts: Part[]): Generator<Buffer> {
  const handle = openSync(file, 'r')
  try {
    let memory = Buffer.alloc(0)
    for (const [from, length] of parts) {
      if (memory.length < length) memory = Buffer.allocUnsafe(length)
      const bytes = memory.subarray(0, length)
      if (readSync(handle, bytes, 0, length, from) < length) throw new Error(`${file} ends too early`)
      yield bytes
    }
  } finally {
    closeSync(handle)
  }
}

// Records are flushed before they take the old one's place: after a power cut either the old or the new text is there.

/**
 * Replaces a file as a whole, readable by its owner only. The content may come in pieces. `replaced` runs before anybody can
 * read the new file.
 */
export async function replaceFile(
  file: string,
  content: string | Uint8Array | Iterable<Buffer>,
  replaced?: () => void,
): Promise<void> {
  const part = `${file}.tmp`
  const handle = await open(part, 'w', 0o600)
  try {
    try {
      const isWhole = typeof content === 'string' || content instanceof Uint8Array
      for (const piece of isWhole ? [content] : content) await handle.writeFile(piece)
      await handle.sync()
    } finally {
      await handle.close()
    }
    if (replaced) renameSync(part, file)
    else await rename(part, file)
    replaced?.()
  } catch (error) {
    await rm(part, { force: true }) // on a full disk it would take the room of what comes next
    throw error
  }
  await flushFolder(dirname(file))
}

/**
 * Lets a file go on from a place with this text, and answers where it ends then. The text is on the disk afterwards; if it
 * can't be, the file ends at that place.
 */
export async function writeEnd(file: string, place: number, text: string): Promise<number> {
  const bytes = Buffer.from(text)
  const handle = await patiently(() => open(file, constants.O_RDWR | constants.O_CREAT, 0o600))
  try {
    await handle.truncate(place)
    for (let done = 0; done < bytes.length; )
      done += (await handle.write(bytes, done, bytes.length - done, place + done)).bytesWritten
    await handle.sync()
  } catch (error) {
    await handle.truncate(place).catch(() => {}) // the next text does it
    throw error
  } finally {
    await handle.close()
  }
  if (!place) await flushFolder(dirname(file))
  return place + bytes.length
}

/** The same for what has to be there before anything else happens. */
export function replaceFileSync(file: string, content: string | Uint8Array): void {
  const part = `${file}.tmp`
  const handle = openSync(part, 'w', 0o600)
  try {
    try {
      const bytes = typeof content === 'string' ? Buffer.from(content) : content
      for (let written = 0; written < bytes.length; ) written += writeSync(handle, bytes, written)
      fsyncSync(handle)
    } finally {
      closeSync(handle)
    }
    renameSync(part, file)
  } catch (error) {
    rmSync(part, { force: true }) // on a full disk it would take the room of the next try
    throw error
  }
  flushFolderSync(dirname(file))
}

/** The same for a file that goes on from a place. */
export function writeEndSync(file: string, place: number, text: string): number {
  const bytes = Buffer.from(text)
  const handle = patientlySync(() => openSync(file, constants.O_RDWR | constants.O_CREAT, 0o600))
  try {
    ftruncateSync(handle, place)
    for (let done = 0; done < bytes.length; ) done += writeSync(handle, bytes, done, bytes.length - done, place + done)
    fsyncSync(handle)
  } catch (error) {
    try {
      ftruncateSync(handle, place)
    } catch {} // the next text does it
    throw error
  } finally {
    closeSync(handle)
  }
  if (!place) flushFolderSync(dirname(file))
  return place + bytes.length
}

/** Makes a folder where there is none: Windows refuses to make a drive's own, though it needn't. */
export async function makeFolder(folder: string): Promise<void> {
  if (!existsSync(folder)) await mkdir(folder, { recursive: true })
}

const GONE = new Set(['ENOENT', 'ENOTDIR'])
const CANT_FLUSH = new Set(['EINVAL', 'ENOTSUP', 'EOPNOTSUPP', 'EBADF', 'EISDIR'])

/** Else the old file could come back. The new one is in its place already, so a folder that can't be flushed fails nothing. */
async function flushFolder(folder: string): Promise<void> {
  if (isWindows) return
  try {
    await flush(folder, 'r')
  } catch (error) {
    warnOfFolder(folder, error as Error)
  }
}

function flushFolderSync(folder: string): void {
  if (isWindows) return
  try {
    flushSync(folder, 'r')
  } catch (error) {
    warnOfFolder(folder, error as Error)
  }
}

function warnOfFolder(folder: string, { code = '' }: NodeJS.ErrnoException): void {
  if (!CANT_FLUSH.has(code) && code !== 'ENOENT')
    process.emitWarning(`记录已保存，但存储目录刷盘未确认；请检查存储设备。${folder}`)
}

// Windows says EISDIR where a disk for cameras and sticks knows no links.
const NO_LINKS = ['EXDEV', 'EPERM', 'ENOTSUP', 'EOPNOTSUPP', 'ENOSYS', 'EISDIR']

/** Gives a file a second name: a link, or a copy where there are none. What has that name already is never replaced. */
export function placeFile(file: string, target: string): 'link' | 'copy' {
  try {
    linkSync(file, target)
    return 'link'
  } catch (error) {
    if (!NO_LINKS.includes((error as NodeJS.ErrnoException).code ?? '')) throw error
    copyFileSync(file, target, constants.COPYFILE_EXCL)
    flushSync(target, FLUSHED)
    return 'copy'
  }
}
