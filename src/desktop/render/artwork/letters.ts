import { readFileSync } from 'node:fs'
import { posterFont } from '../composition/document.ts'

// The face of all large type has thousands of letters. Each picture of an artwork is a document of its own and reads its
// face anew, a quarter of a second for all of them, so it gets those that it writes.

/** So much of a font says nothing of single letters. */
const WHOLE = ['OS/2', 'gasp', 'head', 'hhea', 'maxp', 'name', 'post', 'prep']
const PLAIN = String.fromCharCode(...Array.from({ length: 0x7f - 0x20 }, (_, i) => 0x20 + i))

const numbers = (bytes: 2 | 4, values: number[]): Buffer => {
  const buffer = Buffer.alloc(bytes * values.length)
  for (const [i, value] of values.entries()) buffer.writeUIntBE(value, bytes * i, bytes)
  return buffer
}

function tablesOf(font: Buffer): Map<string, Buffer> {
  const rows = Array.from({ length: font.readUInt16BE(4) }, (_, i) => 12 + 16 * i)
  return new Map(
    rows.map(row => {
      const from = font.readUInt32BE(row + 8)
      return [font.toString('latin1', row, row + 4), font.subarray(from, from + font.readUInt32BE(row + 12))]
    }),
  )
}

function write(tables: [name: string, table: Buffer][]): Buffer {
  const padded = tables.map(([, table]) => Buffer.concat([table, Buffer.alloc(-table.length & 3)]))
  let at = 12 + 16 * tables.length
  const rows = tables.map(([name, { length }], i) => {
    const row = Buffer.concat([Buffer.from(name), numbers(4, [0, at, length])])
    at += padded[i]!.length
    return row
  })
  return Buffer.concat([numbers(4, [0x10000]), numbers(2, [tables.length, 0, 0, 0]), ...rows, ...padded])
}

/** Which outline a character has; 0 is that of those without one. */
function outlineOf(map: Buffer, character: number): number {
  const at = map.readUInt32BE(8)
  const size = map.readUInt16BE(at + 6)
  for (let end = at + 14; end < at + 14 + size; end += 2) {
    if (character > map.readUInt16BE(end)) continue
    const start = end + 2 + size
    const [first, shift] = [map.readUInt16BE(start), map.readUInt16BE(start + size)]
    const list = start + 2 * size
    const offset = map.readUInt16BE(list)
    if (character < first) return 0
    const found = offset ? map.readUInt16BE(list + offset + 2 * (character - first)) : character
    return found && (found + shift) & 0xffff
  }
  return 0
}

/** Where an outline that is put together from others names them. */
function partsOf(outline: Buffer): number[] {
  if (!outline.length || outline.readInt16BE(0) >= 0) return []
  const parts: number[] = []
  for (let at = 10, goesOn = true; goesOn; ) {
    const flags = outline.readUInt16BE(at)
    parts.push(at + 2)
    at += (flags & 1 ? 8 : 6) + (flags & 8 ? 2 : flags & 0x40 ? 4 : flags & 0x80 ? 8 : 0)
    goesOn = !!(flags & 0x20)
  }
  return parts
}

/** The same font with the letters of a text only. */
export function lettersOf(font: Buffer, text: string): Buffer {
  const tables = tablesOf(font)
  const [map, places, outlines, widths] = ['cmap', 'loca', 'glyf', 'hmtx'].map(name => tables.get(name)!) as Buffer[]
  const characters = [...new Set(text)].map(letter => letter.codePointAt(0)!).sort((a, b) => a - b)
  const known = characters.flatMap(character => {
    const outline = outlineOf(map!, character)
    return outline ? [{ character, outline }] : []
  })
  const kept = [...new Set([0, ...known.map(({ outline }) => outline)])]
  const drawn: Buffer[] = []
  for (const outline of kept) {
    const [from, to] = [places!.readUInt32BE(4 * outline), places!.readUInt32BE(4 * outline + 4)]
    const copy = Buffer.concat([outlines!.subarray(from, to), Buffer.alloc((from - to) & 3)])
    for (const at of partsOf(copy)) {
      const part = copy.readUInt16BE(at)
      if (!kept.includes(part)) kept.push(part)
      copy.writeUInt16BE(kept.indexOf(part), at)
    }
    drawn.push(copy)
  }
  const ends = drawn.map((_, i) => drawn.slice(0, i + 1).reduce((sum, { length }) => sum + length, 0))
  const own: Record<string, Buffer> = Object.fromEntries(WHOLE.map(name => [name, Buffer.from(tables.get(name)!)]))
  const last = own.hhea!.readUInt16BE(34) - 1 // the others are as wide
  own.hhea!.writeUInt16BE(kept.length, 34)
  own.maxp!.writeUInt16BE(kept.length, 4)
  own.glyf = Buffer.concat(drawn)
  own.loca = numbers(4, [0, ...ends])
  own.hmtx = numbers(
    2,
    kept.flatMap(outline => [
      widths!.readUInt16BE(4 * Math.min(outline, last)),
      widths!.readUInt16BE(outline > last ? 4 * (last + 1) + 2 * (outline - last - 1) : 4 * outline + 2),
    ]),
  )
  const groups = known.flatMap(({ character, outline }) => [character, character, kept.indexOf(outline)])
  own.cmap = Buffer.concat([
    numbers(2, [0, 1, 3, 10, 0, 12, 12, 0]),
    numbers(4, [16 + groups.length * 4, 0, known.length, ...groups]),
  ])
  return write(Object.entries(own).sort(([a], [b]) => (a < b ? -1 : 1)))
}

/** The face of large type for a text, as an address. */
export const posterFor = (text: string): string =>
  `data:font/ttf;base64,${lettersOf(readFileSync(posterFont.file), PLAIN + text).toString('base64')}`
