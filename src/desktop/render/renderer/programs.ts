import { type ChildProcessByStdio, spawn } from 'node:child_process'
import type { Readable, Writable } from 'node:stream'

// FFmpeg processes that pictures flow through. Its complaints go to our own log.

export interface Program {
  input: Writable
  output: Readable
  /** Rejects when the program fails or is ended. */
  ended: Promise<void>
}

export function start(program: string, args: string[], signal: AbortSignal): Program {
  // It doesn't answer a polite signal while one of its pipes is full.
  const child: ChildProcessByStdio<Writable, Readable, null> = spawn(program, args, {
    stdio: ['pipe', 'pipe', 'inherit'],
    signal,
    killSignal: 'SIGKILL',
    windowsHide: true,
  })
  child.stdin.on('error', () => {}) // its end says more
  const ended = new Promise<void>((resolve, reject) => {
    child.once('error', reject)
    child.once('close', code => (code === 0 ? resolve() : reject(new Error(`${program} ended early (${code})`))))
  })
  ended.catch(() => {})
  return { input: child.stdin, output: child.stdout, ended }
}
