import { closeSync, fsyncSync, openSync, renameSync, writeSync } from 'node:fs'
import { open, rename } from 'node:fs/promises'

// A file is flushed before it takes the old one's place: after a power cut either the old or the new text is there.

/** Replaces a file as a whole, readable by its owner only. The content may come in pieces. */
export async function replaceFile(file: string, content: string | Uint8Array | Uint8Array[]): Promise<void> {
  const part = `${file}.tmp`
  const handle = await open(part, 'w', 0o600)
  try {
    for (const piece of Array.isArray(content) ? content : [content]) await handle.writeFile(piece)
    await handle.sync()
  } finally {
    await handle.close()
  }
  await rename(part, file)
}

/** The same for the few places that can't wait. */
export function replaceFileSync(file: string, content: string | Uint8Array): void {
  const part = `${file}.tmp`
  const handle = openSync(part, 'w', 0o600)
  try {
    const bytes = typeof content === 'string' ? Buffer.from(content) : content
    for (let written = 0; written < bytes.length; ) written += writeSync(handle, bytes, written)
    fsyncSync(handle)
  } finally {
    closeSync(handle)
  }
  renameSync(part, file)
}
