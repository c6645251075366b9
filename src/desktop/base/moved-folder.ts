import { existsSync, realpathSync } from 'node:fs'
import { basename, join, sep } from 'node:path'

/**
 * Where a stored path leads once its folder came here from elsewhere, such as another disk, computer or user's home: the
 * folder's own name and all below it are the same there. It may have been copied, and its original is deleted later.
 */
export function followed(folder: string, path: string): string {
  if (path.startsWith(folder + sep)) return path
  const parts = path.split(/[\\/]/)
  const at = parts.lastIndexOf(basename(folder))
  const here = join(folder, ...parts.slice(at + 1))
  const isHere = at >= 0 && at < parts.length - 1 && existsSync(here)
  return isHere && !isSame(path, here) ? here : path
}

/** Where a path in one folder leads in another. */
export function rebased(path: string, from: string, to: string): string {
  const rest = path.slice(from.length)
  return path.startsWith(from) && /^[\\/]/.test(rest) ? join(to, ...rest.split(/[\\/]/)) : path
}

/**
 * The files of a folder, by any key, once it has come here. They follow together: what a copy lacks is missing there, and
 * nothing leads to its original.
 */
export function followedFiles(folder: string, files: Record<string, string>): Record<string, string> {
  for (const path of Object.values(files)) {
    const here = followed(folder, path)
    if (here === path) continue
    const before = path.slice(0, folder.length - here.length)
    return Object.fromEntries(Object.entries(files).map(([key, file]) => [key, rebased(file, before, folder)]))
  }
  return files
}

/** A link may lead to the folder. */
const isSame = (path: string, here: string): boolean =>
  existsSync(path) && realpathSync.native(path) === realpathSync.native(here)
