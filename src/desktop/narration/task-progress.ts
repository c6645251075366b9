import type { Character } from '../../shared/library/library.ts'
import type { Task, TimeEstimate } from '../../shared/tasks/task.ts'

// What the page shows of work at a service: how far it is, and how long it may still take.

interface Figures {
  percent?: number | null
  percentage?: number | null
  processed_frames?: number
  total_frames?: number
  queue_position?: number | null
}

/** A service's answer to the question how a task is doing. */
export interface ProgressAnswer extends Figures {
  status?: string
  stage?: string
  phase?: string
  progress_percent?: number | null
  progress?: Figures | null
}

const STAGES: Record<string, string> = {
  queued: 'queued',
  preparing: 'preparing',
  preprocessing: 'preparing',
  loading_model: 'preparing',
  generating: 'generating',
  inference: 'generating',
  encoding: 'checking',
  muxing: 'checking',
  downloading: 'downloading',
}

/** 100 is reached by completion only. */
const clamp = (percent: number) => Math.min(99, Math.max(0, percent))

export function knownPercent(answer: ProgressAnswer): number | null {
  const inner = answer.progress ?? {}
  const percent = answer.progress_percent ?? inner.percent ?? inner.percentage
  if (Number.isFinite(percent)) return clamp(percent!)
  const [processed, total] = [
    answer.processed_frames ?? inner.processed_frames,
    answer.total_frames ?? inner.total_frames,
  ]
  return Number.isFinite(processed) && Number.isFinite(total) && total! > 0 ? clamp((processed! / total!) * 100) : null
}

/** The part of a talk that its estimate looks at. */
type Talk = Pick<Task, 'id' | 'operation' | 'status' | 'createdAt' | 'media' | 'serverResult'> & {
  payload: { speechId?: string; characterId?: string; resolution?: string; aspectRatio?: string }
}

interface Known {
  tasks: Talk[]
  characters: Pick<Character, 'id' | 'width' | 'height'>[]
}

export type ProgressFields = Pick<Task, 'progress' | 'stage' | 'generationStartedAt' | 'estimate' | 'queuePosition'>

export function progressSnapshot(task: Talk, answer: ProgressAnswer, state: Known): ProgressFields {
  const { status = '' } = answer
  const queue = Number(answer.queue_position ?? answer.progress?.queue_position ?? Number.NaN)
  return {
    progress: knownPercent(answer),
    stage:
      status === 'queued' ? 'queued' : (STAGES[answer.stage ?? answer.phase ?? ''] ?? STAGES[status] ?? 'generating'),
    generationStartedAt: task.createdAt,
    estimate: estimateRange(task, state),
    ...(Number.isInteger(queue) && queue >= 0 && { queuePosition: queue }),
  }
}

const RECENT = 20 // tell how quick a service is now

/** How long a talk may take, after the last finished ones of the same resolution and orientation. */
export function estimateRange(task: Talk, state: Known): TimeEstimate | null {
  if (task.operation !== 'talk') return null
  const duration = state.tasks.find(({ id }) => id === task.payload.speechId)?.media?.duration ?? 0
  if (!(duration > 0)) return null
  const kind = ({ payload }: Talk) => payload.resolution ?? 'legacy'
  const rates = state.tasks
    .filter(
      other =>
        other.operation === 'talk' &&
        other.id !== task.id &&
        other.status === 'succeeded' &&
        kind(other) === kind(task) &&
        isLandscape(other, state) === isLandscape(task, state),
    )
    .slice(0, RECENT)
    .map(({ serverResult }) => (serverResult?.generation_seconds ?? 0) / (serverResult?.audio_seconds ?? 0))
    .filter(rate => Number.isFinite(rate) && rate > 0)
  if (!rates.length) return null
  const low = Math.max(1, Math.floor(Math.min(...rates) * duration * 0.75))
  return { low, high: Math.max(low + 5, Math.ceil(Math.max(...rates) * duration * 1.5)), samples: rates.length }
}

function isLandscape({ media, payload }: Talk, { characters }: Known): boolean {
  if (media?.width && media.height) return media.width > media.height
  const [width, height] = (payload.aspectRatio ?? 'source').split(':').map(Number)
  if (width && height) return width > height
  const presenter = characters.find(({ id }) => id === payload.characterId)
  return !!presenter && presenter.width > presenter.height
}
