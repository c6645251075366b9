import { startThread } from './program-thread.ts'

/**
 * Reads the frames that a program writes into the given places, ahead of who needs them. Tells the place of each, which
 * lasts until the next one is asked for.
 */
export function readFrames(
  program: string,
  args: string[],
  places: Uint8Array[],
  signal: AbortSignal,
): AsyncGenerator<number> {
  const { thread, ended } = startThread(read, { program, args, places }, signal)
  let frames = 0
  let tell = () => {}
  thread.on('message', () => {
    frames++
    tell()
  })
  return (async function* () {
    for (let frame = 0; ; frame++) {
      while (frame >= frames) {
        const isOver = await Promise.race([ended.then(() => true), new Promise<void>(resolve => (tell = resolve))])
        if (isOver && frame >= frames) return
      }
      yield frame % places.length
      thread.postMessage('free')
    }
  })()
}

function read(
  { parentPort, workerData }: typeof import('node:worker_threads'),
  { spawn }: typeof import('node:child_process'),
): void {
  const { program, args, places } = workerData as { program: string; args: string[]; places: Uint8Array[] }
  const size = places[0]!.length
  const decoder = spawn(program, args, { stdio: ['ignore', 'pipe', 'inherit'], windowsHide: true })
  let [free, frame, filled] = [places.length, 0, 0]
  let rest: Buffer | null = null
  let code: number | undefined
  function take(): void {
    while (free && (rest ??= decoder.stdout.read() as Buffer | null)) {
      const piece = rest.subarray(0, size - filled)
      places[frame % places.length]!.set(piece, filled)
      rest = piece.length < rest.length ? rest.subarray(piece.length) : null
      filled += piece.length
      if (filled < size) continue
      filled = 0
      frame++
      free--
      parentPort!.postMessage('read')
    }
    if (code !== undefined && !rest) process.exit(code)
  }
  decoder.stdout.on('readable', take)
  decoder.once('close', ended => {
    code = ended ?? 1
    take()
  })
  parentPort!.on('message', (message: 'free' | 'stop') => {
    if (message === 'stop') {
      decoder.kill('SIGKILL')
      process.exit(1) // it doesn't close while nobody reads what it has written
    }
    free++
    take()
  })
}
