// Texts inside JSON values of any shape, each with the key that it stands under. Items of a list have none.

export function* textsOf(value: unknown, key = ''): Generator<[text: string, key: string]> {
  if (typeof value === 'string') yield [value, key]
  else if (Array.isArray(value)) for (const item of value) yield* textsOf(item)
  else if (value && typeof value === 'object')
    for (const [name, member] of Object.entries(value)) yield* textsOf(member, name)
}

/** The same value with other texts. `finish` sees each object after its texts were replaced. */
export function withTexts<T>(
  value: T,
  replace: (text: string, key: string) => string,
  finish: (object: Record<string, unknown>, before: Record<string, unknown>) => object = object => object,
): T {
  const walk = (part: unknown, key = ''): unknown => {
    if (typeof part === 'string') return replace(part, key)
    if (Array.isArray(part)) return part.map(item => walk(item))
    if (!part || typeof part !== 'object') return part
    const members = Object.entries(part).map(([name, member]) => [name, walk(member, name)])
    return finish(Object.fromEntries(members), part as Record<string, unknown>)
  }
  return walk(value) as T
}
