import { taskRule } from '../../../../shared/tasks/status.ts'
import type { TaskView } from '../../../../shared/tasks/task.ts'
import { vocaretLocal } from '../../../state/store.ts'
import { vocaretTaskState } from '../../../state/task-state.ts'
import { draft, save } from '../draft.ts'
import { BUSY, needsUser, session, shown, speechMatches, spoken, take, taskMatchesMain } from '../session.ts'
import {
  activeTask,
  type Busy,
  type CreatorSession,
  creator,
  isShown,
  liveTasks,
  messageOf,
  projectOf,
  redrawBackground,
} from '../state.ts'
import { nameJob } from './jobs.ts'
import { isSegment, ownerOf, vocaretCreations } from './records.ts'
import { snapshot } from './snapshot.ts'
import { resultOf } from './work-records.ts'

// Work goes on in the back end, whatever becomes of the page. Its events move the session that shows it, and a session
// that is told anew finds its work again.

/** What a creation is busy with while it makes itself. */
export const autopilotBusy = ({ stage }: TaskView): Busy =>
  stage === 'rendering' ? 'final' : stage === 'talk' ? 'main' : 'voice'

/** From now on the task alone tells how far the creation is, and how it ends. */
export const follow = (own: CreatorSession, { id }: TaskView, busy: Busy): CreatorSession =>
  Object.assign(own, { busy, autoAttached: true, activeTaskId: id, error: '', generationStartedAt: Date.now() })

/** Has the work begun at a service, or in parts that have, or is somebody at it here? */
const hasBegun = (task: TaskView) =>
  task.executing ||
  !!task.remoteId ||
  (task.operation === 'speech' && !!task.segments) ||
  (task.operation === 'talk' && !!task.talkSegments) ||
  (task.operation === 'render' && task.renderIntent === 'render')

/** Finds the work that is under way for the open creation when no call of this page waits for it. */
export function attachPending(): void {
  const own = session()
  const owner = creator.creationId
  if (own.autoAttached) settle(own, owner)
  if (own.busy) return
  const tasks = liveTasks()
  const isGoing = (task?: TaskView) =>
    !!task && !!taskRule(task).open && !task.detached && !vocaretTaskState.attention(task)

  const autopilot = tasks.find(task => task.operation === 'autopilot' && ownerOf(task) === owner && taskRule(task).open)
  if (autopilot && isGoing(autopilot)) {
    follow(own, autopilot, autopilotBusy(autopilot))
    return
  }
  const [wantedSpeech, wantedTalk] = [spoken(), shown(own.speechTaskId)]
  const speech = tasks.find(task => speechMatches(task, wantedSpeech))
  const talk = tasks.find(task => ownerOf(task) === owner && taskMatchesMain(task, wantedTalk))
  const render =
    own.main &&
    vocaretCreations.pendingRender(tasks, { creationId: owner, projectId: projectOf(owner), mainId: own.main.id })
  const going = [speech, talk, render].find(task => isGoing(task) && hasBegun(task!))
  if (!going) return
  follow(own, going, BUSY[going.operation]!)
  if (going !== speech) draft().step = going === talk ? 1 : 2
}

/** Takes an event of the back end into the session of its creation. */
export function followTask(task: TaskView): void {
  const { operation } = task
  const owner = ownerOf(task)
  const own = creator.sessions.get(owner)
  if (!own || !(operation in BUSY) || isSegment(task)) return
  const awaited = own.busy === 'voice' ? 'speech' : own.busy === 'main' ? 'talk' : 'render'
  if (own.busy && !own.autoAttached && operation === awaited && taskRule(task).open) {
    own.activeTaskId = task.id
    if (own.activeJob) {
      nameJob(own.activeJob, task.id)
      own.activeJob.progress = task.progress ?? 0
    }
  }
  if (own.autoAttached && own.activeTaskId === task.id) settle(own, owner)
  if (isShown(owner)) redrawBackground()
}

/** Takes the end of the task that a session follows, if it has come. */
function settle(own: CreatorSession, owner: string): void {
  const task = activeTask(own)
  if (!task || !(task.operation in BUSY)) return
  const done = task.status === 'succeeded'
  if (!done && !needsUser(task)) return
  if (done && owner !== creator.creationId) {
    // Opening it finds the result among the tasks.
    if (task.operation === 'talk') vocaretLocal.state.creatorDrafts[owner]!.step = 0
    creator.sessions.delete(owner)
    save(owner)
    return
  }
  Object.assign(own, { busy: '', autoAttached: false, error: '' })
  if (done) {
    take[task.operation as keyof typeof take](owner, resultOf(task), snapshot())
    if (task.operation === 'talk') draft().step = 0
    save()
  } else {
    const error = messageOf(task, '生成未完成，请查看任务详情')
    Object.assign(own, { error, errorTarget: BUSY[task.operation] })
  }
}
