import { deflateRawSync } from 'node:zlib'
import { endOf, entryOf } from '../../package/zip.ts'

// Small archives, also those that nobody should open.

export interface ZipEntry {
  name: string
  content?: string | Uint8Array
  /** As Unix systems tell it, links for example. */
  mode?: number
}

export function zip(entries: ZipEntry[]): Buffer {
  const files: Buffer[] = []
  const list: Buffer[] = []
  let at = 0
  for (const { name, content = '', mode = 0o100644 } of entries) {
    const plain = Buffer.from(content as string)
    const packed = deflateRawSync(plain)
    const { head, line } = entryOf({ name, mode, plain, packed }, at)
    files.push(head, packed)
    list.push(line)
    at += head.length + packed.length
  }
  return Buffer.concat([...files, ...list, endOf(list, at)])
}
