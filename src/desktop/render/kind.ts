import { cameToNothing } from '../../shared/tasks/local-billing.ts'
import { taskRule } from '../../shared/tasks/status.ts'
import { hasMedia } from '../narration/outputs.ts'
import type { TaskKind } from '../tasks/kinds.ts'
import { renderDerived, retryPlanning } from './operations.ts'

const STALLED_AFTER = 120_000
const CAPTURING = ['capture', 'encoding', 'assemble', 'checking']
/** What the models were asked for its plan, and answered. */
const PLANNED = ['modelRequest', 'modelResponse', 'storyboardChunks', 'localStoryboardChunks'] as const

export const renderKind: TaskKind<'render'> = {
  large: ['plan', 'quality', 'artworkAttempt', 'localArtworkScenes', ...PLANNED],
  told: ['previewSeconds', 'planningRetryOf', 'outputFrame'],
  capability: ({ generatedMotion }) => (generatedMotion ? 'MOTION' : 'STORYBOARD'),
  resume: (engine, task, options) =>
    cameToNothing(task) && !task.plan ? retryPlanning(engine, task.id) : renderDerived(engine, task, options),
  countsAttempts: true,
  recoverable(task, active) {
    if (!taskRule(task).begun) return false
    const { payload, status, storyboardChunks, plan, renderIntent, stage, artworkAttempt } = task
    if (task.localPlanningExhausted || task.retryTaskId) return false // the user decides, or has decided
    if (payload.executionMode === 'local') return active
    if (artworkAttempt?.state === 'submitted' || artworkAttempt?.state === 'unknown') return false // so must a lost answer
    if (storyboardChunks) return ['interrupted', 'unknown', 'running'].includes(status)
    const wanted = renderIntent === 'render' || CAPTURING.includes(stage!)
    return ['interrupted', 'unknown'].includes(status) && !!plan && wanted
  },
  holdsEnough: task => 'plan' in task || !task.planningAttempt,
  isStalled: ({ lastProgressAt }) => !!lastProgressAt && Date.now() - lastProgressAt > STALLED_AFTER,
  repair(task, wasRunning) {
    const { payload } = task
    const hasPlan = 'plan' in task // a start reads none
    if (!hasPlan && task.stage === 'planning')
      task.planningAttempt ??= { state: 'unknown', startedAt: task.updatedAt ?? task.createdAt }
    if (wasRunning)
      Object.assign(task, { status: hasPlan ? 'interrupted' : 'unknown', message: '上次合成已中断，可继续原方案' })
    if (hasPlan) payload.requestedMaterials ??= payload.materials ?? []
  },
  result: ({ plan, quality }) => ({ plan, quality }),
  complete: (engine, task) => (task.status === 'planned' ? (task.plan?.duration ?? 0) > 0 : hasMedia(engine, task)),
}
