// Takes a picture of every page of the earlier workbench, in a large and in the smallest window:
//   npx tsx dev/workbench/look.ts <folder>
import { mkdirSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { openBrowser } from '../../test/page/browser.ts'

const folder = resolve(process.argv[2] ?? 'build/workbench')
mkdirSync(folder, { recursive: true })

const pages = ['prepare', 'editor', 'queue', 'works', 'publishqueue', 'platforms', 'settings', 'account']
const tabs = ['groups', 'allocation', 'plans', 'speech', 'subtitles']
const sizes = { large: { width: 1440, height: 940 }, small: { width: 960, height: 680 } }

const { url, browser, close } = await openBrowser('workbench')
for (const [size, viewport] of Object.entries(sizes)) {
  const page = await browser.newPage({ viewport })
  const picture = async (name: string) => {
    await page.waitForTimeout(400)
    await page.screenshot({ path: join(folder, `${name}-${size}.png`) })
  }
  for (const name of pages) {
    await page.goto(`${url}#${name}`)
    await picture(name)
  }
  await page.goto(`${url}#editor`)
  await page.click('[data-action=lib-mode-batch]')
  for (const tab of tabs) {
    await page.click(`[data-lib-batch-tab=${tab}]`)
    await picture(`batch-${tab}`)
  }
}
await close()

const others = await openBrowser('workbench-views')
const page = await others.browser.newPage({ viewport: sizes.large })
await page.goto(others.url)
await page.waitForTimeout(800)
await page.screenshot({ path: join(folder, 'other-views.png'), fullPage: true })
await others.close()
console.log(`Pictures in ${folder}`)
