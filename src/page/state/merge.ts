// Brings a change that was made to an older copy of a record into the live one, which has moved on meanwhile.

type Fields = Record<string, unknown>

const isRecord = (value: unknown): value is Fields =>
  typeof value === 'object' && value !== null && !Array.isArray(value)
const same = (a: unknown, b: unknown) => a === b || JSON.stringify(a) === JSON.stringify(b)

/** Stops at the first difference: the whole state is asked, then each of its members that differ. */
function isUnchanged(before: unknown, after: unknown): boolean {
  if (before === after) return true
  if (!before || !after || typeof before !== 'object' || typeof after !== 'object') return false
  const keys = Object.keys(before)
  if (Array.isArray(before) !== Array.isArray(after) || keys.length !== Object.keys(after).length) return false
  return keys.every(key => isUnchanged((before as Fields)[key], (after as Fields)[key]))
}

const identity = (element: unknown) => (typeof element === 'string' ? element : isRecord(element) ? element.id : null)
const identified = (list: unknown[]) => list.every(element => identity(element) != null)

/** Applies what changed from `before` to `after` onto `current`, in place where it can. `current`'s own changes win. */
export function mergeCleanup<T>(current: T, before: unknown, after: unknown): T
export function mergeCleanup(current: unknown, before: unknown, after: unknown): unknown {
  if (isUnchanged(before, after)) return current
  if (Array.isArray(current) && Array.isArray(before) && Array.isArray(after) && identified(before.concat(after)))
    return mergeLists(current, before, after)
  if (isRecord(current) && isRecord(after)) return mergeRecords(current, isRecord(before) ? before : {}, after)
  return same(current, before) ? after : current
}

function mergeLists(current: unknown[], before: unknown[], after: unknown[]): unknown[] {
  const old = new Map(before.map(element => [identity(element), element]))
  const changed = new Map(after.map(element => [identity(element), element]))
  const kept = current.flatMap(element => {
    const id = identity(element)
    if (!old.has(id)) return [element]
    return changed.has(id) ? [mergeCleanup(element, old.get(id), changed.get(id))] : []
  })
  const held = new Set(kept.map(identity))
  const added = after.filter(element => !old.has(identity(element)) && !held.has(identity(element)))
  current.splice(0, current.length, ...kept, ...added)
  return current
}

function mergeRecords(current: Fields, before: Fields, after: Fields): Fields {
  for (const key of Object.keys(before)) if (!(key in after)) delete current[key]
  for (const [key, value] of Object.entries(after)) {
    const removedMeanwhile = !(key in current) && key in before
    if (!removedMeanwhile) current[key] = mergeCleanup(current[key], before[key], value)
  }
  return current
}
