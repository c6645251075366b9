import { mkdirSync, rmSync, statSync } from 'node:fs'
import { connect, createServer, type Server } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { hash } from '../base/digest.ts'

// One running application for each data folder: the first start owns a local socket, later ones knock and end.

/** Claims a data folder for this process; undefined when another one has it and was asked to show itself. */
export async function claim(folder: string, show: () => void): Promise<Server | undefined> {
  const address = addressOf(folder)
  for (;;) {
    const server = await listen(address, show)
    if (server || (await knock(address))) return server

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
      if (await knock(address)) return undefined
      rmSync(address, { force: true })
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

function listen(address: string, show: () => void): Promise<Server | undefined> {
  return new Promise((resolve, reject) => {
    const server = createServer(client => {
      client.on('error', () => {}).end()
      show()
    })
    server.once('error', (error: NodeJS.ErrnoException) =>
      error.code === 'EADDRINUSE' ? resolve(undefined) : reject(error),
    )
    server.listen(address, () => resolve(server))
  })
}

function knock(address: string): Promise<boolean> {
  return new Promise(resolve => {
    const client = connect(address, () => {
      client.end()
      resolve(true)
    })
    client.on('error', () => resolve(false))
  })
}
