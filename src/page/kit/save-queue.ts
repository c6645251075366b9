interface Chain {
  newest: number
  last: Promise<unknown>
}

const chains = new Map<string, Chain>()

/**
 * Saves of one thing reach the back end one after the other. Says whether this one is still the newest when it is
 * done: only then is it worth telling the user.
 */
export async function saveInOrder(key: string, save: () => Promise<unknown>): Promise<boolean> {
  const chain = chains.get(key) ?? { newest: 0, last: Promise.resolve() }
  chains.set(key, chain)
  const number = ++chain.newest
  const saved = chain.last.then(save)
  chain.last = saved.catch(() => {}) // its caller hears of the failure
  await saved
  return number === chain.newest
}
