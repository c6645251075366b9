/**
 * Fills a row of canvases from one video that is never put into the page. Each finished seek draws
 * a picture and asks for the next, so one seek is under way at a time; the strip is returned
 * before anything is drawn.
 */
const PICTURES = 16
const WIDTH = 160 // pixels

/** Pictures of a video side by side, from its beginning to its end; they appear one after the other. */
export function filmStrip(source: string, name: string, failed = () => {}): HTMLElement {
  const strip = document.createElement('div')
  strip.className = 'film'
  strip.role = 'img'
  strip.ariaLabel = name
  const pictures = Array.from({ length: PICTURES }, () => document.createElement('canvas'))
  strip.append(...pictures)

  const video = document.createElement('video')
  let drawn = 0
  const next = () => {
    // Aims at the middle of each sixteenth: in a video of 32 s at 1 s, 3 s and so on to 31 s.
    if (drawn < PICTURES) video.currentTime = ((drawn + 0.5) / PICTURES) * video.duration
    else video.removeAttribute('src')
  }
  video.onloadeddata = next
  video.onseeked = () => {
    const picture = pictures[drawn++]!
    Object.assign(picture, { width: WIDTH, height: (WIDTH * video.videoHeight) / video.videoWidth })
    picture.getContext('2d')!.drawImage(video, 0, 0, picture.width, picture.height)
    next()
  }
  video.onerror = () => strip.isConnected && failed()
  video.muted = true
  video.preload = 'auto'
  video.src = source
  return strip
}
