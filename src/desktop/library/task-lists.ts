import { creationOf, wholeOf } from '../../shared/tasks/links.ts'
import type { Task, TaskList, TaskView } from '../../shared/tasks/task.ts'
import { type Engine, isInternal } from '../tasks/engine.ts'
import { kindOf } from '../tasks/kinds.ts'
import { awake, briefOf } from '../tasks/resting.ts'

// The tasks as the page reads them: all once, then what has changed, and a creation whole when it is opened.

/** Which tasks were at work in the last list: their records don't tell that they no longer are. */
const atWork = new WeakMap<Engine, Set<string>>()

/** What has become of the tasks since an earlier list; all of them without one. */
export function taskList(engine: Engine, since?: number): TaskList {
  const { saves: at, inflight } = engine
  const before = atWork.get(engine)
  atWork.set(engine, new Set(inflight.keys()))
  if (since === undefined) return { at, tasks: tasksInBrief(engine) }
  const isNews = (task: Task) => engine.changedAfter(since, task) || inflight.has(task.id) || !!before?.has(task.id)
  const tasks = visible(engine).filter(isNews)
  return { at, tasks: tasks.map(task => engine.listed(task)), gone: engine.goneAfter(since) }
}

/** All tasks, or some, as a first list tells them. */
export const tasksInBrief = (engine: Engine, wanted = (_: Task) => true): TaskView[] =>
  withoutParts(visible(engine).filter(wanted)).map(task => inBrief(engine, task))

/**
 * Of finished work a list says what the list of creations shows; the rest comes when its creation is opened. What stands alone
 * is whole: there is none.
 */
function inBrief(engine: Engine, task: Task): TaskView {
  const { operation, status, payload } = task
  const isAlone = operation === 'speech' && payload.alone
  const told = status === 'succeeded' && !isAlone && briefOf(engine.kinds, task)
  if (!told) return engine.listed(task)
  const { outputId, artifacts } = task
  const urlOf = (id?: string) => id && engine.url(id)
  const shown = { internal: isInternal(task), url: urlOf(outputId), artifactURLs: { cover: urlOf(artifacts?.cover) } }
  return { ...told, ...shown } as unknown as TaskView
}

/** The tasks of one creation, with all that they hold. */
export const creationTasks = (engine: Engine, id: string): TaskView[] =>
  visible(engine)
    .filter(({ payload }) => creationOf(payload) === id)
    .map(task => engine.taskView(task))

/** The creations whose video shows a material. Only plans that insert it are read. */
export function creationsShowing(engine: Engine, materialId: string): string[] {
  const renders = visible(engine).filter(task => task.operation === 'render')
  const inserted = new Set([`"materialId": "${materialId}"`]) // as the document is written
  const showing = [...awake(renders), ...engine.naming(renders, inserted)].filter(task =>
    (task as Task<'render'>).plan?.inserts.some(insert => insert.materialId === materialId),
  )
  return [...new Set(showing.map(({ payload }) => creationOf(payload)))]
}

/** Every task but those of other accounts that only their owner may see. */
const visible = ({ state, kinds, account }: Engine): Task[] =>
  state.tasks.filter(task => !kindOf(kinds, task).refusal || !account || task.billingOwner === account.user?.id)

/** Nobody asks for the parts of what is finished. */
function withoutParts(tasks: Task[]): Task[] {
  const finished = new Set(tasks.flatMap(({ id, status }) => (status === 'succeeded' ? id : [])))
  return tasks.filter(task => !finished.has(wholeOf(task)!))
}
