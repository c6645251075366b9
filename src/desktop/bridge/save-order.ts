import { turns } from '../base/turns.ts'

/** The how many-th call of which document of the page it is. */
interface CallNumber {
  document: string
  number: number
}

/**
 * Saves are sent side by side, and an earlier one can arrive after the last one of a closing page. It is answered like
 * any other, and changes nothing.
 */
export function savesInOrder(save: (state: string) => Promise<unknown>) {
  const turn = turns()
  const saved = new Map<string, number>()
  return (state: string, { document, number }: CallNumber): Promise<unknown> =>
    turn(saved, async () => {
      if (number < (saved.get(document) ?? 0)) return true
      const answer = await save(state)
      saved.set(document, number)
      return answer
    })
}
