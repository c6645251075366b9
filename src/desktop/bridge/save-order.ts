import { turns } from '../base/turns.ts'

/** Which call of which document of the page it is. */
export interface CallNumber {
  document: string
  number: number
}

/**
 * A page that closes sends its last save on a way of its own, and an earlier one can arrive after it. That one is
 * answered like any other, and changes nothing.
 */
export function savesInOrder(save: (state: unknown) => Promise<unknown>) {
  const turn = turns()
  const saved = new Map<string, number>()
  return (state: unknown, { document, number }: CallNumber): Promise<unknown> =>
    turn(saved, async () => {
      if (number < (saved.get(document) ?? 0)) return true
      const answer = await save(state)
      saved.set(document, number)
      return answer
    })
}
