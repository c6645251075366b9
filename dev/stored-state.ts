import { join } from 'node:path'
import { readJournalled } from '../src/desktop/base/record-journal.ts'
import { type Ledger, ledgerFile, ledgerParts } from '../src/desktop/publishing/credits/ledger.ts'
import { type PublishingState, parts } from '../src/desktop/publishing/records/state.ts'
import { RecordStore } from '../src/desktop/tasks/records.ts'
import type { EngineState } from '../src/desktop/tasks/state.ts'

// What is on the disk, also while somebody has it open.

export const storedState = (library: string): EngineState => new RecordStore(join(library, 'media-tasks.json')).read()

/** Both files of publishing, by the folder of the application. */
export function storedPublishing(profile: string): { records?: PublishingState; ledger?: Ledger } {
  const folder = join(profile, 'Publishing', 'publishing')
  return {
    records: readJournalled(join(folder, 'publishing.json'), parts).document as PublishingState,
    ledger: readJournalled(ledgerFile(folder), ledgerParts).document as Ledger,
  }
}
