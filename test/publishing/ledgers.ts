import assert from 'node:assert/strict'
import type { Insight } from '../../dev/stand-ins/account/control.ts'
import { storedPublishing } from '../../dev/stored-state.ts'
import type { Delivery } from '../../src/shared/publishing/delivery.ts'

/**
 * Compares both ledgers for a data folder: every delivery has one post or none, and is paid for exactly when it was posted
 * or stood ready for the user's look. Credits may have been held for deliveries that were never written.
 */
export function compareLedgers(
  folder: string,
  { ledger, publishHolds }: Insight,
  countPosts: (id: string, delivery: Delivery | undefined) => number,
  about: string,
): void {
  const { records, ledger: charges } = storedPublishing(folder)
  const deliveries = records?.deliveries ?? []
  const charged = Object.keys(charges?.items ?? {})
  for (const id of new Set([...deliveries.map(one => one.id), ...charged])) {
    const delivery = deliveries.find(one => one.id === id)
    const posts = countPosts(id, delivery)
    const paid = ledger.filter(row => row.reference === id).reduce((sum, { delta }) => sum - delta, 0)
    const isDue = posts === 1 || delivery?.billingMilestone === 'prepared_for_review'
    const held = Object.values(publishHolds).some(hold => hold.delivery_id === id && hold.status === 'held')
    const found = { posts, paid, held, published: delivery?.status === 'published' }
    const wanted = { posts: Math.min(posts, 1), paid: isDue ? 2 : 0, held: false, published: posts === 1 }
    assert.deepEqual(found, wanted, `${about}: ${delivery?.draft.title} ${delivery?.message}`)
  }
}

/** Every point in both ways, a few at a time. */
export async function eachPoint(
  steps: number[],
  tryOut: (role: 'killed' | 'lossy', step: number) => Promise<unknown>,
  atOnce = 3,
) {
  const rest = steps.flatMap(step => (['killed', 'lossy'] as const).map(role => ({ role, step })))
  const next = async () => {
    for (let point = rest.shift(); point; point = rest.shift()) await tryOut(point.role, point.step)
  }
  await Promise.all(Array.from({ length: atOnce }, next))
}
