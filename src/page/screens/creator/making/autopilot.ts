import { isUsersOwn } from '../../../../shared/creation/autopilot.ts'
import { taskRule } from '../../../../shared/tasks/status.ts'
import type { TaskView } from '../../../../shared/tasks/task.ts'
import { vocaretLocal } from '../../../state/store.ts'
import type { CreatorDraft } from '../../../state/types.ts'
import { save } from '../draft.ts'
import { session } from '../session.ts'
import { creator, isShown, liveTasks, redrawBackground } from '../state.ts'
import { autopilotBusy } from './follow.ts'
import { ownerOf } from './records.ts'

/** Where a creation stands that makes itself. */
const STEPS: Record<string, CreatorDraft['step']> = { writing: 0, speech: 0, rendering: 2, complete: 2 }

/**
 * Takes into a draft what one-click creation has got done, so that the user can go on from there by hand. Once they have,
 * the draft is theirs.
 */
function take(choices: Partial<CreatorDraft>, task: TaskView<'autopilot'>) {
  const { id, script, renderId, stage = '', status } = task
  if (choices.autopilotTaken || isUsersOwn(choices.script, task)) return
  const isRewritten = !!script && !!choices.script && choices.script !== script
  Object.assign(choices, {
    autopilotId: id,
    autopilotTaken: status === 'succeeded',
    step: status === 'succeeded' ? 2 : (STEPS[stage] ?? 1),
    ...(isRewritten && { previousScript: choices.script }),
    ...(script && { script }),
    ...(renderId && { planId: renderId }),
  })
}

const isAutopilot = (task: TaskView): task is TaskView<'autopilot'> => task.operation === 'autopilot'

/** Makes up for events that the page has missed. */
export function catchUp(owner: string): void {
  const choices = vocaretLocal.state.creatorDrafts[owner]
  const task = liveTasks().find(task => isAutopilot(task) && ownerOf(task) === owner && !task.detached)
  if (choices && task && isAutopilot(task)) take(choices, task)
}

export function followAutopilot(task: TaskView): void {
  const owner = ownerOf(task)
  const choices = vocaretLocal.state.creatorDrafts[owner]
  if (!isAutopilot(task) || !choices) return
  const { id, status, message = '' } = task
  const before = JSON.stringify(choices)
  take(choices, task)
  if (JSON.stringify(choices) !== before) save(owner)

  const own = creator.sessions.get(owner)
  if (taskRule(task).ended || status === 'unknown') {
    creator.sessions.delete(owner) // the tasks tell what there is now
    if (isShown(owner) && status !== 'succeeded') session().error ||= message
  } else if (own?.activeTaskId === id) own.busy = autopilotBusy(task)
  if (isShown(owner)) redrawBackground()
}
