import { mkdirSync, rmSync, statSync } from 'node:fs'
import { connect, createServer, type Server } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { hash } from '../base/digest.ts'
import { Waiting } from '../base/waiting.ts'

// One running application for each data folder: the first start owns a local socket, later ones knock and end.

const PATIENCE = 60_000 // milliseconds for the last one to end

type Answer = 'shown' | 'ending' | 'nobody' | 'refused'

/**
 * Claims a data folder for this process; undefined when another one has it and has shown itself. One that fails to,
 * because its window has closed, still writes there: its successor waits.
 */
export async function claim(folder: string, show: () => Promise<unknown>): Promise<Server | undefined> {
  const address = addressOf(folder)
  const waiting = new Waiting({ limit: PATIENCE, late: '岚音已在运行但没有响应，请结束它后重试' })
  for (;;) {
    waiting.check()
    const server = await listen(address, show)
    if (server) return server
    const answer = await knock(address)
    if (answer === 'shown') return undefined
    if (answer === 'refused') throw new Error('岚音已以管理员身份运行，请使用已打开的窗口，或关闭后重试')
    // Pipes end with their process.
    if (answer === 'ending' || process.platform === 'win32') {
      await pause(20)
      continue
    }

    // Nobody answers: the socket of a killed process. Two starts at once must not remove each other's new one.
    const lock = `${address}.lock`
    try {
      mkdirSync(lock)
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error // nothing can be written here
      const since = statSync(lock, { throwIfNoEntry: false })?.mtimeMs
      if (since && Math.abs(Date.now() - since) > 5000) rmSync(lock, { recursive: true, force: true })
      await pause(20)
      continue
    }
    try {
      await pause(50) // it may only just have been born
      if ((await knock(address)) === 'nobody') rmSync(address, { force: true })
    } finally {
      rmSync(lock, { recursive: true })
    }
  }
}

function addressOf(folder: string): string {
  const name = `lanyin-${hash(folder).slice(0, 16)}`
  if (process.platform === 'win32') return `\\\\.\\pipe\\${name}`
  const socket = join(folder, 'instance')
  return Buffer.byteLength(socket) < 100 ? socket : join(tmpdir(), name) // the system takes no longer path
}

function listen(address: string, show: () => Promise<unknown>): Promise<Server | undefined> {
  return new Promise((resolve, reject) => {
    const server = createServer(client => {
      client.on('error', () => {})
      show().then(
        () => client.end('shown'),
        () => client.end(),
      )
    })
    server.once('error', (error: NodeJS.ErrnoException) =>
      error.code === 'EADDRINUSE' ? resolve(undefined) : reject(error),
    )
    server.listen(address, () => resolve(server))
  })
}

function knock(address: string): Promise<Answer> {
  return new Promise(resolve => {
    let answer: Answer = 'ending'
    const client = connect(address)
    client.on('data', () => {
      answer = 'shown'
    })
    client.setTimeout(PATIENCE, () => client.destroy())
    client.on('error', ({ code = '' }: NodeJS.ErrnoException) => {
      answer = code === 'EPERM' || code === 'EACCES' ? 'refused' : 'nobody' // another user's, or one with more rights
    })
    client.on('close', () => resolve(answer))
  })
}
