import { setTimeout as pass } from 'node:timers/promises'

const PATIENCE = 90 // seconds for a page that neither works nor answers

/**
 * Waits for a page until it has worked so many seconds itself, as `worked` tells: that a busy machine lets it wait is no
 * fault of the candidate.
 */
export async function withinWork<T>(most: number, answer: Promise<T>, worked: () => Promise<number>): Promise<T> {
  let began: number | undefined
  for (let waited = 0; waited < PATIENCE; waited++) {
    const come = await Promise.race([answer.then(value => ({ value })), pass(1000, undefined, { ref: false })])
    if (come) return come.value
    const now = await worked()
    began ??= now
    if (now - began >= most) break
  }
  throw new Error('专属画面执行超时')
}
