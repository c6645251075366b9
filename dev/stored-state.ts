import { join } from 'node:path'
import { RecordStore } from '../src/desktop/tasks/records.ts'
import type { EngineState } from '../src/desktop/tasks/state.ts'

/** What is on the disk of a library, also while somebody has it open. */
export const storedState = (library: string): EngineState => new RecordStore(join(library, 'media-tasks.json')).read()
