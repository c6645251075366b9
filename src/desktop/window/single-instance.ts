import { mkdirSync, rmSync, statSync } from 'node:fs'
import { connect, createServer, type Server } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { hash } from '../base/digest.ts'

// One running application for each data folder: the first start owns a local socket, later ones knock and end.

type Answer = 'shown' | 'ending' | 'nobody'

/**
 * Claims a data folder for this process; undefined when another one has it and has shown itself. One that fails to,
 * because its window has closed, still writes there: its successor waits.
 */
export async function claim(folder: string, show: () => Promise<unknown>): Promise<Server | undefined> {
  const address = addressOf(folder)
  for (;;) {
    const server = await listen(address, show)
    if (server) return server
    const answer = await knock(address)
    if (answer === 'shown') return undefined
    if (answer === 'ending') {
      await pause(20)
      continue
    }

    // Nobody answers: the socket of a killed process. Two starts at once must not remove each other's new one.
    const lock = `${address}.lock`
    try {
      mkdirSync(lock)
    } catch {
      const since = statSync(lock, { throwIfNoEntry: false })?.mtimeMs
      if (since && Date.now() - since > 5000) rmSync(lock, { recursive: true, force: true })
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
    client.on('error', () => {}) // followed by "close"
    client.on('close', failed => resolve(failed ? 'nobody' : answer))
  })
}
