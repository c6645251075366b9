import { scopes } from './file-input.ts'

// Which files were chosen in the page, by us or by hand. The page's own uploader may empty an input at once, so what was
// chosen is noted before anybody hears of it; also in shadow roots, out of which such an event never comes.

/** A file as it was chosen: nothing of what it holds. */
export interface FileReceipt {
  /** Of the delivery for which it is noted. */
  id: string
  name: string
  size: number
  lastModified: number
}
export type FileKind = 'video' | 'image'
export type FileReceipts = Partial<Record<FileKind, FileReceipt | null>>

interface Guard {
  id: string
  receipts: FileReceipts
  heard: WeakSet<ParentNode>
}

declare global {
  var __kestoFiles: Guard | undefined
}

const VIDEO = /video|\.(mp4|mov|webm|mkv|avi)\b/i
const IMAGE = /image|\.(png|jpe?g|webp)\b/i

function kindOf({ accept, files }: HTMLInputElement): FileKind | undefined {
  const said = accept || files?.[0]?.type || files?.[0]?.name || ''
  return VIDEO.test(said) ? 'video' : IMAGE.test(said) ? 'image' : undefined
}

function note(event: Event): void {
  const input = event.composedPath()[0]
  const guard = globalThis.__kestoFiles
  const kind = input instanceof HTMLInputElement && input.type === 'file' ? kindOf(input) : undefined
  if (!guard || !kind) return
  const [file, ...more] = (input as HTMLInputElement).files ?? []
  const { name, size, lastModified } = file ?? {}
  guard.receipts[kind] =
    file && !more.length ? { id: guard.id, name: name!, size: size!, lastModified: lastModified! } : null
}

/** What was chosen for a delivery since it was first asked for; for another one everything begins anew. */
export function fileReceipts({ id }: { id: string }): FileReceipts {
  if (globalThis.__kestoFiles?.id !== id) globalThis.__kestoFiles = { id, receipts: {}, heard: new WeakSet() }
  const { heard, receipts } = globalThis.__kestoFiles!
  for (const scope of scopes()) {
    // Noting the same thing twice does no harm.
    if (!heard.has(scope)) scope.addEventListener('change', note, true)
    heard.add(scope)
  }
  return receipts
}

export const videoName = (): string => globalThis.__kestoFiles?.receipts.video?.name ?? ''

/** For a script that is about to post: the video is still the one that was given for this delivery. */
export function assertVideo(expected: FileReceipt, changed: string): void {
  const { video } = fileReceipts(expected)
  if (!video || JSON.stringify(video) !== JSON.stringify(expected)) throw new Error(changed)
}
