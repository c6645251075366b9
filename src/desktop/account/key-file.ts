import { randomBytes } from 'node:crypto'
import {
  type BigIntStats,
  chmodSync,
  closeSync,
  constants,
  fchmodSync,
  fstatSync,
  fsyncSync,
  lstatSync,
  mkdirSync,
  openSync,
  readSync,
  realpathSync,
  renameSync,
  writeSync,
} from 'node:fs'
import { isAbsolute, join } from 'node:path'
import { CredentialError, type CredentialErrorCode } from './credential-error.ts'

// One random key in a private file. A file that was copied, linked, loosened or swapped is refused instead of used,
// and once a key was made, a second one takes its place only when the user signs in again: what it encrypted is lost.

export const KEY_DIRECTORY = 'local-credentials'
export const KEY_FILE = 'master.key'
export const INITIALIZED_FILE = '.local-credentials.initialized'

const KEY_BYTES = 32
const MARKER = Buffer.from('KESTO_LOCAL_CREDENTIALS_V1\n')

type Kind = 'file' | 'folder'

export class KeyFile {
  readonly #directory: string
  #lost = false // a key was missing where something had been encrypted with it

  constructor(directory: string) {
    if (!isAbsolute(directory) || !process.getuid || !constants.O_NOFOLLOW)
      throw new CredentialError('CREDENTIAL_STORAGE_UNAVAILABLE')
    this.#directory = directory
  }

  /** Can a secret be encrypted now? Makes nothing. */
  available(): boolean {
    try {
      const root = baseFolder(this.#directory)
      if (!status(join(root, KEY_DIRECTORY))) return !this.#lost && !marked(root)
      this.#read(false).fill(0)
      return true
    } catch {
      return false
    }
  }

  /**
   * Makes room for a new key where this one can't be used, as after a way over a stick or a backup that keeps no file
   * rights. The old one stays beside it.
   */
  renew(): void {
    try {
      chmodSync(this.#directory, 0o700)
      this.#read(true).fill(0)
    } catch (error) {
      if (CredentialError.from(error).code === 'CREDENTIAL_STORAGE_UNAVAILABLE') return // it says nothing of the key
      for (const name of [KEY_DIRECTORY, INITIALIZED_FILE]) {
        const path = join(this.#directory, name)
        if (status(path)) renameSync(path, `${path}.refused-${Date.now()}`)
      }
      this.#lost = false
    }
  }

  /** Lends the key for one piece of work and wipes it afterwards. */
  use<T>(purpose: 'encrypt' | 'decrypt', work: (key: Buffer) => T): T {
    let key: Buffer | undefined
    try {
      key = this.#read(purpose === 'encrypt')
      return work(key)
    } catch (error) {
      const known = CredentialError.from(error)
      if (purpose === 'decrypt' && known.code === 'CREDENTIAL_KEY_MISSING') this.#lost = true
      throw known
    } finally {
      key?.fill(0)
    }
  }

  #read(create: boolean): Buffer {
    const root = baseFolder(this.#directory)
    const initialized = marked(root)
    const mayCreate = create && !initialized && !this.#lost
    const folder = join(root, KEY_DIRECTORY)
    const file = join(folder, KEY_FILE)

    let made = false
    if (!status(folder)) {
      if (!mayCreate) throw new CredentialError('CREDENTIAL_KEY_MISSING')
      made = unlessThere(() => mkdirSync(folder, 0o700))
    }
    const { handle, found } = openChecked(folder, 'folder', 0o700)
    try {
      if (!status(file)) {
        if (!made) throw new CredentialError('CREDENTIAL_KEY_MISSING')
        const fresh = randomBytes(KEY_BYTES)
        unlessThere(() => createFile(file, fresh))
        fresh.fill(0)
      }
      const key = readExactly(file, KEY_BYTES, 'CREDENTIAL_KEY_INVALID')
      try {
        assertUnchanged(folder, found)
        if (create && !initialized) {
          unlessThere(() => createFile(join(root, INITIALIZED_FILE), MARKER))
          marked(root)
        }
        return key
      } catch (error) {
        key.fill(0)
        throw error
      }
    } finally {
      closeSync(handle)
    }
  }
}

const status = (path: string) => lstatSync(path, { bigint: true, throwIfNoEntry: false })

/** False when another writer was first: what it made is then read like any other. */
function unlessThere(make: () => void): boolean {
  try {
    make()
    return true
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'EEXIST') return false
    throw error
  }
}

function assertSafe(found: BigIntStats | undefined, kind: Kind, mode?: number): asserts found {
  const right = kind === 'folder' ? found?.isDirectory() : found?.isFile() && found.nlink === 1n
  const owned = found && Number(found.uid) === process.getuid?.()
  if (!right || !owned || (mode !== undefined && (Number(found.mode) & 0o7777) !== mode))
    throw new CredentialError('CREDENTIAL_STORAGE_UNSAFE')
}

function assertSame(one: BigIntStats, other: BigIntStats | undefined): void {
  if (one.dev !== other?.dev || one.ino !== other.ino) throw new CredentialError('CREDENTIAL_STORAGE_UNSAFE')
}

const assertUnchanged = (path: string, earlier: BigIntStats) => assertSame(earlier, status(path))

function openChecked(path: string, kind: Kind, mode?: number): { handle: number; found: BigIntStats } {
  const expected = status(path) // a link is neither a folder nor a file here
  assertSafe(expected, kind, mode)
  const flags = constants.O_RDONLY | constants.O_NOFOLLOW | (kind === 'folder' ? constants.O_DIRECTORY : 0)
  const handle = openSync(path, flags)
  try {
    const found = fstatSync(handle, { bigint: true })
    assertSafe(found, kind, mode)
    assertSame(found, expected)
    return { handle, found }
  } catch (error) {
    closeSync(handle)
    throw error
  }
}

function readExactly(path: string, length: number, wrongSize: CredentialErrorCode): Buffer {
  const { handle, found } = openChecked(path, 'file', 0o600)
  const bytes = Buffer.alloc(length)
  try {
    let read = Number(found.size) === length ? 0 : length + 1
    while (read < length) read += readSync(handle, bytes, read, length - read, read) || length + 1
    const now = fstatSync(handle, { bigint: true })
    assertSafe(now, 'file', 0o600)
    if (read !== length || now.size !== found.size || now.mtimeNs !== found.mtimeNs)
      throw new CredentialError(wrongSize)
    assertUnchanged(path, found)
    return bytes
  } catch (error) {
    bytes.fill(0)
    throw error
  } finally {
    closeSync(handle)
  }
}

/** Was a key ever made here? */
function marked(root: string): boolean {
  const file = join(root, INITIALIZED_FILE)
  if (!status(file)) return false
  if (!readExactly(file, MARKER.length, 'CREDENTIAL_STORAGE_UNSAFE').equals(MARKER))
    throw new CredentialError('CREDENTIAL_STORAGE_UNSAFE')
  return true
}

function baseFolder(directory: string): string {
  const found = lstatSync(directory, { bigint: true })
  assertSafe(found, 'folder')
  if (Number(found.mode) & 0o022) throw new CredentialError('CREDENTIAL_STORAGE_UNSAFE')
  const root = realpathSync(directory)
  closeSync(openChecked(root, 'folder').handle)
  return root
}

function createFile(path: string, bytes: Buffer): void {
  const handle = openSync(path, constants.O_WRONLY | constants.O_CREAT | constants.O_EXCL | constants.O_NOFOLLOW, 0o600)
  try {
    fchmodSync(handle, 0o600) // whatever the process's mask took away
    assertSafe(fstatSync(handle, { bigint: true }), 'file', 0o600)
    writeSync(handle, bytes)
    fsyncSync(handle)
  } finally {
    closeSync(handle)
  }
}
