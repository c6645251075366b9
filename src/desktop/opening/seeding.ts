import { MEDIA_MISSING } from '../../shared/errors/media-missing.ts'
import { mediaTrouble } from '../base/media.ts'
import { adoptFirstState } from '../library/page-state.ts'
import { importPresenters } from '../library/presenters/built-in-presenters.ts'
import type { Engine } from '../tasks/engine.ts'
import { prepareExample } from './example-project.ts'

/**
 * Brings what ships with the application into the library. The answer waits for that, and gives a new library its first
 * page state; the page asks through it before it shows anything. After a failure the next one who asks tries it again.
 */
export function seedLibrary(engine: Engine): (firstState?: string) => Promise<void> {
  let seeding: Promise<void> | undefined
  const seeded = () => {
    seeding ??= seed(engine).catch(error => {
      seeding = undefined
      throw error
    })
    return seeding
  }
  seeded().catch(() => {}) // told to whoever waits
  let first: Promise<void> | undefined
  return async firstState => {
    await seeded()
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

async function seed(engine: Engine): Promise<void> {
  try {
    await importPresenters(engine)
    await prepareExample(engine)
  } catch (error) {
    const trouble = await mediaTrouble()
    throw trouble ? Object.assign(new Error(trouble, { cause: error }), { code: MEDIA_MISSING }) : error
  }
}
