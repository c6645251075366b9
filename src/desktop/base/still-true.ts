/** Notes some facts; the test tells after a wait whether they are the same. Facts that can't be had any more aren't. */
export function stillTrue(facts: () => unknown): () => boolean {
  const before = JSON.stringify(facts())
  return () => {
    try {
      return JSON.stringify(facts()) === before
    } catch {
      return false
    }
  }
}
