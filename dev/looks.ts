// Shows what finished videos look like, without rendering one: writes the documents of sample plans and takes pictures
// of them at telling moments. npx tsx dev/looks.ts <folder> [word of a sample's name ...]
import { copyFileSync, mkdirSync, writeFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { pathToFileURL } from 'node:url'
import { chromium, type Page } from 'playwright-core'
import { animationLibrary } from '../src/desktop/render/composition/document.ts'
import { compositionHTML } from '../src/desktop/render/composition/render-composition.ts'
import { presets } from '../src/shared/subtitle-styles.ts'
import { MATERIALS, talkPicture } from './look-media.ts'
import { type Look, looks } from './look-samples.ts'

const [folder = 'looks', ...words] = process.argv.slice(2)
const target = resolve(folder)
mkdirSync(target, { recursive: true })
copyFileSync(animationLibrary.file, join(target, animationLibrary.name))

/** The document with pictures in place of its media. */
function documentOf({ plan, width, height, preset, bright, materials = [] }: Look): string {
  const html = compositionHTML({ plan, width, height, preset: presets.find(({ id }) => id === preset) })
  return html
    .replace(/ src="main\.mp4"/, ` poster="${talkPicture(target, width, height, !!bright)}"`)
    .replace(/ src="insert-(\d+)\.(png|mp4)"/g, (_, i: string, kind: string) => {
      const picture = MATERIALS[materials[Number(i)] ?? 'screen']
      return ` ${kind === 'png' ? 'src' : 'poster'}="${picture}"`
    })
}

/** One picture of all moments of a sample, side by side. */
async function photograph(page: Page, look: Look): Promise<void> {
  const { name, width, height, times } = look
  const file = join(target, `${name}.html`)
  writeFileSync(file, documentOf(look))
  await page.setViewportSize({ width, height })
  await page.goto(pathToFileURL(file).href)
  await page.evaluate(() => document.fonts.ready)
  const pictures: string[] = []
  for (const time of times) {
    await page.evaluate(seek, time)
    pictures.push((await page.screenshot({ type: 'jpeg', quality: 88 })).toString('base64'))
  }
  const across = times.length > 10 ? 8 : 4
  const shown = (height > width ? 1728 : 3072) / across
  await page.setViewportSize({ width: Math.min(across, times.length) * (shown + 8), height: 400 })
  await page.setContent(
    `<body style="margin:0;display:flex;flex-wrap:wrap;gap:8px;background:#888;font:16px sans-serif">${pictures
      .map((data, i) => `<div>${times[i]} s<br><img width="${shown}" src="data:image/jpeg;base64,${data}"></div>`)
      .join('')}`,
  )
  await page.screenshot({ path: join(target, `${name}.png`), fullPage: true })
}

/** Runs in the page: what the renderer does for one frame. */
function seek(time: number): void {
  const { __timelines } = window as unknown as { __timelines: { main: { time(at: number): void } } }
  __timelines.main.time(time)
  for (const clip of document.querySelectorAll<HTMLElement>('.clip')) {
    const start = Number(clip.dataset.start)
    const shown = time >= start && time < start + Number(clip.dataset.duration)
    clip.style.visibility = shown ? '' : 'hidden'
  }
}

const chosen = looks.filter(({ name }) => !words.length || words.some(word => name.includes(word)))
const browser = await chromium.launch({ executablePath: process.env.LANYIN_BROWSER ?? '/usr/bin/chromium' })
const page = await browser.newPage()
for (const look of chosen) await photograph(page, look)
await browser.close()
console.log(`${chosen.length} looks in ${target}`)
