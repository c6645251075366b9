import { rm } from 'node:fs/promises'
import { setTimeout as pause } from 'node:timers/promises'

const TRIES = process.platform === 'win32' ? 5 : 20

/** A browser that has just ended may still write there. On Windows, what the test itself holds open can't go and stays. */
export async function removeFolder(folder: string): Promise<void> {
  for (let tries = 1; ; tries++)
    try {
      return await rm(folder, { recursive: true, force: true })
    } catch (error) {
      if (tries === TRIES && process.platform === 'win32') return
      if (tries === TRIES) throw error
      await pause(100 * tries)
    }
}
