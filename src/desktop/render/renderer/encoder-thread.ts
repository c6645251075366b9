import { startThread } from './program-thread.ts'

export interface Encoder {
  /** Answers when the frame may be written over. */
  write(frame: Uint8Array): Promise<unknown>
  /** Answers when the file is finished. */
  end(): Promise<unknown>
}

export function startEncoder(program: string, args: string[], signal: AbortSignal): Encoder {
  const { thread, ended } = startThread(feed, { program, args }, signal)
  const waiting: (() => void)[] = []
  thread.on('message', () => waiting.shift()!())
  return {
    write(frame) {
      thread.postMessage(frame)
      const written = Promise.race([ended, new Promise<void>(resolve => waiting.push(resolve))])
      written.catch(() => {}) // awaited in its turn
      return written
    },
    end() {
      thread.postMessage('end')
      return ended
    },
  }
}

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
