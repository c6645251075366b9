import { createCredentialStorage } from '../../../src/desktop/account/credential-store.ts'
import { windowsStorage } from '../../../src/desktop/account/windows-storage.ts'

/** Secrets of a test, as this system keeps them; without asking Windows, which takes half a second each time. */
export const testStorage = (directory: string) =>
  createCredentialStorage({
    platform: process.platform,
    directory,
    safeStorage: windowsStorage(directory, (_, bytes) => bytes),
  })
