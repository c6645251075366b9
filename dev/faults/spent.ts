import type { Insight } from '../stand-ins/account/control.ts'

export type Spent = Record<string, { times: number; credits: number }>

/** What was charged in between, by what it was for. */
export function spentBetween(before: Insight, after: Insight): Spent {
  const known = new Set(before.ledger.map(({ id }) => id))
  const byTask = new Map<string, number>()
  for (const { id, reference, delta, kind } of after.ledger)
    if (!known.has(id) && kind.startsWith('TASK')) byTask.set(reference, (byTask.get(reference) ?? 0) - delta)
  const spent: Spent = {}
  for (const [task, credits] of byTask) {
    if (!credits) continue
    const operation = Object.values(after.operations).find(({ admission }) => admission.request_key === task)
    const name = operation?.admission.capability ?? 'other'
    const sum = (spent[name] ??= { times: 0, credits: 0 })
    sum.times++
    sum.credits += credits
  }
  return spent
}

/** What was paid more than once, or not at all. */
export function wronglyPaid(spent: Spent, expected: Spent): string[] {
  return [...new Set([...Object.keys(spent), ...Object.keys(expected)])].flatMap(name => {
    const [{ times = 0, credits: is = 0 } = {}, { credits: should = 0 } = {}] = [spent[name], expected[name]]
    if (is > should) return [`PAID TWICE ${name} ${times}x ${is} for ${should}`]
    return is < should ? [`unpaid ${name} ${is} for ${should}`] : []
  })
}
