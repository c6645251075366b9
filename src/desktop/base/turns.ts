/** Work on one owner's things that must not overlap: each piece starts when the one before has ended, well or not. */
export function turns<O extends object>(): <T>(owner: O, work: () => Promise<T>) => Promise<T> {
  const last = new WeakMap<O, Promise<unknown>>()
  return (owner, work) => {
    const before = last.get(owner) ?? Promise.resolve()
    const turn = before.then(
      () => work(),
      () => work(),
    )
    last.set(owner, turn)
    return turn
  }
}
