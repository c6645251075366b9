import { creationOf, wholeOf } from '../../shared/tasks/links.ts'
import type { Operation, Task, TaskList, TaskView } from '../../shared/tasks/task.ts'
import type { Engine } from '../tasks/engine.ts'
import { kindOf } from '../tasks/kinds.ts'

// The tasks as the page reads them: all once, then what has changed, and a creation whole when it is opened.

/** What a list that tells of everything says of finished work on a creation. What stands alone is whole: no creation is opened for it. */
const TOLD = [
  'id',
  'operation',
  'status',
  'createdAt',
  'updatedAt',
  'eventSequence',
  'progressAttempt',
  'outputId',
  'media',
  'url',
  'artifacts',
  'artifactURLs',
  'retryTaskId',
  'detached',
  'aside',
  'internal',
]
const LINKS = ['projectId', 'creationId', 'segmentOf', 'localSegmentOf', 'alignmentParent']
/** And of what it was asked for. */
const ASKED: { [O in Operation]?: string[] } = {
  speech: [...LINKS, 'text', 'voiceId'],
  talk: [...LINKS, 'characterId', 'speechId', 'quality', 'resolution', 'aspectRatio', 'outputFrame'],
  align: [...LINKS, 'speechId'],
  render: [...LINKS, 'mainId', 'previewSeconds', 'planningRetryOf', 'outputFrame'],
}

/** Which tasks were at work in the last list: their records don't tell that they no longer are. */
const atWork = new WeakMap<Engine, Set<string>>()

/** What has become of the tasks since an earlier list; all of them without one. */
export function taskList(engine: Engine, since?: number): TaskList {
  const { saves: at, inflight } = engine
  const before = atWork.get(engine)
  const isNews = (task: Task) => engine.changedAfter(since!, task) || inflight.has(task.id) || !!before?.has(task.id)
  const all = visible(engine)
  const isFirst = since === undefined
  const tasks = (isFirst ? withoutParts(all) : all.filter(isNews)).map(task => engine.listed(task))
  atWork.set(engine, new Set(inflight.keys()))
  return isFirst ? { at, tasks: tasks.map(inBrief) } : { at, tasks, gone: engine.goneAfter(since) }
}

function inBrief(task: TaskView): TaskView {
  const asked = ASKED[task.operation]
  if (!asked || task.status !== 'succeeded' || 'alone' in task.payload) return task
  return { ...pick(task, TOLD), payload: pick(task.payload, asked) } as unknown as TaskView
}

const pick = (record: object, names: string[]): object =>
  Object.fromEntries(names.map(name => [name, Reflect.get(record, name)]))

/** The tasks of one creation, with all that they hold. */
export const creationTasks = (engine: Engine, id: string): TaskView[] =>
  visible(engine)
    .filter(({ payload }) => creationOf(payload) === id)
    .map(task => engine.taskView(task))

/** The creations whose video shows a material. Only plans that were given it are read. */
export function creationsShowing(engine: Engine, materialId: string): string[] {
  const renders = visible(engine).filter((task): task is Task<'render'> => task.operation === 'render')
  const showing = renders.filter(
    ({ payload, plan }) =>
      payload.materials?.includes(materialId) && plan?.inserts.some(insert => insert.materialId === materialId),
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
