// Tells whether a record still is what it was. Thousands are asked at every save; to write them out and compare the texts
// would take several times as long.

const [RECORD, LIST, END] = [Symbol('record'), Symbol('list'), Symbol('end')]

/** Nothing in it can be changed any more: whoever tries fails, where the change would be forgotten otherwise. */
export function frozen<T>(value: T): T {
  if (typeof value === 'object' && value !== null && !Object.isFrozen(value))
    for (const member of Object.values(Object.freeze(value))) frozen(member)
  return value
}

/** All keys and values of a record, one after the other. Members that only ever are replaced stand there as they are. */
export function fold(value: unknown, replaced: readonly string[] = [], into?: unknown[]): unknown[] {
  if (!into) return typeof value === 'string' ? [value] : fold(value, replaced, []) // thousands are names of files
  if (typeof value !== 'object' || value === null) into.push(value)
  else if (Array.isArray(value)) {
    into.push(LIST)
    for (const element of value) fold(element, [], into)
    into.push(END)
  } else {
    into.push(RECORD)
    for (const key in value) {
      into.push(key)
      if (replaced.length && replaced.includes(key)) into.push(frozen(value[key as keyof typeof value]))
      else fold(value[key as keyof typeof value], [], into)
    }
    into.push(END)
  }
  return into
}

export const isAs = (value: unknown, folded: unknown[], replaced: readonly string[] = []): boolean =>
  after(value, folded, 0, replaced) === folded.length

const NONE: readonly string[] = []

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
