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

/** A record that another tab has written since this one knew it. */
export function readNews<T>(key: string, isWhole: (value: Partial<T>) => boolean): T | undefined {
  return localStorage.getItem(key) === known.get(key) ? undefined : read<T>(key, isWhole)
}

/** A list with what only another one has. */
export const joined = <T extends { id: string }>(own: T[], others: T[]): T[] => [
  ...own,
  ...others.filter(({ id }) => !own.some(known => known.id === id)),
]

/** Writes something at the first start only. */
export function writeOnce(key: string, value: unknown) {
  if (localStorage.getItem(key) === null) write(key, value)
}

/** Gives an object other contents. It stays the same object, since others hold it too. */
export function refill<T extends object>(object: T, ...contents: Partial<T>[]): T {
  for (const key of Object.keys(object)) delete object[key as keyof T]
  return Object.assign(object, ...contents)
}
