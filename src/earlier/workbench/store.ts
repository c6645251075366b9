// What this page keeps between two visits: whole records as JSON in the browser's local storage.

/** What this tab has read or written last. It writes nothing that it hasn't changed: another may have written since. */
const known = new Map<string, string>()

/** Reads a record. Text that no longer makes one is put aside, because the next save takes its place. */
export function read<T>(key: string, isWhole: (value: Partial<T>) => boolean): T | undefined {
  let text: string | null = null
  try {
    text = localStorage.getItem(key)
    if (text === null) return undefined
    const value = JSON.parse(text)
    if (value && typeof value === 'object' && isWhole(value)) {
      known.set(key, text)
      return value
    }
  } catch {}
  if (text !== null) write(`${key}.unreadable-${Date.now()}`, text)
  return undefined
}

/** False when the browser refuses, as it does when it has no more room. */
export function write(key: string, value: unknown): boolean {
  const text = typeof value === 'string' ? value : JSON.stringify(value)
  if (known.get(key) === text) return true
  try {
    localStorage.setItem(key, text)
    known.set(key, text)
    return true
  } catch {
    return false
  }
}

type Fields = Record<string, unknown>

const isSame = (one: unknown, other: unknown) => JSON.stringify(one) === JSON.stringify(other)
const isObject = (value: unknown): value is Fields => !!value && typeof value === 'object'

/** A list as fields: what it holds has an id, or is one. */
const fieldsOf = (value: unknown): Fields =>
  Array.isArray(value)
    ? Object.fromEntries(value.map(item => [isObject(item) ? item.id : item, item]))
    : ((value ?? {}) as Fields)

/** Whoever alone has changed a field since `before` is right about it; where both have, it stays as it is here. */
function merge(own: Fields, before: unknown, elsewhere: unknown) {
  const [mine, then, theirs] = [own, before, elsewhere].map(fieldsOf) as [Fields, Fields, Fields]
  for (const key of Object.keys({ ...then, ...theirs })) {
    if (isSame(theirs[key], then[key])) continue
    if (isObject(mine[key]) && isObject(theirs[key])) merge(mine[key], then[key], theirs[key])
    else if (isSame(mine[key], then[key])) mine[key] = theirs[key]
    if (mine[key] === undefined) delete mine[key]
  }
  if (Array.isArray(own)) own.splice(0, own.length, ...Object.values(mine))
}

/** Takes over what another tab has changed in a record since this one knew it. All its parts stay the same objects. */
export function catchUp<T extends object>(key: string, own: T, isWhole: (value: Partial<T>) => boolean) {
  const before = known.get(key)
  if (localStorage.getItem(key) === before) return
  const elsewhere = read<T>(key, isWhole)
  if (elsewhere) merge(own as Fields, before && JSON.parse(before), elsewhere)
}

/** Writes something at the first start only. */
export function writeOnce(key: string, value: unknown) {
  if (localStorage.getItem(key) === null) write(key, value)
}

/** Gives an object other contents. It stays the same object, since others hold it too. */
export function refill<T extends object>(object: T, ...contents: Partial<T>[]): T {
  for (const key of Object.keys(object)) delete object[key as keyof T]
  return Object.assign(object, ...contents)
}
