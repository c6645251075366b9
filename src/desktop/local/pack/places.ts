import { lstatSync } from 'node:fs'
import { dirname, join } from 'node:path'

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
