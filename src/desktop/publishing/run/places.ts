import type { Delivery } from '../../../shared/publishing/delivery.ts'
import { isFinished, PLACES, stopsAccount } from '../../../shared/publishing/status.ts'

// Who may work in an account now. Its deliveries share one login, so two of them have a window at a time, and one that
// waits for the user keeps its place.

export interface AccountWork {
  /** The account's deliveries in the order they were made. */
  deliveries: Delivery[]
  /** Has a window, also one that still has to close. */
  hasWindow(delivery: Delivery): boolean
  /** Has begun, whatever its status still says. */
  hasBegun(delivery: Delivery): boolean
  /** The platform asked to wait. */
  paused: boolean
}

const open = ({ deliveries, hasWindow }: AccountWork) =>
  deliveries.filter(delivery => !isFinished(delivery) || hasWindow(delivery))

const holders = (work: AccountWork) => open(work).filter(one => one.status !== 'queued' || work.hasBegun(one))

/** Nothing may be changed on the platform before the user has been there, or the platform has had its pause. */
export const isStopped = (work: AccountWork): boolean => work.paused || open(work).some(stopsAccount)

/** Among those who hold a place: it may look at its window, whatever the account waits for. */
export const mayLook = (work: AccountWork, delivery: Delivery): boolean =>
  holders(work).slice(0, PLACES).includes(delivery)

export function mayRun(work: AccountWork, delivery: Delivery): boolean {
  if (isFinished(delivery) || isStopped(work)) return false
  const held = holders(work)
  if (held.includes(delivery)) return mayLook(work, delivery)
  const waiting = open(work).filter(one => !held.includes(one))
  return waiting.slice(0, Math.max(0, PLACES - held.length)).includes(delivery)
}
