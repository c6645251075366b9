import { readFile } from 'node:fs/promises'
import { posterFont } from '../composition/document.ts'

// The face of all large type has thousands of letters. Each picture of an artwork is a document of its own and reads its
// face anew, a quarter of a second for all of them, so it gets those that it writes.

const PLAIN = String.fromCharCode(...Array.from({ length: 0x7f - 0x20 }, (_, i) => 0x20 + i))

/** The face of large type for a text, as an address. */
export async function posterFor(text: string): Promise<string> {
  const { default: subset } = await import('subset-font') // a tenth of a second that the application's start is spared
  // Without the other forms of its letters, which would make it four times as large.
  const face = await subset(await readFile(posterFont.file), PLAIN + text, { noLayoutClosure: true })
  return `data:font/ttf;base64,${face.toString('base64')}`
}
