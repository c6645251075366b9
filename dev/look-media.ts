import { execFileSync } from 'node:child_process'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { ffmpeg } from '../src/desktop/base/media.ts'
import { shipped } from '../src/desktop/base/resources.ts'
import { wholeIn } from '../src/desktop/narration/talk/talk-visual.ts'

// Stand-ins for a talk and for materials.

const address = (width: number, height: number, shapes: string) =>
  `data:image/svg+xml;charset=utf-8,${encodeURIComponent(
    `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}" viewBox="0 0 ${width} ${height}">${shapes}</svg>`,
  )}`

/** The usual presenter elsewhere: so many times as large, with the middle of the face there, in fractions. */
export interface Seated {
  times: number
  x: number
  y: number
}

/** A picture of a shipped presenter in a bright or a dark room, in the shape of the frame as talks are made. */
export function talkPicture(
  folder: string,
  { width, height, bright, seated }: { width: number; height: number; bright?: boolean; seated?: Seated },
): string {
  const place = seated ? `-${Object.values(seated).join('-')}` : ''
  const name = `talk-${width}x${height}-${bright ? 'bright' : 'dark'}${place}.jpg`
  const file = join(folder, name)
  if (existsSync(file)) return name
  const filter = wholeIn({ width, height }, { width: 1080, height: 1920 })
  const video = shipped('characters', `${bright ? 'ruoxi' : 'jingxing'}.mp4`)
  const { times, x, y } = seated ?? { times: 1, x: 0.5, y: 0.41 }
  const [left, top] = [x * width - 0.5 * times * width, y * height - 0.41 * times * height].map(Math.round)
  const moved = `,split[c][d];[c]boxblur=40:2[under];[d]scale=${Math.round(times * width)}:-2[over];[under][over]overlay=${left}:${top}`
  const picture = seated ? filter + moved : filter
  execFileSync(ffmpeg, ['-v', 'error', '-y', '-ss', '0.2', '-i', video, '-vf', picture, '-frames:v', '1', file])
  return name
}

/** Materials of the shapes that users bring: a product on white, a screen, a tall photo. */
export const MATERIALS = {
  product: address(
    1200,
    1200,
    `<rect width="1200" height="1200" fill="#fff"/><rect x="330" y="300" width="440" height="560" rx="60" fill="#3f6b5c"/><path d="M770 420h90a90 90 0 0 1 90 90v90a90 90 0 0 1-90 90h-90" fill="none" stroke="#3f6b5c" stroke-width="52"/><rect x="330" y="440" width="440" height="150" fill="#e9d8a6"/>`,
  ),
  screen: address(
    1600,
    900,
    `<rect width="1600" height="900" fill="#f2f4f7"/><rect width="300" height="900" fill="#1f2a37"/><g fill="#fff"><rect x="350" y="60" width="560" height="340" rx="18"/><rect x="960" y="60" width="580" height="340" rx="18"/><rect x="350" y="450" width="1190" height="390" rx="18"/></g><path d="M400 760l180-120 170 60 200-170 190 90 300-190" fill="none" stroke="#3b82f6" stroke-width="14"/><rect x="400" y="110" width="220" height="34" fill="#9aa5b1"/><rect x="1010" y="110" width="180" height="34" fill="#9aa5b1"/>`,
  ),
  photo: address(
    900,
    1400,
    `<defs><linearGradient id="s" x2="0" y2="1"><stop stop-color="#f6b26b"/><stop offset="1" stop-color="#7a4b6d"/></linearGradient></defs><rect width="900" height="1400" fill="url(#s)"/><circle cx="620" cy="420" r="130" fill="#ffe9b8"/><path d="M0 1000l300-340 220 250 160-160 220 250v400H0Z" fill="#2f3b52"/>`,
  ),
}
