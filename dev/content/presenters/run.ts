import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process'

/** Starts a program; `done` gives the bytes that it wrote, or fails with its own words. */
export function start(
  program: string,
  args: string[],
): { child: ChildProcessWithoutNullStreams; done: Promise<Buffer> } {
  const child = spawn(program, args)
  const out: Buffer[] = []
  const errors: Buffer[] = []
  child.stdout.on('data', (data: Buffer) => out.push(data))
  child.stderr.on('data', (data: Buffer) => errors.push(data))
  child.stdin.on('error', () => {}) // a program that stops reading says why itself
  const done = new Promise<Buffer>((resolve, reject) => {
    child.on('error', reject)
    child.on('close', code => {
      if (code === 0) resolve(Buffer.concat(out))
      else reject(new Error(Buffer.concat(errors).toString().trim() || `${program}: ${code}`))
    })
  })
  return { child, done }
}

/** Runs a program to its end. */
export function run(program: string, args: string[], input: Uint8Array = new Uint8Array()): Promise<Buffer> {
  const { child, done } = start(program, args)
  child.stdin.end(input)
  return done
}
