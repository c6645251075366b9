// Runs in the document's page. Takes the media out of the browser's hands and moves the timeline frame by frame.

export interface Sound {
  file: string
  start: number
  duration: number
  from: number
  volume: number
  fadeIn: number
  fadeOut: number
}

/** Frames from the first until before the end. */
export interface Span {
  first: number
  end: number
}

export interface Film extends Span {
  file: string
  from: number // seconds into the file at its first frame
}

export interface Play {
  width: number
  height: number
  fps: number
  frames: number
  films: Film[]
  sounds: Sound[]
}

export interface Stage extends Play {
  root: HTMLElement
  /** The elements that show only for a time. */
  timed: Map<Element, Span>
  /** The pictures in the place of the videos, in the order of `films`. */
  screens: HTMLImageElement[]
  /** Everything that the timeline ever touches. */
  changed: Set<Element>
  seek(frame: number): void
  /** The elements behind the layers, once they have been read. */
  layers?: HTMLElement[]
}

declare global {
  interface Window {
    stage: Stage
  }
}

/** Before the document's own scripts: a video becomes a picture that is set from outside, a sound is never loaded. */
export function takeMedia(): void {
  if (window !== top) return
  window.requestAnimationFrame = () => 0 // the timeline's own clock stands still
  new MutationObserver(() => {
    for (const video of document.querySelectorAll('video')) {
      const image = document.createElement('img')
      for (const { name, value } of video.attributes) image.setAttribute(name === 'src' ? 'data-file' : name, value)
      image.dataset.film = ''
      video.replaceWith(image)
    }
    for (const audio of document.querySelectorAll<HTMLAudioElement>('audio[src]')) {
      audio.dataset.file = audio.getAttribute('src')!
      audio.removeAttribute('src')
    }
  }).observe(document, { childList: true, subtree: true })
}

/** Once the document has loaded: what it is made of. */
export function openStage(fps: number): Play {
  const root = document.getElementById('root')
  if (!root) throw new Error('the document has no root element')
  const timeline = window.__timelines?.[root.dataset.compositionId ?? '']
  if (!timeline) throw new Error('the document has no timeline')
  const number = (element: HTMLElement, name: string, missing = 0) => Number(element.dataset[name] ?? missing)
  const frames = Math.round(number(root, 'duration') * fps)
  if (!(frames > 0)) throw new Error('the document has no duration')

  const frameAt = (seconds: number) => Math.ceil(seconds * fps - 1e-4)
  const timed = new Map<Element, Span>([[root, { first: 0, end: frames }]])
  const spanOf = (element: Element) => timed.get(element.closest('[data-start]')!)!
  for (const element of root.querySelectorAll<HTMLElement>('[data-start]:not(audio)')) {
    const [start, around] = [number(element, 'start'), spanOf(element.parentElement!)]
    const [first, end] = [frameAt(start), frameAt(start + number(element, 'duration'))]
    timed.set(element, { first: Math.max(first, around.first), end: Math.min(end, around.end) })
  }
  const screens = [...root.querySelectorAll<HTMLImageElement>('img[data-film]')]
  const films = screens.map(screen => {
    const { first, end } = spanOf(screen)
    const late = first - frameAt(number(screen, 'start', first / fps))
    return { file: screen.dataset.file!, from: number(screen, 'mediaStart') + late / fps, first, end }
  })
  const seek = (frame: number) => void timeline.time(frame / fps)

  // Played through once, in order: a step that starts from whatever holds finds what a viewer would see.
  const changed = new Set<Element>()
  const observer = new MutationObserver(() => {})
  observer.observe(root, { subtree: true, attributes: true, characterData: true, childList: true })
  for (let frame = 0; frame < frames; frame++) {
    seek(frame)
    for (const { target } of observer.takeRecords())
      changed.add(target instanceof Element ? target : target.parentElement!)
  }
  observer.disconnect()
  seek(0)

  const sounds = [...root.querySelectorAll<HTMLElement>('audio, img[data-has-audio="true"]')].map(element => ({
    file: element.dataset.file!,
    start: number(element, 'start'),
    duration: number(element, 'duration'),
    from: number(element, 'mediaStart'),
    volume: number(element, 'volume', 1),
    fadeIn: number(element, 'fadeIn'),
    fadeOut: number(element, 'fadeOut'),
  }))
  const [width, height] = [number(root, 'width'), number(root, 'height')]
  const play = { width, height, fps, frames, films, sounds }
  window.stage = { ...play, root, timed, screens, changed, seek }
  return play
}

/** Gives every video the size of its pictures, and waits until everything can be drawn. */
export async function setStage(sizes: { width: number; height: number }[]): Promise<void> {
  const { root, screens } = window.stage
  for (const [index, { width, height }] of sizes.entries())
    screens[index]!.src =
      `data:image/svg+xml,<svg xmlns='http://www.w3.org/2000/svg' width='${width}' height='${height}'/>`
  const missing = (image: HTMLImageElement) => () => {
    throw new Error(`${image.getAttribute('src')} can't be shown`)
  }
  await Promise.all([...document.images].map(image => image.decode().catch(missing(image))))
  await document.fonts.ready
  for (const face of document.fonts) if (face.status === 'error') throw new Error(`the font ${face.family} is missing`)

  // A machine without Chinese letters draws the same empty box for all of them.
  const letter = root.textContent?.match(/\p{Script=Han}/u)?.[0]
  const canvas = new OffscreenCanvas(40, 40).getContext('2d', { willReadFrequently: true })!
  canvas.font = `30px ${getComputedStyle(root).fontFamily}`
  const drawn = (text: string) => {
    canvas.clearRect(0, 0, 40, 40)
    canvas.fillText(text, 2, 32)
    return canvas.getImageData(0, 0, 40, 40).data.join()
  }
  if (letter && drawn(letter) === drawn('\u{10fffd}')) throw new Error('no font on this machine has Chinese letters')
}
