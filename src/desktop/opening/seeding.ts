import { adoptFirstState } from '../library/page-state.ts'
import { initialize as importPresenters } from '../library/presenters/built-in-presenters.ts'
import type { Engine } from '../tasks/engine.ts'
import { initialize as prepareExample } from './example-project.ts'

/**
 * Brings what ships with the application into the library. The answer waits for that, and gives a new library its first
 * page state; the page asks through it before it shows anything.
 */
export function seedLibrary(engine: Engine): (firstState?: string) => Promise<void> {
  const seeded = importPresenters(engine).then(() => prepareExample(engine))
  seeded.catch(() => {}) // told to whoever waits
  let first: Promise<void> | undefined
  return async firstState => {
    await seeded
    if (!first && typeof firstState === 'string') {
      const adopt = async () => {
        await adoptFirstState(engine, firstState)
        await prepareExample(engine)
      }
      first = adopt().finally(() => {
        first = undefined
      })
    }
    await first
  }
}
