import { creationOf, wholeOf } from '../../shared/tasks/links.ts'
import type { Task, TaskList, TaskView } from '../../shared/tasks/task.ts'
import type { Engine } from '../tasks/engine.ts'
import { kindOf } from '../tasks/kinds.ts'

// The tasks as the page reads them: all once, then what has changed, and a creation whole when it is opened.

/** Which tasks were at work in the last list: their records don't tell that they no longer are. */
const atWork = new WeakMap<Engine, Set<string>>()

/** What has become of the tasks since an earlier list; all of them without one. */
export function taskList(engine: Engine, since?: number): TaskList {
  const { saves: at, inflight } = engine
  const before = atWork.get(engine)
  const isNews = (task: Task) => engine.changedAfter(since!, task) || inflight.has(task.id) || !!before?.has(task.id)
  const all = visible(engine)
  const tasks = (since === undefined ? withoutParts(all) : all.filter(isNews)).map(task => engine.listed(task))
  atWork.set(engine, new Set(inflight.keys()))
  return { at, tasks, ...(since !== undefined && { gone: engine.goneAfter(since) }) }
}

/** The tasks of one creation, with all that they hold. */
export const creationTasks = (engine: Engine, id: string): TaskView[] =>
  visible(engine)
    .filter(({ payload }) => creationOf(payload) === id)
    .map(task => engine.taskView(task))

/** Every task but those of other accounts that only their owner may see. */
const visible = ({ state, kinds, account }: Engine): Task[] =>
  state.tasks.filter(task => !kindOf(kinds, task).refusal || !account || task.billingOwner === account.user?.id)

/** Nobody asks for the parts of what is finished. */
function withoutParts(tasks: Task[]): Task[] {
  const finished = new Set(tasks.flatMap(({ id, status }) => (status === 'succeeded' ? id : [])))
  return tasks.filter(task => !finished.has(wholeOf(task)!))
}
