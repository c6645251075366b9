// What Node runs first in the packed application: the application itself, or a program that it starts, as the renderer
// is. Bundled in the older form, which a single executable can load.
import { readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { endIncomplete } from './incomplete.ts'

for (const name of ['ffmpeg', 'ffprobe'])
  process.env[`LANYIN_${name.toUpperCase()}`] ??= join(__dirname, process.platform === 'win32' ? `${name}.exe` : name)
// A user's start can name a file, too: Explorer tells what was dropped on the application, a video or a foreign script.
const isStartedByItself = process.env.LANYIN_APPLICATION === __dirname
process.env.LANYIN_APPLICATION = __dirname

/** Is every file there as it was packed? */
function isWhole(): boolean {
  try {
    const files: Record<string, number> = JSON.parse(readFileSync(join(__dirname, 'files.json'), 'utf8'))
    return Object.entries(files).every(([name, bytes]) => statSync(join(__dirname, name)).size === bytes)
  } catch {
    return false
  }
}
if (!isStartedByItself && !isWhole()) endIncomplete()

const program = isStartedByItself && process.argv[1] !== __filename && process.argv[1]
import(pathToFileURL(program || join(__dirname, 'build/desktop/launch.js')).href)
