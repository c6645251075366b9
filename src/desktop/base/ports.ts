import { once } from 'node:events'
import { createServer } from 'node:net'

const TRIES = 50

/**
 * A free port that will be free again after a restart: whoever asks a system for any port gets a higher one, and so does
 * every connection that leaves the machine.
 */
export async function lastingPort(): Promise<number> {
  for (let tries = 0; tries < TRIES; tries++) {
    const port = 20_000 + Math.floor(Math.random() * 12_000)
    const server = createServer().listen(port, '127.0.0.1')
    const isFree = await once(server, 'listening').then(
      () => true,
      () => false,
    )
    if (!isFree) continue
    server.close()
    await once(server, 'close')
    return port
  }
  return 0 // any port
}
