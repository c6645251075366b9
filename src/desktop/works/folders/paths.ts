import { randomUUID } from 'node:crypto'
import { existsSync, mkdirSync, realpathSync, statSync, writeFileSync } from 'node:fs'
import { isAbsolute, join, relative, sep } from 'node:path'
import { isDiskFull } from '../../../shared/errors/disk-full.ts'
import { hash } from '../../base/digest.ts'
import { rmSync } from '../../base/files.ts'

/** Strictly below the folder. */
export function isInside(folder: string, path: string): boolean {
  const way = relative(folder, path)
  return !!way && way !== '..' && !way.startsWith(`..${sep}`) && !isAbsolute(way)
}

/** Makes a folder below another one; a link in its place that leads elsewhere is refused. */
export function ownFolder(parent: string, path: string, moved: string): string {
  mkdirSync(path, { recursive: true, mode: 0o700 })
  const folder = realpathSync(path)
  if (!isInside(parent, folder)) throw new Error(moved)
  return folder
}

/** A name that every file system takes, and a reader recognises. */
export function folderLabel(name: string): string {
  const plain = [...name].filter(char => char >= ' ' && !'<>:"/\\|?*'.includes(char)).join('')
  const label = plain.replace(/\.+$/, '').trim().slice(0, 42)
  return label.replace(/[\ud800-\udbff]$/, '') || '工程'
}

/** The folder of one account, named without naming it. */
export const accountSegment = (owner: string): string => `账号-${hash(owner).slice(0, 16)}`

/** The real path of a folder that can be written to; it is made when it is missing. */
export function writableFolder(folder: unknown): string {
  if (typeof folder !== 'string' || !isAbsolute(folder)) throw new Error('请选择本地存储文件夹')
  try {
    return written(folder)
  } catch (error) {
    const { code, message } = error as NodeJS.ErrnoException
    if (!code || isDiskFull(message)) throw error
    throw new Error('作品的存储目录无法写入，请连接它所在的磁盘，或检查权限后重试', { cause: error })
  }
}

function written(folder: string): string {
  if (!existsSync(folder)) mkdirSync(folder, { recursive: true, mode: 0o700 }) // Windows refuses to make a drive's own
  const path = realpathSync(folder)
  if (!statSync(path).isDirectory()) throw new Error('存储位置不是文件夹')
  const trial = join(path, `.kesto-write-${randomUUID()}`)
  try {
    writeFileSync(trial, '', { flag: 'wx', mode: 0o600 })
  } finally {
    rmSync(trial, { force: true })
  }
  return path
}
