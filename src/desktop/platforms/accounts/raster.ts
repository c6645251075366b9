// Pictures from elsewhere: what they are and how large, by their first bytes, before anything opens them.

export type RasterKind = 'png' | 'jpeg' | 'webp' | 'gif'

/**
 * The largest side allowed, itself included: 4096 passes, 4097 doesn't.
 */
const SIDE = 4096

export function rasterKind(bytes: Buffer): RasterKind | undefined {
  if (bytes.subarray(0, 8).equals(Buffer.from('\x89PNG\r\n\x1a\n', 'latin1'))) return 'png'
  if (bytes.subarray(0, 3).equals(Buffer.from([0xff, 0xd8, 0xff]))) return 'jpeg'
  const text = bytes.toString('latin1', 0, 12)
  // The text is the first twelve bytes: 'RIFF', four bytes of length, 'WEBP'. Hence the test at
  // both ends.
  if (text.startsWith('RIFF') && text.endsWith('WEBP')) return 'webp'
  return /^GIF8[79]a/.test(text) ? 'gif' : undefined
}

/** Whether the picture says of itself that it is small enough to be opened. */
export function isBounded(bytes: Buffer): boolean {
  const kind = rasterKind(bytes)
  if (!kind) return false
  try {
    const sides = sizes[kind](bytes)
    return sides?.every(side => side >= 1 && side <= SIDE) === true
  } catch {
    return false // cut off
  }
}

const sizes: Record<RasterKind, (bytes: Buffer) => [width: number, height: number] | undefined> = {
  png: bytes => [bytes.readUInt32BE(16), bytes.readUInt32BE(20)],
  gif: bytes => [bytes.readUInt16LE(6), bytes.readUInt16LE(8)],
  jpeg(bytes) {
    // Goes from segment to segment. The length counts its own two bytes but not the marker's two:
    // at 2 with length 16, the next segment is at 20.
    for (let at = 2; bytes[at] === 0xff; at += 2 + bytes.readUInt16BE(at + 2)) {
      while (bytes[at + 1] === 0xff) at++ // filling
      const marker = bytes[at + 1]!
      // These three lie in the range of the frame markers but carry no picture size.
      const frame = marker >= 0xc0 && marker <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(marker)
      // The height is stored before the width.
      if (frame) return [bytes.readUInt16BE(at + 7), bytes.readUInt16BE(at + 5)]
    }
    return undefined
  },
  webp(bytes) {
    const chunk = bytes.toString('latin1', 12, 16)
    // Stored as one less than the side: 799 means 800.
    if (chunk === 'VP8X') return [bytes.readUIntLE(24, 3) + 1, bytes.readUIntLE(27, 3) + 1]
    if (chunk === 'VP8 ') return [bytes.readUInt16LE(26) & 0x3fff, bytes.readUInt16LE(28) & 0x3fff]
    if (chunk !== 'VP8L') return undefined
    const bits = bytes.readUInt32LE(21)
    return [(bits & 0x3fff) + 1, ((bits >> 14) & 0x3fff) + 1]
  },
}
