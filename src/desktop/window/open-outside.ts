import { type SpawnOptions, spawn } from 'node:child_process'
import { dirname } from 'node:path'
import { pathToFileURL } from 'node:url'

const openers: { [platform in NodeJS.Platform]?: string } = { darwin: 'open' }

/** Shows a folder in the system's file manager or a web address in its browser; answers why not, else nothing. */
export const openOutside = (target: string): Promise<string> =>
  process.platform === 'win32' ? explore(`"${target}"`) : start(openers[process.platform] ?? 'xdg-open', [target])

/** Explorer cuts an argument at commas and equals signs unless quotes stand just where it wants them. */
const explore = (argument: string) => start('explorer.exe', [argument], { windowsVerbatimArguments: true })

/** Shows a file in its folder, selected where the file manager can do that; answers why not, else nothing. */
export async function showInFolder(file: string): Promise<string> {
  if (process.platform === 'win32') return explore(`/select,"${file}"`)
  if (process.platform === 'darwin') return start('open', ['-R', file])
  const manager = ['--session', '--print-reply', '--dest=org.freedesktop.FileManager1', '/org/freedesktop/FileManager1']
  const items = ['org.freedesktop.FileManager1.ShowItems', `array:string:${pathToFileURL(file)}`, 'string:']
  const selected = await new Promise(resolve => {
    const child = spawn('dbus-send', [...manager, ...items], { stdio: 'ignore' })
    child.once('exit', resolve).once('error', resolve)
  })
  return selected === 0 ? '' : openOutside(dirname(file))
}

const PATIENCE = 3000 // ms

/**
 * A program that finds nothing to open its argument with ends soon and says so. One that is still there shows it itself.
 * Explorer's end says nothing.
 */
function start(program: string, args: string[], options: SpawnOptions = {}): Promise<string> {
  return new Promise(resolve => {
    const child = spawn(program, args, { ...options, stdio: 'ignore', detached: true })
    child.once('error', error => resolve(error.message))
    if (process.platform === 'win32') child.once('spawn', () => resolve(''))
    else {
      const timer = setTimeout(resolve, PATIENCE, '')
      child.once('exit', code => {
        clearTimeout(timer)
        resolve(code ? `${program} ended with ${code}` : '')
      })
    }
    child.unref()
  })
}
