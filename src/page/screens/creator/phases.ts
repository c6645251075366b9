import type { TaskView } from '../../../shared/tasks/task.ts'
import { activeTask, type CreatorSession } from './state.ts'

// How far the work on a creation is, in words and figures.

const STAGES: Record<string, string> = {
  'speech-planning': '分析语义与表达',
  'speech-segments': '正在分段生成配音',
  'speech-joining': '整理完整配音',
  'talk-segments': '正在分段生成口播',
  'talk-joining': '拼接完整口播',
  preparing: '准备人物画面',
  uploading: '正在上传形象与配音',
  queued: '等待生成',
  generating: '正在生成口播',
  downloading: '正在接收视频',
  checking: '正在检查视频',
  reconnecting: '正在重新连接',
  alignment: '校准字幕时间',
  planning: '安排画面',
  'artwork-design': '制作专属动效',
  'artwork-repair': '调整专属动效',
  'artwork-scene': '制作专属动效',
  'artwork-check': '检查动效画面',
  'artwork-fallback': '整理分镜动效',
  capture: '正在渲染画面',
  encode: '正在编码',
  encoding: '正在编码',
  complete: '已完成',
}
const STATUSES: Record<string, string> = {
  queued: '等待生成',
  downloading: '正在接收视频',
  unknown: '正在重新连接',
  succeeded: '已完成',
}

/** Their message counts the parts. */
const IN_PARTS = ['speech-segments', 'talk-segments']

const STALLED = '较长时间未收到新帧，正在核对原合成进程'
const PATIENCE = 120_000

/** No event tells that events stay away. */
const isStalled = (task: TaskView) =>
  task.renderStalled ||
  (task.operation === 'render' &&
    ['capture', 'encode', 'encoding'].includes(task.stage ?? '') &&
    !!task.lastProgressAt &&
    Date.now() - task.lastProgressAt > PATIENCE)

/** What a task is doing right now, in words. */
export function phaseLabel(task: TaskView): string {
  const { operation, status, stage = '', message } = task
  if (isStalled(task)) return STALLED
  return (
    (IN_PARTS.includes(stage) && message) ||
    STAGES[stage] ||
    STATUSES[status] ||
    (status === 'running' && operation === 'talk' ? '正在生成口播' : '正在处理')
  )
}

/** What a creation is busy with; `first` until the back end has told of it. */
export function phaseOf(own: CreatorSession, first: string): string {
  const task = activeTask(own)
  if (!task) return first
  if (task.operation === 'autopilot')
    return task.status === 'new' ? '排队中，轮到这条时自动开始' : task.message || '正在一键创作'
  return own.autoAttached && task.status === 'unknown' ? '正在重新连接' : phaseLabel(task)
}

/** Whole percents; undefined while nobody can tell. */
export function percentOf(own: CreatorSession): number | undefined {
  const { progress } = activeTask(own) ?? {}
  return Number.isFinite(progress) ? Math.round(progress!) : undefined
}

/** How long it has taken so far. */
export function elapsedLabel(own: CreatorSession): string {
  const task = activeTask(own)
  const started = (task?.operation === 'render' && task.renderAttemptStartedAt) || own.generationStartedAt
  const seconds = Math.max(0, Math.floor((Date.now() - started) / 1000))
  return `本次处理 ${seconds >= 60 ? `${Math.floor(seconds / 60)}分` : ''}${seconds % 60}秒`
}

/** How long earlier videos of this kind took, when there are enough to go by. */
export function estimateLabel(own: CreatorSession): string {
  const { estimate } = activeTask(own) ?? {}
  return estimate && estimate.samples >= 3
    ? `通常需要 ${estimate.low}–${estimate.high} 秒（根据最近 ${estimate.samples} 条同类视频）`
    : ''
}
