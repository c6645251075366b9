const GB = 2 ** 30
const RESERVE = GB / 2
const FIRST = 25 * GB // of a pack of which nothing is there yet

export interface Missing {
  size: number
  loaded: number // bytes of it that are there
  unpackedBytes?: number // of an archive
}

/** Free bytes that it takes to get what is missing: an archive stays until all of its content is there. */
export function roomFor(missing: Missing[], isFirst: boolean): number {
  if (!missing.length) return 0
  let kept = 0
  let most = 0
  for (const { size, loaded, unpackedBytes } of missing) {
    most = Math.max(most, kept + size - loaded + (unpackedBytes ?? 0))
    kept += (unpackedBytes ?? size) - loaded
  }
  return Math.max(most + RESERVE, isFirst ? FIRST : 0)
}

export function assertRoom(needed: number, free: number): void {
  if (free >= needed) return
  const amount = Math.ceil(needed / GB)
  throw new Error(`目标磁盘空间不足，安装还需约 ${amount} GB 可用空间，请清理磁盘或更换资源目录`)
}
