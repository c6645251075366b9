import { lstat, open, readFile, realpath } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { isIntact } from '../../../desktop/base/resources.ts'

// Recordings of voices are installed beside a manifest that names them. They are taken only as the very files that were
// installed: no links, nothing from outside the folder.

export interface ListedFile {
  file: string
  bytes: number
  sha256: string
}

export const isDigest = (value: unknown): value is string => typeof value === 'string' && /^[0-9a-f]{64}$/.test(value)

/** The path of a plain file that lies in the folder itself; nothing when it is anything else. */
export async function plainFile(folder: string, name: string): Promise<string | undefined> {
  const file = join(folder, name)
  const isFile = await lstat(file).then(
    found => found.isFile(),
    () => false,
  )
  return isFile && dirname(await realpath(file)) === (await realpath(folder)) ? file : undefined
}

export async function readManifest<T>(folder: string): Promise<T | undefined> {
  const file = await plainFile(folder, 'manifest.json')
  return file === undefined ? undefined : (JSON.parse(await readFile(file, 'utf8')) as T)
}

/** Does a file hold the listed WAVE recording? */
export async function isRecording(file: string, { bytes, sha256 }: ListedFile): Promise<boolean> {
  if (!(await isIntact(file, sha256, bytes))) return false
  const handle = await open(file)
  try {
    const { buffer } = await handle.read(Buffer.alloc(12), 0, 12, 0)
    return buffer.toString('latin1', 0, 4) === 'RIFF' && buffer.toString('latin1', 8, 12) === 'WAVE'
  } finally {
    await handle.close()
  }
}
