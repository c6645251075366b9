import type { BillingCapability } from '../../shared/account/billing.ts'
import type { Task } from '../../shared/tasks/task.ts'
import type { ChargedRecord } from '../models/scope.ts'
import type { Engine } from './engine.ts'

// Analyses that are charged and recovered like tasks without being any: batches of materials, and published works.

/** What a vision model saw in a published work. */
export interface WorkAnalysis {
  title: string
  description: string
  category: string
  tags: string[]
  size: number
  mtime: number
  mode: 'local' | 'cloud'
  input: 'keyframes'
  duration: number // seconds
}

export interface AnalysisRecord extends ChargedRecord {
  operation: 'image' | 'video'
  status?: string
  localBilling?: Task['localBilling']
  leftToCloud?: boolean
  localPartial?: boolean // some materials of the batch are still to be analysed
  analysisResult?: WorkAnalysis
}

export interface AnalysisKind {
  capability(): BillingCapability
  complete(engine: Engine, record: AnalysisRecord): boolean
}

export type AnalysisKinds = { [O in AnalysisRecord['operation']]?: AnalysisKind }

function complete({ state }: Engine, { id, status, payload, analysisResult }: AnalysisRecord): boolean {
  if (status === 'succeeded' && analysisResult?.description?.trim()) return true
  const members = Object.keys(payload.assetUnits ?? {}).map(key =>
    state.materials.find(material => material.id === key),
  )
  return (
    members.length > 0 &&
    members.every(one => one?.billingId === id && one.analysisStatus === 'success' && !!one.description?.trim())
  )
}

export const analysisKinds: Required<AnalysisKinds> = {
  image: { capability: () => 'IMAGE_UNDERSTAND', complete },
  video: { capability: () => 'VIDEO_UNDERSTAND', complete },
}
