// Shows what finished videos look like, without rendering one: takes pictures of sample plans at telling moments.
// npx tsx dev/looks.ts <folder> [word of a sample's name ...]
import { join, resolve } from 'node:path'
import type { Page } from 'playwright-core'
import { openBrowser, openLook, seek } from './look-page.ts'
import { type Look, looks } from './look-samples.ts'
import { videos } from './look-videos.ts'

const [name = 'build/looks', ...words] = process.argv.slice(2)
const folder = resolve(name)

/** One picture of all moments of a sample, side by side. */
async function photograph(page: Page, look: Look): Promise<void> {
  const { width, height, times } = look
  await openLook(page, folder, look)
  const across = times.length > 30 ? 13 : times.length > 10 ? 8 : times.length === 5 ? 5 : 4
  const shown = Math.round((height > width ? 1728 : 3072) / across)
  const clip = { x: 0, y: 0, width, height, scale: Math.min(1, (1.5 * shown) / width) }
  const browser = await page.context().newCDPSession(page)
  const pictures: string[] = []
  for (const time of times) {
    await seek(page, time)
    // A frame that was hidden shows its last picture once more.
    if (look.plan.generatedArtwork) await browser.send('Page.captureScreenshot', { format: 'jpeg', clip })
    const { data } = await browser.send('Page.captureScreenshot', { format: 'jpeg', quality: 88, clip })
    pictures.push(data)
  }
  await page.setViewportSize({ width: Math.min(across, times.length) * (shown + 8), height: 400 })
  const frames = pictures.map(
    (data, i) => `<div>${times[i]} s<br><img width="${shown}" src="data:image/jpeg;base64,${data}"></div>`,
  )
  const style = 'margin:0;display:flex;flex-wrap:wrap;gap:8px;background:#888;font:16px sans-serif'
  await page.setContent(`<body style="${style}">${frames.join('')}`)
  await page.screenshot({ path: join(folder, `${look.name}.png`), fullPage: true })
}

const chosen = [...videos(), ...looks].filter(look => !words.length || words.some(word => look.name.includes(word)))
const browser = await openBrowser()
const page = await browser.newPage()
for (const look of chosen) await photograph(page, look)
await browser.close()
console.log(`${chosen.length} looks in ${folder}`)
