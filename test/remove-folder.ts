import { rm } from 'node:fs/promises'

/** A browser that has just ended may still write there: this begins anew then, which `rmSync` doesn't. */
export const removeFolder = (folder: string): Promise<void> =>
  rm(folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 })
