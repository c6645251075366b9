import { basename, join } from 'node:path'
import type { RenameReceipt } from '../../../shared/publishing/operations.ts'
import type { FileStamp } from '../../base/file-stamp.ts'
import { type Journal, journal, journalsIn } from '../../base/journal.ts'
import type { Registrations, WorkState } from './work-state.ts'

/** Which file it is; a link to it is the same one. */
export type WorkFile = Omit<FileStamp, 'ctime'> & { path: string }

/** Says that a file under its new name is the one that words were written for. */
export interface Alias {
  operationId: string
}

export interface NameCapture {
  contextHash: string
  fingerprints: string[]
  aliases: Alias[]
}

export type Phase =
  | 'deferred' // nothing has changed
  | 'prepared' // what was there is written down; files are being made
  | 'file-ready' // the new file is there; the records are being changed
  | 'rows-applied'
  | 'committed' // the new name holds; the old file may still be there
  | 'complete'
  | 'recovery_required' // it could not be undone; everything is kept

export interface NameEntry extends Partial<NameChange> {
  version: 1
  operationId: string
  workId: string
  projectId: string
  owner: string
  generationRequestId: string
  title: string
  phase: Phase
  createdAt: string
  reason?: string
  message?: string
}

/** From "prepared" on. */
interface NameChange {
  sha256: string
  source: string
  target: string
  /** A second name of the file, from which either of the two can be made again. */
  backup: string
  beforeSource: WorkFile
  beforeStore: WorkState
  beforeAliases: Alias[]
  beforeStorage: Registrations
  sourceAssociation: NameCapture
  /** The files that the renaming made. */
  ownedFiles: Record<string, WorkFile>
  /** From "file-ready" on. */
  afterStore?: WorkState
  afterAliases?: Alias[]
  afterStorage?: Registrations
  /** What undoing it has set. */
  rollbackAliases?: Alias[]
}

export type PreparedEntry = NameEntry & NameChange
export const isPrepared = (entry: NameEntry): entry is PreparedEntry => !!entry.source

const PHASES = 'deferred prepared file-ready rows-applied committed complete recovery_required'.split(' ')

/** The records of all renamings, one file each. */
export class NameJournal {
  private readonly folder: string

  constructor(directory: string) {
    this.folder = join(directory, 'work-name-sync')
  }

  private file = (operationId: string) => journal<NameEntry>(join(this.folder, `${operationId}.json`))

  write(entry: NameEntry): void {
    this.file(entry.operationId).write(entry)
  }

  /** Nothing when there is none. */
  read(operationId: string): NameEntry | undefined {
    if (!/^[0-9a-f]{64}$/.test(operationId)) throw new Error('名称同步记录无效')
    return readEntry(this.file(operationId))
  }

  /** All that can be read. */
  all(): NameEntry[] {
    return journalsIn<NameEntry>(this.folder).flatMap(file => {
      try {
        return readEntry(file) ?? []
      } catch {
        return []
      }
    })
  }
}

function readEntry(file: Journal<NameEntry>): NameEntry | undefined {
  let entry: NameEntry | undefined
  try {
    entry = file.read()
  } catch (cause) {
    throw new Error('名称同步记录无效', { cause })
  }
  if (!entry) return undefined
  const { version, operationId, owner, workId, title, phase } = entry
  const isKnown = version === 1 && operationId === file.name && PHASES.includes(phase)
  if (!isKnown || [owner, workId, title].some(text => typeof text !== 'string')) throw new Error('名称同步记录无效')
  return entry
}

export const isApplied = ({ phase }: NameEntry): boolean => phase === 'committed' || phase === 'complete'

/** What the page is told. */
export function receipt(entry: NameEntry, more: { cleanupPending?: true; alreadyApplied?: true } = {}): RenameReceipt {
  const { operationId, workId, title, target, message, reason } = entry
  return {
    status: isApplied(entry) ? 'applied' : 'deferred',
    operationId,
    workId,
    name: title,
    title,
    ...(target && { fileName: basename(target) }),
    ...(message && { message }),
    ...(reason && { reason }),
    ...more,
  }
}
