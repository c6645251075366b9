// Tells whether a record still is what it was. Thousands are asked at every save; to write them out and compare the texts
// would take several times as long.

const [RECORD, LIST, END] = [Symbol('record'), Symbol('list'), Symbol('end')]
const NONE: readonly string[] = []

/** Nothing in it can be changed any more: whoever tries fails, where the change would be forgotten otherwise. */
export function frozen<T>(value: T): T {
  if (typeof value === 'object' && value !== null && !Object.isFrozen(value))
    for (const member of Object.values(Object.freeze(value))) frozen(member)
  return value
}

/** What a record was. A text is itself: thousands are names of files. */
export type Folded = string | unknown[]

/** All keys and values of a record, one after the other. Members that only ever are replaced stand there as they are. */
export const fold = (value: unknown, replaced: readonly string[] = []): Folded =>
  typeof value === 'string' ? value : foldInto([], value, replaced)

function foldInto(into: unknown[], value: unknown, replaced: readonly string[]): unknown[] {
  if (typeof value !== 'object' || value === null) into.push(value)
  else if (Array.isArray(value)) {
    into.push(LIST)
    for (const element of value) foldInto(into, element, NONE)
    into.push(END)
  } else {
    into.push(RECORD)
    for (const key in value) {
      into.push(key)
      if (replaced.length && replaced.includes(key)) into.push(frozen(value[key as keyof typeof value]))
      else foldInto(into, value[key as keyof typeof value], NONE)
    }
    into.push(END)
  }
  return into
}

export const isAs = (value: unknown, folded: Folded, replaced: readonly string[] = []): boolean =>
  typeof folded === 'string' ? value === folded : after(value, folded, 0, replaced) === folded.length

/** The place after a value that begins at this one; 0 when there is another. */
function after(value: unknown, folded: unknown[], at: number, replaced = NONE): number {
  if (typeof value !== 'object' || value === null) return value === folded[at] ? at + 1 : 0
  let next = at + 1
  if (Array.isArray(value)) {
    if (folded[at] !== LIST) return 0
    for (const element of value) {
      next = after(element, folded, next)
      if (!next) return 0
    }
  } else {
    if (folded[at] !== RECORD) return 0
    for (const key in value) {
      if (folded[next++] !== key) return 0
      const member = value[key as keyof typeof value]
      if (!replaced.length || !replaced.includes(key)) next = after(member, folded, next)
      else next = member === folded[next] ? next + 1 : 0
      if (!next) return 0
    }
  }
  return folded[next] === END ? next + 1 : 0
}
