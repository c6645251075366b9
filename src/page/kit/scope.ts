/**
 * What an answer belongs to: the account, the project or the work that was open when it was asked for.
 * Opening another one makes all that is still on its way stale.
 */
export class Scope {
  #key = ''
  #open = new AbortController()

  enter(key: string) {
    if (key === this.#key) return
    this.#key = key
    this.#open.abort()
    this.#open = new AbortController()
  }

  get signal() {
    return this.#open.signal
  }
}

/** Waits for an answer and drops it when one of its scopes has been left meanwhile. */
export async function fresh<T>(answer: Promise<T>, ...scopes: Scope[]): Promise<T> {
  const signal = AbortSignal.any(scopes.map(scope => scope.signal))
  try {
    return await answer
  } finally {
    signal.throwIfAborted()
  }
}

/** A stale answer is no failure: nobody waits for it any more. */
export const isStale = (error: unknown) => error instanceof DOMException && error.name === 'AbortError'
