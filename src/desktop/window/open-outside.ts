import { spawn } from 'node:child_process'

const openers: { [platform in NodeJS.Platform]?: string } = { win32: 'explorer.exe', darwin: 'open' }

/** Shows a folder in the system's file manager or a web address in its browser; answers why not, else nothing. */
export function openOutside(target: string): Promise<string> {
  return new Promise(resolve => {
    const child = spawn(openers[process.platform] ?? 'xdg-open', [target], { stdio: 'ignore', detached: true })
    child.once('spawn', () => resolve('')).once('error', error => resolve(error.message))
    child.unref()
  })
}
