export interface ByteRange {
  start: number
  end: number
}

/** The part of a file of this size that a Range header asks for; nothing where there is no such part. */
export function rangeFor(header: string, size: number): ByteRange | undefined {
  const [, first = '', last = ''] = /^bytes=(\d*)-(\d*)$/i.exec(header.trim()) ?? []
  const [from, to] = [Number(first), Number(last)]
  if (!size || (!first && !last) || !Number.isSafeInteger(from) || !Number.isSafeInteger(to)) return undefined
  if (!first) return to > 0 ? { start: Math.max(0, size - to), end: size - 1 } : undefined
  if (from >= size || (last && to < from)) return undefined
  return { start: from, end: last ? Math.min(to, size - 1) : size - 1 }
}
