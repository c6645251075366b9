// Files that the user has chosen during this visit. The page holds them by addresses of its own, which end with it.

export interface MediaFacts {
  width: number
  height: number
  duration?: number
}

export interface ChosenMedia {
  url: string
  posterURL?: string
}

const PATIENCE = 5000
/**
 * In milliseconds. Running out of this time is no error: the poster is then drawn from whatever
 * frame is there.
 */
const SEEK_PATIENCE = 1500
const POSTER_WIDTH = 640

const kinds = { image: 'img', audio: 'audio' } as const
type Loaded = HTMLImageElement | HTMLMediaElement

const happens = (element: HTMLElement, event: string) =>
  new Promise<void>(done => element.addEventListener(event, () => done(), { once: true }))
const after = (milliseconds: number) => new Promise<void>(done => setTimeout(done, milliseconds))

/** Lets a player of the browser read a file, does something with it, and lets go of it again. */
async function withPlayer<T>(file: File, url: string, use: (player: Loaded) => T | Promise<T>): Promise<T> {
  // Chosen by the first half of the file's type: 'audio/mpeg' gives an audio element, 'image/png'
  // an img, and a missing or other type a video.
  const player = document.createElement(kinds[file.type.split('/')[0] as keyof typeof kinds] ?? 'video') as Loaded
  const isImage = player instanceof HTMLImageElement
  const read = happens(player, isImage ? 'load' : 'loadedmetadata').then(() => true)
  const broken = happens(player, 'error').then(() => {
    throw new Error('无法解码该文件，请检查文件是否完整或重新选择')
  })
  // Set only after both listeners are in place, so neither outcome can be missed.
  player.src = url
  try {
    // The first to settle decides: loading gives true, a decoding error throws, and the timer
    // gives false and so the timeout error.
    if (!(await Promise.race([read, broken, after(PATIENCE).then(() => false)])))
      throw new Error('本地读取超时，请重新选择文件')
    // The await is needed: without it the finally block would take the source away while the
    // poster is still being made.
    return await use(player)
  } finally {
    if (!isImage) player.pause()
    player.removeAttribute('src')
  }
}

function factsOf(player: Loaded): MediaFacts {
  if (player instanceof HTMLImageElement) return { width: player.naturalWidth, height: player.naturalHeight }
  // An audio element has no picture size, so both values become 0.
  const { videoWidth: width = 0, videoHeight: height = 0 } = player as HTMLVideoElement
  return { duration: player.duration, width, height }
}

async function posterOf(video: HTMLVideoElement): Promise<string | undefined> {
  const { duration, videoWidth, videoHeight } = video
  const seeked = happens(video, 'seeked')
  // Goes to 0.15 seconds, or to the middle of a shorter clip: 0.2 seconds long gives 0.1. An
  // unknown or infinite length counts as one second.
  video.currentTime = Math.min(0.15, (Number.isFinite(duration) && duration ? duration : 1) / 2)
  await Promise.race([seeked, after(SEEK_PATIENCE)])
  // Narrow videos are not enlarged: 1920×1080 becomes 640×360, while a width of 320 stays.
  const width = Math.min(POSTER_WIDTH, videoWidth)
  const canvas = Object.assign(document.createElement('canvas'), {
    width,
    height: Math.round((width * videoHeight) / videoWidth),
  })
  canvas.getContext('2d')!.drawImage(video, 0, 0, canvas.width, canvas.height)
  const blob = await new Promise<Blob | null>(done => canvas.toBlob(done, 'image/jpeg', 0.8))
  return blob ? URL.createObjectURL(blob) : undefined
}

export interface Decoded {
  metadata: MediaFacts
  posterURL?: string
}

export const decodeFile = (file: File, url: string): Promise<Decoded> =>
  withPlayer(file, url, async player => {
    const metadata = factsOf(player)
    // A video file can hold no picture; its zero width would break the division in posterOf.
    const hasPicture = file.type.startsWith('video/') && metadata.width > 0
    // Without a poster the video itself is shown.
    const posterURL = hasPicture ? await posterOf(player as HTMLVideoElement).catch(() => undefined) : undefined
    return { metadata, posterURL }
  })

/** SHA-256 of a file's bytes. */
export async function hashOf(file: File): Promise<string> {
  const digest = await crypto.subtle.digest('SHA-256', await file.arrayBuffer())
  // Padding keeps two digits for each byte, 10 becoming '0a', so the result has 64 characters.
  return Array.from(new Uint8Array(digest), byte => byte.toString(16).padStart(2, '0')).join('')
}

export function release({ url, posterURL }: Partial<ChosenMedia>) {
  for (const address of [url, posterURL]) if (address) URL.revokeObjectURL(address)
}

/** What was chosen, by what it belongs to. An entry that is replaced lets go of its file. */
export class MediaMap {
  readonly #entries = new Map<string, ChosenMedia>()

  get(id: string): ChosenMedia | undefined {
    return this.#entries.get(id)
  }

  set(id: string, media: ChosenMedia) {
    const earlier = this.#entries.get(id)
    // Setting the same address again must not revoke it, since the new entry still uses it.
    if (earlier && earlier.url !== media.url) release(earlier)
    this.#entries.set(id, media)
  }

  releaseAll() {
    for (const media of this.#entries.values()) release(media)
    // Emptied as well, so that get can't hand out revoked addresses.
    this.#entries.clear()
  }
}
