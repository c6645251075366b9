import { fakeHost } from './fake-host.ts'
import { fakeStorage } from './fake-storage.ts'

// For unit tests of what stands on the back end: import this before the modules that are tested.

fakeStorage()
export const fake = fakeHost()
globalThis.creatorHost = fake.creatorHost
