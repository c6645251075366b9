import { Worker } from 'node:worker_threads'
import { sourceOf } from './program-thread.ts'

// Videos are read in many small bites, by one thread for all of them: a thread takes as long to start as fifty frames to
// read, and the memory of those that have ended stays with the process.

type Told = { id: number } & ({ read: true } | { code: number })
type Asked = { id: number; start?: { program: string; args: string[]; places: Uint8Array[] }; stop?: true }

let thread: Worker | undefined
let last = 0
const readings = new Map<number, (told: Told) => void>()

function ask(asked: Asked): void {
  if (!thread) {
    thread = new Worker(sourceOf(read), { eval: true, execArgv: [] })
    thread.on('message', (told: Told) => readings.get(told.id)!(told))
  }
  thread.postMessage(asked)
}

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
  const id = ++last
  const stop = () => ask({ id, stop: true })
  let frames = 0
  let code: number | undefined
  let tell = () => {}
  readings.set(id, told => {
    if ('read' in told) frames++
    else {
      code = told.code
      signal.removeEventListener('abort', stop)
      readings.delete(id)
      if (!readings.size) thread!.unref()
    }
    tell()
  })
  ask({ id, start: { program, args, places } })
  thread!.ref()
  signal.addEventListener('abort', stop)
  if (signal.aborted) stop()
  return (async function* () {
    for (let frame = 0; ; frame++) {
      while (frame >= frames) {
        if (code) throw new Error(`${program} ended early (${code})`)
        if (code === 0) return
        await new Promise<void>(resolve => (tell = resolve))
      }
      yield frame % places.length
      if (code === undefined) ask({ id })
    }
  })()
}

function read(
  { parentPort }: typeof import('node:worker_threads'),
  { spawn }: typeof import('node:child_process'),
  { Socket }: typeof import('node:net'),
): void {
  const running = new Map<number, { free(): void; stop(): void }>()
  parentPort!.on('message', ({ id, start, stop }: Asked) => {
    if (start) running.set(id, begin(id, start))
    else if (stop) running.get(id)?.stop()
    else running.get(id)?.free()
  })

  function begin(id: number, { program, args, places }: NonNullable<Asked['start']>) {
    const size = places[0]!.length
    const decoder = spawn(program, args, { stdio: ['ignore', 'pipe', 'inherit'], windowsHide: true })
    const buffer = Buffer.allocUnsafeSlow(1 << 18)
    let [at, until] = [0, 0] // what of it has still to be put into its place
    let [free, frame, filled] = [places.length, 0, 0]
    /** Answers whether the buffer may be written over. */
    function take(): boolean {
      while (free && at < until) {
        const end = Math.min(until, at + size - filled)
        places[frame % places.length]!.set(buffer.subarray(at, end), filled)
        filled += end - at
        at = end
        if (filled < size) continue
        filled = 0
        frame++
        free--
        parentPort!.postMessage({ id, read: true })
      }
      return at === until
    }
    // A stream of its own would take new memory for every bite. Only a socket can be given a buffer.
    const { _handle: handle } = decoder.stdout as unknown as { _handle: object }
    const callback = (length: number) => {
      ;[at, until] = [0, length]
      return take()
    }
    const output = new Socket({ handle, onread: { buffer, callback } } as object)
    let code: number | undefined
    const end = (code: number) => {
      if (running.delete(id)) parentPort!.postMessage({ id, code })
    }
    decoder.once('error', () => end(1))
    decoder.once('exit', ended => {
      code = ended ?? 1
      if (output.destroyed) end(code)
    })
    output.on('error', () => {}) // the program's end says more
    output.once('close', () => code !== undefined && end(code))
    output.resume()
    return {
      free() {
        free++
        if (at < until && take()) output.resume()
      },
      stop() {
        decoder.kill('SIGKILL')
        output.destroy()
        end(1)
      },
    }
  }
}
