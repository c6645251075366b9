import { type ChildProcess, spawn } from 'node:child_process'
import { whenAwakeFor } from './awake.ts'

export interface ProgramOptions {
  timeout?: number
  signal?: AbortSignal
  /** Most bytes kept of each output. A program that prints more is killed; of its complaints the last ones are kept. */
  limit?: number
  cwd?: string
  /** Is told what the program prints while it runs; then none of it is kept. */
  onOutput?(text: string): void
}

/** How a program ended that did not end well. */
export class ProgramError extends Error {
  /** It ran to its own end or could not be started; false when it was killed. */
  readonly definitive: boolean
  readonly output: string
  readonly started: boolean

  constructor(program: string, definitive: boolean, output: string, started = true) {
    super(`${program}: ${output.trim().slice(-1000) || 'no output'}`)
    this.definitive = definitive
    this.output = output
    this.started = started
  }
}

// A program that outlived the application would write into files that the next start makes anew.
const running = new Set<ChildProcess>()
process.on('exit', () => {
  for (const child of running) signalTree(child, 'SIGTERM')
})

// Away from Windows a program leads a group of its own, which gets its signals together.
const grouped = process.platform !== 'win32'

function signalTree(child: ChildProcess, signal: NodeJS.Signals): void {
  try {
    if (grouped) process.kill(-child.pid!, signal)
    else child.kill(signal)
  } catch {
    child.kill(signal)
  }
}

/** Ends a program with everything that it started itself; away from Windows it has to lead its group. */
export function terminate(child: ChildProcess): void {
  if (!child.pid || child.exitCode !== null || child.signalCode !== null) return
  if (grouped) signalTree(child, 'SIGKILL')
  else {
    const options = { stdio: 'ignore', windowsHide: true } as const
    const last = () => child.kill('SIGKILL') // it may start and still fail
    spawn('taskkill.exe', ['/PID', String(child.pid), '/T', '/F'], options)
      .on('error', last)
      .on('exit', last)
  }
}

/** Runs a program with an argument list, never through a shell, and answers what it printed. */
export function runProgram(
  program: string,
  args: string[],
  { timeout, signal, limit = 10 << 20, cwd, onOutput }: ProgramOptions = {},
): Promise<{ stdout: string; stderr: string }> {
  return new Promise((resolve, reject) => {
    if (signal?.aborted) return reject(new ProgramError(program, false, 'canceled', false))
    const child = spawn(program, args, { cwd, stdio: ['ignore', 'pipe', 'pipe'], windowsHide: true, detached: grouped })
    running.add(child)
    let killed = false
    const kill = () => {
      killed = true
      terminate(child)
      // What it started may live on and hold these open.
      child.stdout.destroy()
      child.stderr.destroy()
    }
    const stopClock = timeout ? whenAwakeFor(timeout, kill) : () => {}
    signal?.addEventListener('abort', kill)
    const over = () => {
      running.delete(child)
      stopClock()
      signal?.removeEventListener('abort', kill)
    }

    const outputs = { stdout: [] as Buffer[], stderr: [] as Buffer[] }
    for (const name of ['stdout', 'stderr'] as const) {
      let bytes = 0
      child[name].on('data', (chunk: Buffer) => {
        if (name === 'stdout' && onOutput) return onOutput(chunk.toString())
        bytes += chunk.length
        if (name === 'stdout' && bytes > limit) return kill()
        outputs[name].push(chunk)
        while (bytes > limit) bytes -= outputs[name].shift()!.length
      })
    }
    const text = (name: 'stdout' | 'stderr') => Buffer.concat(outputs[name]).toString()
    child.on('error', error => {
      over()
      reject(new ProgramError(program, !killed, error.message, false))
    })
    child.on('close', code => {
      over()
      if (code === 0) resolve({ stdout: text('stdout'), stderr: text('stderr') })
      else reject(new ProgramError(program, code !== null && !killed, text('stderr') || text('stdout')))
    })
  })
}
