import { type ChildProcess, spawn } from 'node:child_process'

export interface ProgramOptions {
  timeout?: number
  signal?: AbortSignal
  /** Most bytes kept of each output; a program that writes more is killed. */
  limit?: number
}

/** How a program ended that did not end well. */
export class ProgramError extends Error {
  /** It ran to its own end or could not be started; false when it was killed. */
  readonly definitive: boolean
  readonly output: string

  constructor(program: string, definitive: boolean, output: string) {
    super(`${program}: ${output.trim().slice(-1000) || 'no output'}`)
    this.definitive = definitive
    this.output = output
  }
}

// A program that outlived the application would write into files that the next start makes anew.
const running = new Set<ChildProcess>()
process.on('exit', () => {
  for (const child of running) child.kill()
})

/** Runs a program with an argument list, never through a shell, and answers what it printed. */
export function runProgram(
  program: string,
  args: string[],
  { timeout, signal, limit = 10 << 20 }: ProgramOptions = {},
): Promise<{ stdout: string; stderr: string }> {
  return new Promise((resolve, reject) => {
    const child = spawn(program, args, { stdio: ['ignore', 'pipe', 'pipe'], timeout, signal, windowsHide: true })
    running.add(child)
    const outputs = { stdout: [] as Buffer[], stderr: [] as Buffer[] }
    for (const name of ['stdout', 'stderr'] as const) {
      let bytes = 0
      child[name].on('data', (chunk: Buffer) => {
        bytes += chunk.length
        if (bytes > limit) child.kill('SIGKILL')
        else outputs[name].push(chunk)
      })
    }
    const text = (name: 'stdout' | 'stderr') => Buffer.concat(outputs[name]).toString()
    child.on('error', error => reject(new ProgramError(program, !child.killed, error.message)))
    child.on('close', code => {
      running.delete(child)
      if (code === 0) resolve({ stdout: text('stdout'), stderr: text('stderr') })
      else reject(new ProgramError(program, code !== null && !child.killed, text('stderr')))
    })
  })
}
