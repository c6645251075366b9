import { existsSync, lstatSync, readdirSync, realpathSync } from 'node:fs'
import { dirname, isAbsolute, join, relative, resolve, sep } from 'node:path'

/** The only folders of the library in which a deletion may remove anything. */
const MEDIA_FOLDERS = new Set([
  'local-references',
  'local-jobs',
  'character-analysis',
  'outputs',
  'renders',
  'artwork',
  'talk-inputs',
  'talk-segments',
  'align-segments',
  'materials',
  'characters',
  'previews',
  'avatar-inputs',
  'voices',
])

/** May this path be removed? Fails when a folder on the way to it leads out of the library. */
export function isRemovable(library: string, path: string): boolean {
  const inside = within(library, resolve(path))
  if (!inside || !MEDIA_FOLDERS.has(inside.split(sep)[0]!)) return false
  const parent = dirname(resolve(path))
  if (existsSync(parent) && within(realpathSync(library), realpathSync(parent)) === undefined)
    throw new Error('清理路径发生变化，请检查本机素材目录')
  return true
}

/** The way from a folder to a path in it; empty for the folder itself, nothing for a path outside. */
function within(folder: string, path: string): string | undefined {
  const way = relative(folder, path)
  return way.startsWith('..') || isAbsolute(way) ? undefined : way
}

/** What the media folders hold for tasks: all that is named by the id of one, as `<id>` or `<id>-upload.mp4`. */
export const pathsOf = (library: string, tasks: Set<string>, folders: Iterable<string> = MEDIA_FOLDERS): string[] =>
  [...folders].flatMap(name => {
    const folder = join(library, name)
    if (!existsSync(folder)) return []
    return readdirSync(folder)
      .filter(entry => [...entry.matchAll(/[.-]|$/g)].some(({ index }) => tasks.has(entry.slice(0, index))))
      .map(entry => join(folder, entry))
  })

/** Every file at or under a path. A link counts as a file itself and is never followed. */
export function filesUnder(library: string, path: string): string[] {
  const stats = lstatSync(path, { throwIfNoEntry: false })
  if (!stats || !isRemovable(library, path)) return []
  if (!stats.isDirectory()) return [resolve(path)]
  return readdirSync(path).flatMap(name => filesUnder(library, join(path, name)))
}
