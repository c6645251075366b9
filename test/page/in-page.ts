import { type FakeHost, fakeHost } from './fake-host.ts'

// Puts the stand-in for the back end into a page before the page's own modules: import it first. What the page saved
// outlives a reload, as it would with a real back end. Tests reach the stand-in as `window.fake`.

declare global {
  var fake: FakeHost
}

const KEPT = 'fake-host.frontend-state'

globalThis.fake = fakeHost({ pace: Number(new URLSearchParams(location.search).get('pace') ?? 600) })
const kept = sessionStorage.getItem(KEPT)
if (kept) fake.resources.frontendState = JSON.parse(kept)
addEventListener('pagehide', () => sessionStorage.setItem(KEPT, JSON.stringify(fake.resources.frontendState)))
globalThis.creatorHost = fake.creatorHost
