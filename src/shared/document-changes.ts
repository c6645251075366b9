import { type Folded, fold, isAs } from './record-changes.ts'

// A document as records, so that little of it has to be sent and written when little has changed: an element of a list with
// ids is one, and so are an entry of a map and any other member.

type Members = Record<string, unknown>
interface Identified {
  id: string
}

/** A record that has changed, whole; without a value it has gone. */
export type Change = [part: string, id: string, value?: unknown]

const WHOLE = '' // the part of members that are neither list nor map: their names are the ids there
const ORDER = '' // the id under which the ids of a list stand

const isMap = (value: unknown): value is Members => !!value && typeof value === 'object' && !Array.isArray(value)
const isList = (value: unknown): value is Identified[] =>
  Array.isArray(value) && value.every(element => typeof element?.id === 'string' && element.id !== ORDER)

function* recordsOf(document: object): Generator<Change> {
  for (const [name, value] of Object.entries(document))
    if (isList(value)) {
      yield [name, ORDER, value.map(({ id }) => id)]
      for (const element of value) yield [name, element.id, element]
    } else if (isMap(value)) {
      // An entry without a name would be read as an order. It is nobody's: the session has ended below an open dialog.
      for (const id in value) if (id !== ORDER) yield [name, id, value[id]]
    } else yield [WHOLE, name, value]
}

/** Do the elements that were there still come first, as they were? Then their ids say nothing new. */
function isAppended(before: Map<string, unknown>, ids: string[]): boolean {
  const now = new Set(ids)
  return [...before.keys()].filter(id => now.has(id)).every((id, at) => ids[at] === id)
}

/** What a document was, by part and id. */
type Records = Map<string, Map<string, Folded>>

/** Tells what has changed in a document that is changed in place. */
export class DocumentChanges {
  /** What somebody else has of it. */
  #held: Records = new Map()
  /** The ids, by part, of what they have been told since: they have that or the other until it has arrived. */
  #told = new Map<string, Set<string>>()

  /** What differs from that. Once it has got there, `arrived` is called. */
  look(document: object): { changes: Change[]; arrived(): void } {
    const [held, told] = [this.#held, this.#told]
    const now: Records = new Map()
    const changed: Change[] = []
    for (const [part, id, value] of recordsOf(document)) {
      if (value === undefined) continue
      const known = held.get(part)?.get(id)
      const isSame = known !== undefined && isAs(value, known)
      const isOnItsWay = told.get(part)?.has(id)
      if (isOnItsWay || !(isSame || (id === ORDER && known && isAppended(held.get(part)!, value as string[]))))
        changed.push([part, id, value])
      if (!now.has(part)) now.set(part, new Map())
      now.get(part)!.set(id, isSame ? known : fold(value))
    }
    const gone = [held, told].flatMap(before =>
      [...before].flatMap(([part, records]) =>
        [...records.keys()].filter(id => !now.get(part)?.has(id)).map((id): Change => [part, id]),
      ),
    )
    const changes = [...gone, ...changed] // a member may have become one of another kind
    const tell = () => {
      for (const [part, id] of changes) this.#told.set(part, (this.#told.get(part) ?? new Set()).add(id))
    }
    tell()
    return {
      changes,
      arrived: () => {
        if (this.#held !== held) return tell() // they have got another document meanwhile, and this on top of it
        this.#held = now
        this.#told = new Map()
      },
    }
  }
}

/** The document to which the changes lead. */
export function changed<D extends object>(document: D, changes: Change[]): D {
  const members = { ...document } as Members
  const maps = new Set<string>([WHOLE])
  const mapOf = (name: string) => {
    if (name === WHOLE) return members
    if (!maps.has(name) || !members[name]) members[name] = { ...(members[name] as Members) }
    maps.add(name)
    return members[name] as Members
  }
  /** The elements of lists in their order; one that an order names may come after it. */
  const lists = new Map<string, Map<string, unknown>>()
  const listOf = (name: string) => {
    const known = members[name]
    if (!lists.has(name) && isList(known)) lists.set(name, new Map(known.map(element => [element.id, element])))
    return lists.get(name)
  }
  for (const [part, id, value] of changes) {
    const list = part === WHOLE ? undefined : listOf(part)
    if (id === ORDER && value) lists.set(part, new Map((value as string[]).map(id => [id, list?.get(id)])))
    else if (id === ORDER) {
      delete members[part]
      lists.delete(part)
    } else if (list) {
      if (value === undefined) list.delete(id)
      else list.set(id, value)
    } else if (value !== undefined) mapOf(part)[id] = value
    else if (part === WHOLE || members[part]) delete mapOf(part)[id]
  }
  for (const [name, list] of lists) members[name] = [...list.values()].filter(element => element !== undefined)
  return members as D
}
