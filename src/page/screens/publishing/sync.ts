import { kestoErrors } from '../../../shared/errors/error-texts.ts'
import { latest } from '../../../shared/latest.ts'
import type { DeliveryStatus } from '../../../shared/publishing/delivery.ts'
import type { PublishingSnapshot } from '../../../shared/publishing/snapshot.ts'
import { render } from '../../frame/render.ts'
import { rejectLoggedOutSnapshot } from '../../frame/workspace.ts'
import { currentAccount } from '../../host/account.ts'
import { isPublishingKnown, readPublishing } from '../../host/publishing.ts'
import { publishingRoutes, type Route, shell } from '../../state/shell-state.ts'
import { publishScope } from './scope.ts'

// Keeps what the publishing screens show up to date.

const TICK = 500
const SOON = 2000
const RARELY = 30_000

/** These change by themselves: a login, too, is noticed. */
const MOVING: DeliveryStatus[] = [
  'queued',
  'preparing',
  'uploading',
  'login_required',
  'submitting',
  'verification_required',
]

/** How long to wait for news: little changes by itself. */
export function syncInterval(data: PublishingSnapshot, route: Route): number {
  const { tasks, publishQueue, platformAccounts, platformLogins, platformAccountCheck } = data
  if (route === 'tasks' && tasks.some(({ status }) => ['queued', 'running', 'canceling'].includes(status))) return 1500
  const isMoving =
    platformAccountCheck?.active ||
    platformLogins.length > 0 ||
    publishQueue.deliveries.some(({ status }) => MOVING.includes(status)) ||
    platformAccounts.some(({ loginStatus }) => loginStatus === 'checking' || loginStatus === 'logging_in')
  return isMoving ? SOON : RARELY
}

/** The longer it fails, the less often it is asked for. */
export const pauseAfter = (failures: number): number => Math.min(60_000, 5000 * 2 ** (failures - 1))

/** The latest reading. Of another view it says nothing. */
const reading = { view: '', busy: false, at: 0, failures: 0, retryAt: 0, problem: '' }

const viewNow = () => JSON.stringify([shell.route, shell.projectId, shell.data.account.server, publishScope()])

/** Is what the screen shows about to be replaced by something newer? */
export const isReading = (): boolean => reading.busy || reading.view !== viewNow()

/** Why nothing newer could be read. */
export const readingProblem = (): string => (reading.view === viewNow() ? reading.problem : '')

const read = latest(async () => {
  const view = viewNow()
  Object.assign(reading, { view, busy: true, at: Date.now() })
  try {
    const answer = await readPublishing(shell.projectId)
    if (view !== viewNow() || rejectLoggedOutSnapshot({ account: currentAccount() })) return
    Object.assign(shell.data, answer)
    Object.assign(reading, { failures: 0, retryAt: 0, problem: '' })
  } catch (error) {
    if (view === viewNow()) {
      reading.failures = Math.min(reading.failures + 1, 5)
      reading.retryAt = Date.now() + pauseAfter(reading.failures)
      reading.problem = kestoErrors.message(error)
    }
    throw error
  } finally {
    reading.busy = false
    if (view === viewNow()) render()
  }
})

let isAhead = false

/** Somebody is about to open a screen of publishing. The first reading takes about as long as the rest of their way. */
export function readAhead(): void {
  const { projectId, appStartupPhase } = shell
  if (isAhead || appStartupPhase !== 'ready' || isPublishingKnown(projectId)) return
  isAhead = true
  readPublishing(projectId)
    .then(answer => shell.projectId === projectId && isPublishingKnown(projectId) && Object.assign(shell.data, answer))
    .catch(() => {}) // whoever opens it is told
    .finally(() => {
      isAhead = false
    })
}

/** Reads publishing again and shows it. What was done before this call is in the answer. */
export function syncPublishing(): Promise<void> {
  reading.busy = true
  return read()
}

/** Shows what came of an operation. That it can't be read at once makes no failure of what has succeeded. */
export const showOutcome = (): Promise<void> => syncPublishing().catch(() => {})

function refresh({ now = false } = {}): void {
  const { route, busy, data, appStartupPhase } = shell
  if (!publishingRoutes.includes(route) || !data.account.loggedIn || document.hidden || busy || reading.busy) return
  if (appStartupPhase !== 'ready') return
  const due = Math.max(reading.retryAt, reading.at + syncInterval(data, route))
  if (now || reading.view !== viewNow() || Date.now() >= due) showOutcome()
}

/** For as long as the page lives. */
export function startSync(): void {
  setInterval(refresh, TICK)
  const back = () => refresh({ now: shell.route !== 'tasks' })
  addEventListener('focus', back)
  document.addEventListener('visibilitychange', back)
}
