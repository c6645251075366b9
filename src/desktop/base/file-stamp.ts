import { type BigIntStats, lstatSync } from 'node:fs'

/** A number while that is exact; on Windows these can be longer than numbers are. */
export type FileId = number | string

/** Which file it is, and since when it holds what it holds. Times are milliseconds with their fraction. */
export interface FileStamp {
  device: FileId // a Mac may give its disks other numbers when it starts, so nothing that is kept is known by it
  inode: FileId
  size: number
  mtime: number
  ctime: number
}

const fileId = (id: bigint): FileId => (id <= Number.MAX_SAFE_INTEGER ? Number(id) : String(id))
const milliseconds = (time: bigint) => Number(time / 1_000_000_000n) * 1000 + Number(time % 1_000_000_000n) / 1e6

export const stampOf = ({ dev, ino, size, mtimeNs, ctimeNs }: BigIntStats): FileStamp => ({
  device: fileId(dev),
  inode: fileId(ino),
  size: Number(size),
  mtime: milliseconds(mtimeNs),
  ctime: milliseconds(ctimeNs),
})

/** The stamp of a regular file, not of one that a link points to. Nothing where there is none. */
export function fileStamp(file: string): FileStamp | undefined {
  const info = lstatSync(file, { bigint: true, throwIfNoEntry: false })
  return info?.isFile() ? stampOf(info) : undefined
}

type Identity = Pick<FileStamp, 'inode' | 'size' | 'mtime'>

/** The same file of a disk with the same content. Links and renames change only `ctime`, which doesn't count here. */
export const sameFile = (one: Identity, other: Identity | undefined): boolean =>
  !!other && (['inode', 'size', 'mtime'] as const).every(key => one[key] === other[key])

export const stampText = ({ inode, size, mtime, ctime }: FileStamp): string => [inode, size, mtime, ctime].join(':')
