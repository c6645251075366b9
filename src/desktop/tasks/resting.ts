import { frozen } from '../../shared/record-changes.ts'
import type { Task, TaskBase, TaskLinks } from '../../shared/tasks/task.ts'
import type { Part } from '../base/files.ts'
import { isDone, kindOf, type TaskKind, type TaskKinds } from './kinds.ts'

// Finished work hardly ever matters again, but all tasks are asked at once what they are. One at rest knows that much, and
// lies in the document until somebody wants more of it, or changes it.

/** What a list tells of finished work, beside its payload. */
const LISTED: (keyof TaskBase | 'operation')[] = [
  'id',
  'operation',
  'status',
  'createdAt',
  'updatedAt',
  'eventSequence',
  'progressAttempt',
  'outputId',
  'media',
  'retryTaskId',
  'detached',
  'aside',
]
const MEMBERS = [...LISTED, 'artifacts', 'artifactOnly', 'billingOwner', 'businessFingerprint']
const LINKS: (keyof TaskLinks)[] = [
  'projectId',
  'creationId',
  'characterId',
  'speechId',
  'mainId',
  'sourceSpeechId',
  'imageTaskId',
  'musicId',
  'segmentOf',
  'localSegmentOf',
  'alignmentParent',
]

/** What a task knows at rest: its own members, then those of its payload. `null` stands for one that it doesn't have. */
export type Known = unknown[]

const askedOf = (kinds: TaskKinds, task: Pick<Task, 'operation'>): string[] => [
  ...LINKS,
  ...(kindOf(kinds, task).told ?? []),
]

/** What a list tells of finished work. */
export function briefOf(kinds: TaskKinds, task: Task): object | undefined {
  const known = restOf(task)?.known ?? knownOf(kinds, task)
  return known && { ...named(LISTED, known), payload: named(askedOf(kinds, task), known, MEMBERS.length) }
}

function named(names: string[], known: Known, from = 0): object {
  const record: Record<string, unknown> = {}
  for (let at = 0; at < names.length; at++) {
    const value = known[from + at]
    if (value != null) record[names[at]!] = value
  }
  return record
}

/** Says what all tasks know: an earlier version may have asked for less. */
export const layoutOf = (kinds: TaskKinds): string =>
  JSON.stringify({ MEMBERS, LINKS, told: Object.entries(kinds).map(([name, kind]) => [name, (kind as TaskKind).told]) })

/** Nothing for a task that stays awake: somebody may have to go on with it, or with its charge. */
export function knownOf(kinds: TaskKinds, task: Task): Known | undefined {
  const { detached, billing, localBilling, payload } = task
  const isCharged = !billing?.pending && (localBilling?.phase ?? 'settled') === 'settled'
  if (!kindOf(kinds, task).told || !isDone(task) || detached || !isCharged) return undefined
  const known = [
    ...MEMBERS.map(name => task[name as keyof Task]),
    ...askedOf(kinds, task).map(name => Reflect.get(payload, name)),
  ]
  return known.includes(null) ? undefined : known
}

/** Where each member stands among what is known. */
type Places = Map<string | symbol, number>
const placed = (names: string[], from = 0): Places => new Map(names.map((name, at) => [name, from + at]))

interface Resting {
  place: Part
  known: Known
  asked: Places
  payload: object
  read(place: Part): Task
  /** As soon as somebody has wanted more than is known. */
  task?: Task
}

const wake = (one: Resting): Task => (one.task ??= one.read(one.place))

/** Tells of a part of the task what is known, and is that part itself once the task is awake. */
const standIn = (part: (task: Task) => object, known: (one: Resting) => Places) =>
  ({
    get(one, name) {
      const at = one.task ? undefined : known(one).get(name)
      return at === undefined ? Reflect.get(part(wake(one)), name) : (frozen(one.known[at]) ?? undefined)
    },
    set: (one, name, value) => Reflect.set(part(wake(one)), name, value),
    has: (one, name) => Reflect.has(part(wake(one)), name),
    deleteProperty: (one, name) => Reflect.deleteProperty(part(wake(one)), name),
    defineProperty: (one, name, descriptor) => Reflect.defineProperty(part(wake(one)), name, descriptor),
    getOwnPropertyDescriptor: (one, name) => Reflect.getOwnPropertyDescriptor(part(wake(one)), name),
    ownKeys: one => Reflect.ownKeys(part(wake(one))),
  }) satisfies ProxyHandler<Resting>

const MEMBER_PLACES = placed(MEMBERS)
const ownMembers = standIn(
  task => task,
  () => MEMBER_PLACES,
)
const members: ProxyHandler<Resting> = {
  ...ownMembers,
  get: (one, name) => (name === 'payload' && !one.task ? one.payload : ownMembers.get(one, name)),
}
const payload: ProxyHandler<Resting> = standIn(
  task => task.payload,
  one => one.asked,
)

const resting = new WeakMap<Task, Resting>()

/** Makes tasks that rest, and are read by `read`. */
export function restingTasks(kinds: TaskKinds, read: (place: Part) => Task): (place: Part, known: Known) => Task {
  const names = new Map<unknown, Places>()
  return (place, known) => {
    const operation = known[MEMBER_PLACES.get('operation')!] as Task['operation']
    if (!names.has(operation)) names.set(operation, placed(askedOf(kinds, { operation }), MEMBERS.length))
    const one: Resting = { place, known, asked: names.get(operation)!, payload: {}, read }
    one.payload = new Proxy(one, payload)
    const task = new Proxy(one, members) as unknown as Task
    resting.set(task, one)
    return task
  }
}

/** What is known of a task at rest, and where it lies; nothing when it is awake. */
export function restOf(task: Task): Pick<Resting, 'place' | 'known'> | undefined {
  const one = resting.get(task)
  return one?.task ? undefined : one
}

/** Those that somebody may have to go on with, and all that have been asked for more than everybody knows. */
export const awake = (tasks: Task[]): Task[] => tasks.filter(task => !restOf(task))

/** The record itself, without what stands for it; nothing while it rests. */
export function recordOf(task: Task): Task | undefined {
  const one = resting.get(task)
  return one ? one.task : task
}
