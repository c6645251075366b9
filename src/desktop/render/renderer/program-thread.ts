import { once } from 'node:events'
import { Worker } from 'node:worker_threads'

// Frames go to a program, or come from one, in many small bites. Other threads handle them, while ours puts frames
// together. Memory is shared, so that frames aren't copied between the threads.

type Script = (
  threads: typeof import('node:worker_threads'),
  processes: typeof import('node:child_process'),
  sockets: typeof import('node:net'),
) => void

/** Such a script uses nothing from outside. */
export const sourceOf = (script: Script): string =>
  `const __name = named => named; (${script})(require('worker_threads'), require('child_process'), require('net'))`

export interface ProgramThread {
  thread: Worker
  /** Rejects when the program fails or is ended. */
  ended: Promise<void>
}

/**
 * `script` runs in the thread, so it uses nothing from outside: it starts the program of its `workerData`, exits with the
 * program's code, and kills it at the message "stop".
 */
export function startThread<D extends { program: string }>(
  script: Script,
  data: D,
  signal: AbortSignal,
): ProgramThread {
  const thread = new Worker(sourceOf(script), { eval: true, workerData: data, execArgv: [] }) // it needs none of our loaders
  const stop = () => thread.postMessage('stop')
  const ended = once(thread, 'exit').then(([code]) => {
    signal.removeEventListener('abort', stop)
    if (code !== 0) throw new Error(`${data.program} ended early (${code})`)
  })
  ended.catch(() => {})
  signal.addEventListener('abort', stop)
  if (signal.aborted) stop()
  return { thread, ended }
}
