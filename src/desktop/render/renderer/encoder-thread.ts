import { once } from 'node:events'
import { Worker } from 'node:worker_threads'

// An encoder takes a frame in many small bites. A thread of its own hands them over, while ours makes the next frames.

export interface Encoder {
  /** Answers when the frame may be written over. Frames in shared memory aren't copied on the way. */
  write(frame: Uint8Array): Promise<unknown>
  /** Answers when the file is finished. */
  end(): Promise<unknown>
}

export function startEncoder(program: string, args: string[], signal: AbortSignal): Encoder {
  const script = `const __name = named => named; (${feed})(require('worker_threads'), require('child_process'))`
  const thread = new Worker(script, { eval: true, workerData: { program, args } })
  const ended = once(thread, 'exit').then(([code]) => {
    signal.removeEventListener('abort', stop)
    if (code !== 0) throw new Error(`${program} ended early (${code})`)
  })
  ended.catch(() => {})
  const stop = () => thread.postMessage('stop')
  signal.addEventListener('abort', stop)
  if (signal.aborted) stop()
  return {
    write(frame) {
      thread.postMessage(frame)
      return Promise.race([ended, once(thread, 'message')])
    },
    end() {
      thread.postMessage('end')
      return ended
    },
  }
}

/** Runs in the thread, so it uses nothing from outside. */
function feed(
  { parentPort, workerData }: typeof import('node:worker_threads'),
  { spawn }: typeof import('node:child_process'),
): void {
  const { program, args } = workerData
  const encoder = spawn(program, args, { stdio: ['pipe', 'ignore', 'inherit'], windowsHide: true })
  encoder.stdin.on('error', () => {}) // its end says more
  encoder.once('close', code => process.exit(code ?? 1))
  parentPort!.on('message', (message: Uint8Array | 'end' | 'stop') => {
    if (message === 'stop') encoder.kill('SIGKILL')
    else if (message === 'end') encoder.stdin.end()
    else encoder.stdin.write(message, () => parentPort!.postMessage('written'))
  })
}
