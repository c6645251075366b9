import type { LibraryKind } from '../../../shared/publishing/operations.ts'
import { type AssetRow, parsed } from '../database/records.ts'
import type { Store } from '../database/store.ts'
import { contains, matcher } from './references.ts'

/** An operation that works with files of a project right now. */
export interface RunningOperation {
  name: string
  projectId: string
  resourceInputs?: unknown
}

/** Who else uses the library. */
export interface LibraryUse {
  /** The signed-in account's publications, and the ids of those under way. */
  deliveries(): { id: string; workId: string; status: string }[]
  publishing: { has(deliveryId: string): boolean }
  /** Ids of materials that are being looked at, and of jobs that are being made. */
  analysing?: Iterable<string>
  jobs?: Iterable<string>
  operations?: RunningOperation[]
}

const SETTLED = ['published', 'canceled', 'failed']
/** These may take any video of their project. */
const CHOOSING = ['generatePlan', 'aiTask', 'createAIBatch', 'regenerateCreationTask', 'rewriteCreationTaskPlan']

/** Does somebody need this item, so that it can't go? */
export function libraryItemBusy(store: Store, kind: LibraryKind, id: string, use: LibraryUse): boolean {
  const { deliveries, publishing, analysing = [], jobs = [], operations = [] } = use
  if (kind === 'asset' && [...analysing].includes(id)) return true
  const isUnderWay = ({ id, status }: { id: string; status: string }) => !SETTLED.includes(status) || publishing.has(id)
  if (kind === 'work' && deliveries().some(delivery => delivery.workId === id && isUnderWay(delivery))) return true
  for (const job of jobs) if ((kind === 'work' && job === id) || jobNames(store, job, id)) return true
  if (!operations.length) return false
  const test = matcher(store, kind, [id])
  return operations.some(({ name, projectId, resourceInputs }) => {
    return (CHOOSING.includes(name) && isVideoOf(store, kind, id, projectId)) || contains(resourceInputs, test)
  })
}

function jobNames(store: Store, job: string, id: string): boolean {
  try {
    return contains(parsed(store.task(job).config), text => text === id)
  } catch {
    return false // the job is over
  }
}

function isVideoOf(store: Store, kind: LibraryKind, id: string, projectId: string): boolean {
  if (kind !== 'asset') return false
  const { kind: media, project_id }: AssetRow = store.asset(id)
  return media === '视频' && project_id === projectId
}
