import { type ChildProcess, fork } from 'node:child_process'
import { existsSync } from 'node:fs'
import { join } from 'node:path'

// Engines run in programs of their own: they hold memory until they end, and a model of the wrong kind ends them at once.

const programs = {
  server: 'server/server.ts',
  tts: 'workers/speech.ts',
  asr: 'workers/recognition.ts',
  talk: 'workers/lip-sync.ts',
}

/** Starts one of our programs. It ends with us, because the channel between us closes. */
export function start(name: keyof typeof programs, args: string[] = []): ChildProcess {
  const bundled = join(import.meta.dirname, `local-${name}.js`) // beside the application, or as it is written here
  const isBundled = existsSync(bundled)
  const options = {
    execArgv: isBundled ? [] : ['--import', import.meta.resolve('tsx')],
    // The engine prints every prompt to the first of these.
    stdio: ['ignore', 'ignore', 'pipe', 'ipc'] as ('ignore' | 'pipe' | 'ipc')[],
    detached: process.platform !== 'win32', // leads a group, so that its own programs can be ended with it
    windowsHide: true,
  }
  return fork(isBundled ? bundled : join(import.meta.dirname, programs[name]), args, options).on('error', () => {})
}

/** The code that a program ended with: none if it was killed or never began. */
export const endOf = (child: ChildProcess): Promise<number | null> =>
  new Promise(resolve => child.once('close', resolve).once('error', () => resolve(null)))

/** What a program complained about last. */
export function complaintsOf({ stderr }: ChildProcess): () => string {
  let text = ''
  stderr!.on('data', piece => {
    text = (text + piece).slice(-10_000)
  })
  return () => text.trim()
}

/** In a program of ours: nothing it does is of use without the application, and would be in the way of the next. */
export const endWithParent = (): unknown => process.on('disconnect', () => process.kill(process.pid, 'SIGKILL'))
