// Takes a picture of every view of the studio, which no screen shows yet: npx tsx dev/studio/look.ts <folder>
import { mkdirSync } from 'node:fs'
import { join, resolve } from 'node:path'
import type { Page } from 'playwright-core'
import { openBrowser } from '../../test/page/browser.ts'

const folder = resolve(process.argv[2] ?? 'build/studio')
mkdirSync(folder, { recursive: true })

const views: Record<string, (page: Page) => unknown> = {
  mascot: page => page.focus('[type=password]'),
  storage: page => page.getByText('磁盘可用').waitFor(),
  personas: page => page.getByText('花艺老师').click(),
  async wizard(page) {
    await page.getByPlaceholder('这次想讲什么？').fill('鲜花怎么养得久')
    await page.getByText('生成分镜').click()
    await page.getByText('镜头 1 / 3').waitFor()
  },
}

const { url, browser, close } = await openBrowser('studio')
const page = await browser.newPage({ viewport: { width: 1180, height: 900 } })
for (const [name, use] of Object.entries(views)) {
  await page.goto(`${url}?${name}`)
  await use(page)
  await page.waitForTimeout(900)
  await page.screenshot({ path: join(folder, `${name}.png`) })
}
await close()
console.log(`${Object.keys(views).length} views in ${folder}`)
