import type { Task } from '../../shared/tasks/task.ts'
import type { Engine } from '../tasks/engine.ts'
import { awake } from '../tasks/resting.ts'

/**
 * Finds the ids of a registry that a value names: as a whole text, as a key, or in a media address. The registry is any
 * record with the ids as its keys.
 */
export function references(value: unknown, registry: object, found = new Set<string>()): Set<string> {
  if (typeof value === 'string') {
    if (Object.hasOwn(registry, value)) found.add(value)
    const id = value.includes(PATH) && mediaId(value)
    if (id && Object.hasOwn(registry, id)) found.add(id)
  } else if (Array.isArray(value)) for (const element of value) references(element, registry, found)
  else if (value && typeof value === 'object')
    for (const [key, member] of Object.entries(value)) {
      if (Object.hasOwn(registry, key)) found.add(key)
      references(member, registry, found)
    }
  return found
}

/** What tasks name. Those at rest are read only for what nothing else has named. */
export function referencesOfTasks(
  tasks: Task[],
  registry: object,
  naming: Engine['naming'],
  found = new Set<string>(),
): Set<string> {
  references(awake(tasks), registry, found)
  const missing = new Set(Object.keys(registry).filter(id => !found.has(id)))
  for (const task of naming(tasks, missing))
    for (const id of references(task, registry)) {
      found.add(id)
      missing.delete(id)
    }
  return found
}

const PATH = '/media/'

function mediaId(address: string): string | undefined {
  const [id] = address.slice(address.indexOf(PATH) + PATH.length).split(/[?#/]/, 1)
  try {
    return decodeURIComponent(id!)
  } catch {
    return undefined
  }
}
