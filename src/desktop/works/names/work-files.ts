import { existsSync, readdirSync, utimesSync } from 'node:fs'
import { basename, dirname, extname, join, resolve } from 'node:path'
import { hashFile } from '../../base/digest.ts'
import { fileStamp, sameFile } from '../../base/file-stamp.ts'
import { placeFile, rmSync } from '../../base/files.ts'
import { safeName } from '../../base/safe-name.ts'
import type { WorkFile } from './name-journal.ts'

export function workFile(path: string): WorkFile {
  const stamp = fileStamp(path)
  if (!stamp) throw new Error('作品文件不可用')
  const { size, mtime, device, inode } = stamp
  return { path, size, mtime, device, inode }
}

const digests = new Map<string, string>()

/** A file's digest. The same file under another name isn't read again. */
export async function digest(path: string): Promise<string | undefined> {
  const stamp = fileStamp(path)
  if (!stamp?.size) return undefined
  const key = [stamp.device, stamp.inode, stamp.size, stamp.mtime].join(':')
  const known = digests.get(key) ?? (await hashFile(path))
  digests.clear()
  digests.set(key, known)
  return known
}

export const isFile = async (expected: WorkFile, sha256: string): Promise<boolean> =>
  sameFile(expected, fileStamp(expected.path)) && (await digest(expected.path)) === sha256

/** Removes exactly this file, or fails and leaves whatever has its name. */
export async function removeFile(expected: WorkFile, sha256: string): Promise<void> {
  if (!existsSync(expected.path)) return
  if (!(await isFile(expected, sha256))) throw new Error('文件已变化，未删除')
  rmSync(expected.path)
}

/** Gives a file a second name. `note` is told which file it will be before it is there. */
export function addName(file: string, target: string, note: (made: WorkFile) => void): void {
  const source = workFile(file)
  note({ ...source, path: target })
  if (placeFile(file, target) === 'link') return
  utimesSync(target, source.mtime / 1000, source.mtime / 1000)
  note(workFile(target))
}

const plain = (name: string) => name.normalize('NFC').toLowerCase()

/** Two spellings of one name, where the file system makes no difference between them. */
export function isSameEntry(one: string, other: string): boolean {
  if (one === other) return true
  if (plain(resolve(one)) !== plain(resolve(other))) return false
  const [a, b] = [fileStamp(one), fileStamp(other)]
  const entries = readdirSync(dirname(one)).filter(name => plain(name) === plain(basename(one)))
  return !!a && sameFile(a, b) && entries.length === 1
}

/** A free name in the folder of the file, made of the title. */
export function freeName(source: string, title: string): string {
  const folder = dirname(source)
  const used = new Set(
    readdirSync(folder)
      .filter(name => name !== basename(source))
      .map(plain),
  )
  const budget = Math.min(250, Math.max(1, 240 - folder.length - 1))
  for (let number = 0; number < 10_000; number++) {
    const name = safeName(title, extname(source), { suffix: number ? `(${number})` : '', budget })
    if (!used.has(plain(name))) return join(folder, name)
  }
  throw new Error('同名作品过多')
}
