import { existsSync } from 'node:fs'
import { mkdir, mkdtemp, rename, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { chromium } from 'playwright-core'
import { command, ffmpeg } from '../../src/desktop/base/media.ts'
import { findHeadlessBrowser } from '../../src/desktop/browser/find-browser.ts'

// The pictures, films and sounds that the stand-in back end speaks of, drawn once and kept in `build`.

const root = fileURLToPath(new URL('../..', import.meta.url))
const drawings = new URL('pictures.svg', import.meta.url)

const PICTURES = {
  xiaoman: 'florist',
  window: 'window',
  tea: 'tea',
  trim: 'trim',
  vase: 'vase',
  fruit: 'fruit',
  bouquet: 'bouquet',
  finished: 'finished',
}
const FILMS = ['xiaoman', 'window', 'tea', 'trim', 'finished', 'tea-wide', 'finished-wide']

const chord = (...tones: number[]) => `(${tones.map(tone => `sin(2*PI*${tone}*t)`).join('+')})*0.08*exp(-mod(t,1.5))`
const murmur = (tone: number) => `0.3*sin(2*PI*${tone}*t+4*sin(2*PI*0.8*t))*abs(sin(2*PI*2.2*t))`
const SOUNDS = {
  narration: [murmur(210), 38],
  'voice-morning': [murmur(230), 6],
  'voice-calm': [murmur(120), 6],
  'voice-story': [murmur(190), 6],
  'voice-user-xiaoman': [murmur(215), 6],
  'music-sunny': [chord(262, 330, 392), 12],
  'music-breeze': [chord(220, 262, 330), 12],
  song: [chord(294, 370, 440), 12],
  'sfx-soft': [chord(880, 1320), 0.4],
} as const

const run = (...args: string[]) => command(ffmpeg, ['-v', 'error', '-y', ...args])
const sound = (wave: string, seconds: number) => [
  '-f',
  'lavfi',
  '-i',
  `aevalsrc=${wave.replaceAll(',', '\\,')}:d=${seconds}`,
]

/** Answers the folder with all of them. */
export async function demoMedia(): Promise<string> {
  const folder = join(root, 'build/demo-films')
  if (existsSync(folder)) return folder
  await mkdir(join(root, 'build'), { recursive: true })
  const work = await mkdtemp(`${folder}-`)
  const browser = await chromium.launch({ executablePath: findHeadlessBrowser(), args: ['--no-sandbox'] })
  const page = await browser.newPage({ viewport: { width: 360, height: 640 }, deviceScaleFactor: 1.5 })
  for (const [name, drawing] of Object.entries(PICTURES)) {
    await page.goto('about:blank')
    await page.goto(`${drawings}#${drawing}`)
    await page.screenshot({ path: join(work, `${name}.jpg`), quality: 88 })
  }
  await browser.close()
  for (const [name, [wave, seconds]] of Object.entries(SOUNDS))
    await run(...sound(wave, seconds), join(work, `${name}.m4a`))
  const wide = ['-vf', 'scale=960:-1,crop=960:540:0:ih*0.3']
  for (const name of ['tea', 'finished'])
    await run('-i', join(work, `${name}.jpg`), ...wide, join(work, `${name}-wide.jpg`))
  const films = FILMS.map(name => {
    const size = name.endsWith('-wide') ? '960x540' : '540x960'
    const picture = ['-loop', '1', '-framerate', '25', '-i', join(work, `${name}.jpg`)]
    const nearer = `zoompan=z='1+on/2500':x='iw/2-iw/zoom/2':y='ih/2-ih/zoom/2':d=1:s=${size}:fps=25`
    const film = ['-vf', nearer, '-t', '8', '-c:v', 'libx264', '-preset', 'veryfast', '-pix_fmt', 'yuv420p']
    return run(...picture, ...sound(murmur(210), 8), ...film, '-movflags', '+faststart', join(work, `${name}.mp4`))
  })
  await Promise.all(films)
  await rename(work, folder).catch(() => rm(work, { recursive: true })) // another test was faster
  return folder
}
