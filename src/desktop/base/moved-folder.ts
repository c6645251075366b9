import { existsSync } from 'node:fs'
import { basename, join, sep } from 'node:path'

/**
 * Where a stored path leads once its folder came here from elsewhere, such as another computer or another user's home:
 * the folder's own name and all below it are the same there.
 */
export function followed(folder: string, path: string): string {
  if (path.startsWith(folder + sep) || existsSync(path)) return path
  const parts = path.split(/[\\/]/)
  const at = parts.lastIndexOf(basename(folder))
  const here = join(folder, ...parts.slice(at + 1))
  return at >= 0 && existsSync(here) ? here : path
}
