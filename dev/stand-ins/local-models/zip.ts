import { crc32, deflateRawSync } from 'node:zlib'

// Writes archives, also those that nobody should open.

export interface ZipEntry {
  name: string
  content?: string | Uint8Array
  /** As Unix systems tell it, links for example. */
  mode?: number
}

const record = (signature: number, ...numbers: [bytes: 2 | 4, value: number][]) => {
  const out = Buffer.alloc(4 + numbers.reduce((length, [bytes]) => length + bytes, 0))
  let at = out.writeUInt32LE(signature)
  for (const [bytes, value] of numbers) at = out.writeUIntLE(value, at, bytes)
  return out
}

export function zip(entries: ZipEntry[]): Buffer {
  const files: Buffer[] = []
  const list: Buffer[] = []
  let place = 0
  for (const { name, content = '', mode = 0o100644 } of entries) {
    const plain = Buffer.from(content as string)
    const packed = deflateRawSync(plain)
    const label = Buffer.from(name)
    const facts: [2 | 4, number][] = [
      ...([20, 1 << 11, 8, 0, 0x21].map(value => [2, value]) as [2, number][]), // names are UTF-8, deflated, 1980
      ...([crc32(plain), packed.length, plain.length].map(value => [4, value]) as [4, number][]),
      ...([label.length, 0].map(value => [2, value]) as [2, number][]),
    ]
    const head = record(0x04034b50, ...facts)
    files.push(head, label, packed)
    list.push(record(0x02014b50, [2, 0x314], ...facts, [2, 0], [2, 0], [2, 0], [4, mode * 2 ** 16], [4, place]), label)
    place += head.length + label.length + packed.length
  }
  const { length } = Buffer.concat(list)
  const end = record(0x06054b50, [4, 0], [2, entries.length], [2, entries.length], [4, length], [4, place], [2, 0])
  return Buffer.concat([...files, ...list, end])
}
