import { promisify } from 'node:util'
import { inflate } from 'node:zlib'
import type { Rows } from './drawing.ts'

/** The rows of a PNG with eight bits a channel, as the browser's screenshots have them. */
export async function rowsOf(png: Buffer): Promise<Rows> {
  const packed: Buffer[] = []
  let [bytes, length] = [0, 0]
  for (let at = 8; at < png.length; ) {
    const size = png.readUInt32BE(at)
    const kind = png.toString('latin1', at + 4, at + 8)
    const body = png.subarray(at + 8, at + 8 + size)
    if (kind === 'IHDR') {
      bytes = body[9] === 6 ? 4 : 3
      length = body.readUInt32BE(4) * (body.readUInt32BE(0) * bytes + 1)
    }
    if (kind === 'IDAT') packed.push(body)
    at += size + 12
  }
  // In one piece: thousands of small ones would have to be joined.
  return { data: await promisify(inflate)(Buffer.concat(packed), { chunkSize: length + 1 }), bytes }
}
