/** Puts a local storage in the place of the browser's; `full` makes it refuse every new text. */
export function fakeStorage() {
  const entries = new Map<string, string>()
  const storage = {
    entries,
    full: false,
    getItem: (key: string) => entries.get(key) ?? null,
    setItem(key: string, text: string) {
      if (storage.full) throw new DOMException('full', 'QuotaExceededError')
      entries.set(key, text)
    },
    removeItem: (key: string) => entries.delete(key),
  }
  Object.defineProperty(globalThis, 'localStorage', { value: storage, configurable: true })
  return storage
}
