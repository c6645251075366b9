import { type FakeHost, fakeHost, type Turn } from './fake-host.ts'

// Puts the stand-in for the back end into a page before the page's own modules: import it first. What the page saved
// outlives a reload, as it would with a real back end. The address may say how things go:
// `?pace=2000` slows long work down, `?next={"resources":{"refuse":{}}}` lets first calls fail, `?alone` leaves the
// stand-in out.

declare global {
  var fake: FakeHost
}

const KEPT = 'fake-host.frontend-state'
const wishes = new URLSearchParams(location.search)

globalThis.fake = fakeHost({ pace: Number(wishes.get('pace') ?? 600) })
const kept = sessionStorage.getItem(KEPT)
if (kept) fake.resources.frontendState = JSON.parse(kept)
addEventListener('pagehide', () => sessionStorage.setItem(KEPT, JSON.stringify(fake.resources.frontendState)))
const turns: Record<string, Turn> = JSON.parse(wishes.get('next') ?? '{}')
for (const [name, turn] of Object.entries(turns)) fake.next(name as Parameters<FakeHost['next']>[0], turn)
if (!wishes.has('alone')) globalThis.creatorHost = fake.creatorHost
