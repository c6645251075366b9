// Takes a picture of every view of the studio in its main states: npx tsx dev/studio/look.ts <folder> [word]
import { mkdirSync } from 'node:fs'
import { join, resolve } from 'node:path'
import type { Page } from 'playwright-core'
import { openBrowser } from '../../test/page/browser.ts'
import type {} from './page.ts'

const [folder = 'build/studio', word = ''] = process.argv.slice(2)
mkdirSync(resolve(folder), { recursive: true })

const press = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).first().click()
const turn = (page: Page, name: string) => page.getByRole('tab', { name }).first().click()

const views: Record<string, (page: Page) => unknown> = {
  batch: page => page.waitForTimeout(300),
  async 'batch-custom'(page) {
    await page.selectOption('[aria-label=画面比例]', 'custom', { force: true })
    await page.fill('#batch-video-count', '0')
  },
  'batch-no-project': page => page.evaluate(() => studio.studio.openProject('')),
  async 'batch-refused'(page) {
    const refuse = { code: 'LOCAL_RESOURCES_NOT_READY', message: '本地创作资源尚未就绪', localRepairable: true }
    await page.evaluate(refuse => store.next('createAIBatch', { refuse }), refuse)
    await page.click('[data-action=creation-batch-submit]')
  },
  async 'batch-cost'(page) {
    await press(page, '计费详情')
  },
  async 'wizard-settings'(page) {
    await turn(page, '精细创作')
  },
  async 'wizard-shots'(page) {
    await turn(page, '精细创作')
    await page.getByPlaceholder('这次想讲什么？').fill('鲜花怎么养得久')
    await page.locator('.setting').first().click()
    await press(page, '生成分镜 →')
    await page.getByText('镜头 01').waitFor()
  },
  queue: page => turn(page, '创作队列'),
  async 'queue-making'(page) {
    await page.evaluate(() => store.spend(20))
    await page.click('[data-action=creation-batch-submit]')
    await page.getByText('等待充值').first().waitFor()
    await turn(page, '全部')
  },
  async 'queue-details'(page) {
    await turn(page, '创作队列')
    await page.locator('[data-action=creation-queue-details][title*=配音]').click()
  },
  async 'queue-player'(page) {
    await turn(page, '创作队列')
    await page.locator('[data-action=creation-queue-preview]').first().click()
  },
  async 'editor-shots'(page) {
    await turn(page, '创作队列')
    await press(page, '编辑')
  },
  async 'editor-captions'(page) {
    await views['editor-shots']!(page)
    await turn(page, '字幕样式')
  },
  async 'editor-sound'(page) {
    await views['editor-shots']!(page)
    await turn(page, '声音与画面')
  },
  async 'editor-rewriting'(page) {
    await views['editor-shots']!(page)
    await page.evaluate(() => store.next('rewriteCreationTaskPlan', { broken: true }))
    await press(page, '按主题重写分镜')
    await press(page, '确认重写')
    await page.getByText('继续重写分镜').click()
  },
  personas: page => turn(page, '人设信息'),
  async 'persona-dialog'(page) {
    await turn(page, '人设信息')
    await press(page, '编辑人设')
  },
  people: page => turn(page, '出镜人物'),
  quick: page => turn(page, '快速创作'),
  async 'quick-fine'(page) {
    await turn(page, '快速创作')
    await page.getByPlaceholder('例如：介绍鲜花日常养护的三个小技巧').fill('鲜花怎么养得久')
    await press(page, '精细创作')
    await press(page, '按方向生成文案')
  },
  async 'quick-result'(page) {
    await turn(page, '快速创作')
    await press(page, '生成演示视频')
    await page.locator('dialog video').waitFor({ timeout: 60_000 })
  },
  resources: page => press(page, '本地资源'),
  'mascot?mascot': page => page.focus('[type=password]'),
  'resource-panel?resources': page => page.getByText('资源存储位置').waitFor(),
  'storage?storage': page => page.getByText('磁盘可用').waitFor(),
}

const { url, browser, close } = await openBrowser('studio')
const chosen = Object.entries(views).filter(([name]) => name.includes(word))
for (const [name, use] of chosen) {
  const [file, view = ''] = name.split('?')
  const page = await browser.newPage({ viewport: { width: 1440, height: 940 } })
  page.on('pageerror', error => console.error(file, error.message))
  await page.goto(view ? `${url}?${view}` : url)
  await page.locator('main > *').first().waitFor()
  await use(page)
  await page.waitForTimeout(900)
  await page.screenshot({ path: join(resolve(folder), `${file}.png`) })
  await page.close()
}
await close()
console.log(`${chosen.length} views in ${folder}`)
