import { allEnded } from '../base/all-ended.ts'
import type { WorkNameSync } from '../works/names/work-name-sync.ts'
import type { PublishCredits } from './credits/credits.ts'
import type { PlatformService } from './platform-service.ts'
import type { Publishing } from './records/publishing.ts'
import type { PublishQueue } from './run/queue.ts'
import type { Recovery } from './run/recovery.ts'

export interface Served {
  publishing: Publishing
  accounts: PlatformService
  names: WorkNameSync
  credits: PublishCredits
  queue: PublishQueue
  recovery: Recovery
}

interface Person {
  owner: string
  ready: Promise<void>
}

/** Works for one signed-in person at a time. What they left half done is finished before they see anything. */
export class Serving {
  readonly #served: Served
  #person?: Person

  constructor(served: Served) {
    this.#served = served
  }

  /** Once for each person; a beginning that failed is tried again by the next who waits for it. */
  serve(owner: string): Promise<void> {
    if (this.#person?.owner === owner) return this.#person.ready
    const person: Person = { owner, ready: Promise.resolve() }
    this.#person = person
    person.ready = this.#begin(person)
    person.ready.catch(() => {
      if (this.#person === person) this.#person = undefined
    })
    return person.ready
  }

  async #begin(person: Person): Promise<void> {
    const { publishing, accounts, names, credits, queue, recovery } = this.#served
    await this.#close()
    for (const step of [() => names.recover(), () => credits.recover()]) {
      if (this.#person !== person) throw new Error('账号已变化，请在当前账号重新操作')
      await step()
    }
    if (this.#person !== person) throw new Error('账号已变化，请在当前账号重新操作')
    accounts.start({
      of: id => publishing.deliveries().filter(({ accountId }) => accountId === id),
      pause(accountId, window) {
        const { platform } = accounts.account(accountId)
        queue.windows.pause({ owner: person.owner, platform, accountId }, window)
      },
    })
    queue.open()
    recovery.schedule()
  }

  /** Ends every window and everything that works behind the user's back, until somebody is served again. */
  async stop(): Promise<void> {
    this.#person = undefined
    await this.#close()
  }

  async #close(): Promise<void> {
    const { accounts, queue, recovery } = this.#served
    recovery.stop()
    await allEnded([queue.close(), accounts.stop()])
  }
}
