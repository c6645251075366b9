import type { Character, Material, UserVoice } from '../../shared/library/library.ts'
import { isStatus, taskRule } from '../../shared/tasks/status.ts'
import type { Operation, Task } from '../../shared/tasks/task.ts'
import { hash, stable } from '../base/digest.ts'
import type { AnalysisRecord } from './analysis.ts'
import { kindOf, type TaskKinds } from './kinds.ts'
import { restOf } from './resting.ts'

// The library's one document: tasks, presenters, materials, voices and the files behind every media id.

/** A voice's recording as the speech service holds it for a while. */
export interface VoiceReference {
  voiceId: string
  expiresAt: number
}

export interface EngineState {
  version: 1
  characters: Character[]
  files: Record<string, string> // by media id; no other record holds a path, so that the library can move
  tasks: Task[] // newest first
  sampleCharactersVersion: number
  materials: Material[]
  userVoices: UserVoice[]
  referenceVoices?: Record<string, VoiceReference>
  avatarReferences?: Record<string, AvatarReference>
  materialBillings?: Record<string, AnalysisRecord>
  workAnalyses?: Record<string, AnalysisRecord>

  // What was deleted. These only grow: a page that saves an older state brings nothing back.
  deletedCreationIds?: string[]
  deletedProjectIds?: string[]
  deletedMaterialIds?: string[]
  deletedWorkIds?: string[]
  removedAppearances?: Record<string, string[]> // presenters taken out of a project
  detachedReceipts?: Record<string, DetachedReceipt>
  lastCleanup?: string // the last deletion that this state has
}

/** A picture that a digital person is to look like; its file has the same id. */
export interface AvatarReference {
  owner: string
}

/** How a task ended whose creation was deleted before, and under which ids it was charged. */
export interface DetachedReceipt {
  operation: Operation
  creationId?: string
  billingOwner?: string
  remoteId?: string
  outcome: string
  detachedAt?: number
  operationId?: string
  deviceId?: string
  billingPhase?: string
  segmentRequests: string[]
}

export const freshState = (): EngineState => ({
  version: 1,
  characters: [],
  files: {},
  tasks: [],
  sampleCharactersVersion: 0,
  materials: [],
  userVoices: [],
})

/** How large the file of a media id is by its record; nothing where none says that. A picture is kept in a size of our own. */
export function bytesOf({ tasks, characters, materials }: EngineState, id: string): number | undefined {
  if (id.startsWith(OUTPUT)) return tasks.find(task => task.id === id.slice(OUTPUT.length))?.media?.bytes
  const material = materials.find(({ videoId }) => videoId === id)
  return material && material.kind !== '图片' ? material.bytes : characters.find(({ videoId }) => videoId === id)?.bytes
}

/** The media id of what a task has made. */
export const outputIdOf = ({ id }: { id: string }): string => OUTPUT + id
const OUTPUT = 'output-'

/**
 * Brings a stored document to where the end of the last process left its work. Nothing here counts as an event. Fails when
 * there is something else than tasks in its list.
 */
export function repair(state: EngineState, kinds: TaskKinds): EngineState {
  state.characters ??= []
  state.files ??= {}
  state.materials ??= []
  state.userVoices ??= []
  for (const material of state.materials) if (material.analysisStatus === 'running') material.analysisStatus = 'pending'
  for (const task of state.tasks) {
    if (restOf(task)) continue // it was in shape when it was written
    if (!task.id || !task.operation || !task.payload) throw new Error('a record is no task')
    if (!isStatus(task.status)) task.status = 'unknown'
    task.fingerprint = hash(stable({ operation: task.operation, ...task.payload }))
    const wasRunning = !!taskRule(task).working
    if (wasRunning) Object.assign(task, { status: 'unknown', message: '上次任务尚未确认，请查询原任务' })
    kindOf(kinds, task).repair?.(task, wasRunning)
  }
  return state
}
