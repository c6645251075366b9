/*
 * Adds publishing records and name syncing to what openWorks returns, all on one folder, store and
 * session. A test usually adds a work, adopts a title for it and hands the result of adopt to the
 * name sync. Opening the same folder again gives new objects over the same data.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { generationSource } from '../../src/desktop/publishing/copy/source.ts'
import { nameRecords } from '../../src/desktop/publishing/name-records.ts'
import type { GenerationRequest } from '../../src/desktop/publishing/records/generation-request.ts'
import { Publishing } from '../../src/desktop/publishing/records/publishing.ts'
import { putDrafts } from '../../src/desktop/publishing/records/save-draft.ts'
import { registerImportedWork } from '../../src/desktop/works/import/imported-work.ts'
import { WorkNameSync } from '../../src/desktop/works/names/work-name-sync.ts'
import { aDraft } from '../platforms/delivery.ts'
import { openWorks, PROJECT } from './open.ts'

// Works with the records of publishing, and titles that were written for them.

export function openNamed(folder: string) {
  const opened = openWorks(folder)
  const { store, storage, session } = opened
  // Tests here have no platform accounts, so looking one up fails loudly.
  const account = () => {
    throw new Error('平台账号不存在')
  }
  const publishing = new Publishing(join(folder, 'publishing'), { works: store, owner: () => session.owner, account })
  // Remembers the owner at the time of the call; the function it returns throws once somebody
  // else, or nobody, is signed in.
  const guard = (message: string) => {
    const { owner } = session
    return () => {
      if (session.owner !== owner) throw new Error(message)
    }
  }
  const records = nameRecords(publishing, { guard }, () => false)
  const names = new WorkNameSync(folder, { store, storage, records })

  function addWork(name: string): string {
    // The file is written first, then registered with the storage, then recorded as a work.
    const file = join(storage.workDirectory(PROJECT), name)
    writeFileSync(file, name)
    storage.register(PROJECT, file, 'work')
    return registerImportedWork(store, PROJECT, { owner: 'me' }, file)
  }

  /** The user takes over a title that was written for the work. */
  function adopt(workId: string, title: string, generationRequestId = 'r1') {
    const { fingerprint } = generationSource(publishing, workId)
    const request = { requestId: generationRequestId, owner: 'me', workId, fingerprint, status: 'complete', result: {} }
    const draft = { ...aDraft(), title, generationRequestId, workId, owner: 'me', updatedAt: 0 }
    // The request and the draft that refers to it go in with one change.
    publishing.change([], state => {
      const others = state.generationRequests.filter(one => one.requestId !== generationRequestId)
      const known = state.generationRequests.find(one => one.requestId === generationRequestId)
      // A known request is kept as it was, with its old fingerprint, and moves to the end:
      // adopting r1 again turns r1, r2 into r2, r1.
      state.generationRequests = [...others, known ?? (request as GenerationRequest)]
      putDrafts(state, [draft])
    })
    return { generationRequestId, title }
  }
  return { ...opened, publishing, names, addWork, adopt }
}
