import { hasMedia } from '../narration/outputs.ts'
import type { TaskKind } from '../tasks/kinds.ts'
import { renderDerived } from './planning/plan-operations.ts'

const CAPTURING = ['capture', 'encoding', 'assemble', 'checking']

export const renderKind: TaskKind<'render'> = {
  capability: ({ generatedMotion }) => (generatedMotion ? 'MOTION' : 'STORYBOARD'),
  resume: renderDerived,
  recoverable({ payload, status, storyboardChunks, plan, renderIntent, stage }, active) {
    if (payload.executionMode === 'local') return active
    if (storyboardChunks) return ['interrupted', 'unknown', 'running'].includes(status)
    const wanted = renderIntent === 'render' || CAPTURING.includes(stage!)
    return ['interrupted', 'unknown'].includes(status) && !!plan && wanted
  },
  complete: (engine, task) => (task.status === 'planned' ? (task.plan?.duration ?? 0) > 0 : hasMedia(engine, task)),
}
