import {
  closeSync,
  constants,
  copyFileSync,
  existsSync,
  fsyncSync,
  linkSync,
  openSync,
  renameSync as renameAtOnceSync,
  rmSync as rmAtOnceSync,
  writeSync,
} from 'node:fs'
import { copyFile as copyAtOnce, mkdir, open, rename as renameAtOnce, rm as rmAtOnce } from 'node:fs/promises'
import { dirname } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'

// On Windows a file that anybody reads, a virus scanner for one, can't be replaced, renamed or removed for a moment.
// Whatever is goes through here and is tried again for some seconds.

const HELD = new Set(['EPERM', 'EBUSY', 'EACCES', 'ENOTEMPTY'])
const PAUSE = 100 // milliseconds
const [TRIES, TRIES_AT_ONCE] = [50, 10] // nothing else runs while the second kind waits

const isHeld = ({ code = '' }: NodeJS.ErrnoException) => process.platform === 'win32' && HELD.has(code)

async function patiently(work: () => Promise<void>): Promise<void> {
  for (let tries = 1; ; tries++)
    try {
      return await work()
    } catch (error) {
      if (tries === TRIES || !isHeld(error as Error)) throw error
      await pause(PAUSE)
    }
}

function patientlySync(work: () => void): void {
  for (let tries = 1; ; tries++)
    try {
      work()
      return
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

/** Writes over what is there. */
export const copyFile = (from: string, to: string): Promise<void> => patiently(() => copyAtOnce(from, to))

export const rm = (path: string, removal: Removal = {}): Promise<void> =>
  patiently(() => rmAtOnce(path, removal)).catch(error => tolerate(removal, error))

export function rmSync(path: string, removal: Removal = {}): void {
  try {
    patientlySync(() => rmAtOnceSync(path, removal))
  } catch (error) {
    tolerate(removal, error)
  }
}

// A file is flushed before it takes the old one's place: after a power cut either the old or the new text is there.

/** Replaces a file as a whole, readable by its owner only. The content may come in pieces. */
export async function replaceFile(file: string, content: string | Uint8Array | Uint8Array[]): Promise<void> {
  const part = `${file}.tmp`
  const handle = await open(part, 'w', 0o600)
  try {
    for (const piece of Array.isArray(content) ? content : [content]) await handle.writeFile(piece)
    await handle.sync()
  } finally {
    await handle.close()
  }
  await rename(part, file)
}

/** The same for what has to be there before anything else happens: the old file doesn't come back after a power cut. */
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
  flushFolder(dirname(file))
}

/** Makes a folder where there is none: Windows refuses to make a drive's own, though it needn't. */
export async function makeFolder(folder: string): Promise<void> {
  if (!existsSync(folder)) await mkdir(folder, { recursive: true })
}

const CANT_FLUSH = new Set(['EINVAL', 'ENOTSUP', 'EOPNOTSUPP', 'EBADF', 'EISDIR'])

/** The new file is in its place already, so a folder that can't be flushed fails nothing. */
function flushFolder(folder: string): void {
  if (process.platform === 'win32') return
  try {
    const handle = openSync(folder, 'r')
    try {
      fsyncSync(handle)
    } finally {
      closeSync(handle)
    }
  } catch (error) {
    if (!CANT_FLUSH.has((error as NodeJS.ErrnoException).code!))
      process.emitWarning(`记录已保存，但存储目录刷盘未确认；请检查存储设备。${folder}`)
  }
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
    return 'copy'
  }
}
