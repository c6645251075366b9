/*
 * Takes a chosen file into the bench: its name goes into the draft, its object URL and state into
 * the media. A table says for each kind which file type fits, where the name is kept and what else
 * changes. Registration draws the page twice, first with 'checking' and, once decoding has ended,
 * with 'ready' or 'failed'.
 */
import type { Workbench } from '../bench.ts'
import type { MediaKind, WorkbenchDraft } from '../draft.ts'
import { decodeFile, release } from '../media-files.ts'

// A file for each part of a creation, chosen for this visit.

interface Kind {
  /**
   * The start of the MIME type; an empty string fits every file, as with the background.
   */
  type: string
  name?: keyof WorkbenchDraft
  /** What else follows from choosing one. */
  chosen?: (bench: Workbench, file: File, url: string) => void
}

/**
 * Answers a handler bound to one kind, so that choosing a file also switches its part on.
 */
const enabled =
  (kind: 'music' | 'intro' | 'insert' | 'ending') =>
  ({ draft }: Workbench) => {
    draft[`${kind}Enabled`] = true
  }

export const mediaKinds: Record<MediaKind, Kind> = {
  video: {
    type: 'video/',
    name: 'localVideoName',
    chosen(bench, _, url) {
      bench.session.person.videoSource = 'local'
      bench.personVideoURL = url
    },
  },
  voice: { type: 'audio/', name: 'voiceSampleName' },
  background: {
    type: '',
    name: 'backgroundName',
    chosen({ draft }, { type }) {
      if (draft.background === 'original') draft.background = type.startsWith('video/') ? 'video' : 'image'
    },
  },
  music: { type: 'audio/', name: 'musicName', chosen: enabled('music') },
  intro: { type: 'video/', name: 'introName', chosen: enabled('intro') },
  insert: { type: 'video/', name: 'insertName', chosen: enabled('insert') },
  ending: { type: 'video/', name: 'endingName', chosen: enabled('ending') },
  logo: { type: 'image/' },
}

const isClip = (kind: MediaKind) => mediaKinds[kind].type === 'video/'

export async function registerMedia(bench: Workbench, kind: MediaKind, file: File): Promise<void> {
  const { media, draft } = bench
  const { type, name, chosen } = mediaKinds[kind]
  // The old entry is handed over before it is overwritten, while its URL can still be reached.
  release(media[kind] ?? {})
  const url = URL.createObjectURL(file)
  media[kind] = { url, state: 'checking' }
  if (name) Object.assign(draft, { [name]: file.name })
  chosen?.(bench, file, url)
  bench.persistDraft()
  bench.render()
  const isPlayable = file.size > 0 && file.type.startsWith(type)
  const decoded = isPlayable ? await decodeFile(file, url).catch(() => undefined) : undefined
  // The poster is not kept in the entry, so its URL is released even if the file has been replaced
  // by now.
  release({ posterURL: decoded?.posterURL })
  // Another file may have been chosen meanwhile.
  if (media[kind]?.url !== url) return
  media[kind] = decoded
    ? { url, state: 'ready', metadata: decoded.metadata, ...(isClip(kind) && { understanding: 'pending' }) }
    : { url, state: 'failed' }
  bench.render()
}
