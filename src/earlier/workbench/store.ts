// What this page keeps between two visits: whole records as JSON in the browser's local storage.

/** Reads a record. Text that no longer makes one is put aside, because the next save takes its place. */
export function read<T>(key: string, isWhole: (value: Partial<T>) => boolean): T | undefined {
  let text: string | null = null
  try {
    text = localStorage.getItem(key)
    if (text === null) return undefined
    const value = JSON.parse(text)
    if (value && typeof value === 'object' && isWhole(value)) return value
  } catch {}
  if (text !== null) write(`${key}.unreadable-${Date.now()}`, text)
  return undefined
}

/** False when the browser refuses, as it does when it has no more room. */
export function write(key: string, value: unknown): boolean {
  try {
    localStorage.setItem(key, typeof value === 'string' ? value : JSON.stringify(value))
    return true
  } catch {
    return false
  }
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
