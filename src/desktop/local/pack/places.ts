import { lstatSync } from 'node:fs'
import { mkdtemp, rmdir } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { isDiskFull } from '../../../shared/errors/disk-full.ts'
import { makeFolder } from '../../base/files.ts'

/** A path below a folder, as a catalogue or an archive names it. It can't lead anywhere else, not even by a link. */
export function placeBelow(root: string, relative: string): string {
  const names = relative.split('/')
  if (/[\\:]/.test(relative) || names.some(name => !name || name === '.' || name === '..'))
    throw new Error('资源路径无效')
  const place = join(root, ...names)
  for (let path = place; ; path = dirname(path)) {
    if (lstatSync(path, { throwIfNoEntry: false })?.isSymbolicLink()) throw new Error('资源目录不能包含符号链接')
    if (path === dirname(path)) return place
  }
}

/** Makes the pack's folder where there is none. Its user chose it, maybe on another machine or a disk that is away. */
export async function assertWritable(root: string): Promise<void> {
  try {
    await makeFolder(root)
    await rmdir(await mkdtemp(join(root, 'probe-')))
  } catch (cause) {
    if (isDiskFull(String(cause))) throw cause
    throw new Error('无法写入该目录，请选择其它目录', { cause })
  }
}
