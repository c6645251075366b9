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

/** A link may lead to the folder. */
const isSame = (path: string, here: string): boolean =>
  existsSync(path) && realpathSync.native(path) === realpathSync.native(here)
