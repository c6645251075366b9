import assert from 'node:assert/strict'
import { after, before, test } from 'node:test'
import type { Page } from 'playwright-core'
import type {} from '../../dev/studio/page.ts'
import type { CreationEdit } from '../../src/earlier/studio/services.ts'
import { openBrowser } from './browser.ts'

let stage: Awaited<ReturnType<typeof openBrowser>>
let page: Page
const faults: string[] = []

before(async () => {
  stage = await openBrowser('studio')
  page = await stage.browser.newPage({ viewport: { width: 1440, height: 900 } })
  page.on('pageerror', error => faults.push(error.message))
  await page.goto(stage.url)
  await page.evaluate(() => store.close()) // nothing moves on but by `pass`
})
after(() => stage.close())

const message = (text: string) => page.waitForSelector(`#status:has-text("${text}")`)
const press = (name: string) => page.click(`button:visible:enabled:text-is("${name}")`)
const turn = (name: string) => page.click(`[role=tab]:visible:has-text("${name}")`)
const row = (title: string) => page.locator(`tbody tr:has-text("${title}")`)
/** As if the services had worked for a while; the page asks them by itself. */
const pass = (steps: number) => page.evaluate(steps => store.pass(steps), steps)
const lastCall = (name: string) =>
  page.evaluate(name => store.calls.findLast(call => call.name === name)?.args, name) as Promise<unknown[]>
const feedback = (text: string) => page.waitForSelector(`#creation-edit-feedback:has-text("${text}")`)

test('many videos are ordered at once, followed, and tried again', async () => {
  await page.fill('#batch-video-count', '0')
  assert.ok(await page.isDisabled('[data-action=creation-batch-submit]'))
  await page.fill('#batch-video-count', '2')
  await turn('生活型')
  await page.click('.templates button >> nth=1')
  await page.fill('#batch-brief', '夏天的花怎么养')
  await press('一键生成 2 条视频')
  await message('已加入 2 条创作任务')
  assert.equal(await page.locator('tbody tr[data-id]').count(), 2)
  await pass(8)
  await turn('已完成')
  await row('夏天的花怎么养 2').waitFor()

  await turn('未完成')
  await row('剪根这件小事').getByRole('button', { name: '未完成' }).click()
  await page.click('dialog button:has-text("重试")')
  await page.waitForSelector('dialog .status:has-text("等待创作")')
  await page.click('dialog footer [data-vc-close]')
  await page.waitForSelector('text=暂无未完成任务')
  await pass(4)
})

test('a creation is edited, and what was paid for is never written over', async () => {
  await turn('全部')
  await row('郁金香为什么一到家就弯腰').getByRole('button', { name: '编辑' }).click()
  const caption = await page.locator('dialog .caption').boundingBox()
  const [x, y] = [caption!.x + caption!.width / 2, caption!.y + caption!.height / 2]
  await page.mouse.move(x, y)
  await page.mouse.down()
  await page.mouse.move(x - 20, y - 120, { steps: 4 })
  await page.mouse.up()
  await page.fill('#creation-edit-text', '换水前先剪根')
  assert.equal(await page.inputValue('#creation-edit-subtitle'), '换水前先剪根')
  await press('保存修改')
  await feedback('修改已保存')
  const [, saved] = (await lastCall('saveCreationTaskEdit')) as [string, CreationEdit]
  const { presetId, x: across, y: down } = saved.input.subtitleStyle
  assert.ok(presetId === '' && across! < 0.5 && down! < 0.8, `${across} ${down}`)
  assert.ok(!('subtitleText' in saved.plan.shots[0]!), 'nobody wrote a subtitle')

  await page.evaluate(() => store.next('rewriteCreationTaskPlan', { broken: true }))
  await press('按主题重写分镜')
  await press('确认重写')
  await page.click('button:text-is("继续重写分镜"):enabled')
  await feedback('恢复本次分镜重写，沿用原请求')
  await press('确认重写')
  await feedback('分镜已重写')

  await page.evaluate(() => store.next('rewriteCreationTaskPlan', { lost: true }))
  await press('按主题重写分镜')
  await press('确认重写')
  await feedback('分镜已更新为最新内容')
  const written = await page.inputValue('#creation-edit-text')
  await press('保存修改')
  await feedback('修改已保存')
  assert.equal(await page.inputValue('#creation-edit-text'), written)

  await page.click('dialog label:has-text("替换原有作品")')
  await press('重新生成')
  await message('已加入重新生成任务，成功后替换原作品')
  await turn('全部')
  assert.equal(await row('郁金香为什么一到家就弯腰').count(), 2)
  await pass(4)
  await page.waitForFunction(() => document.body.textContent!.split('郁金香为什么一到家就弯腰').length === 2)
})

test('what is made for one project holds up no other', async () => {
  await turn('AI 创作')
  await page.evaluate(() => store.next('createAIBatch', { hold: true }))
  await page.click('[data-action=creation-batch-submit]')
  await page.waitForSelector('button:text-is("正在加入队列…")')
  await page.selectOption('[aria-label=工程]', 'tea', { force: true })
  await page.waitForSelector('text=当前人设：茶室主人')
  await press('一键生成 5 条视频')
  await message('已加入 5 条创作任务')
  await page.evaluate(() => store.release())
  await turn('AI 创作')
  await page.selectOption('[aria-label=工程]', 'spring', { force: true })
  await page.waitForSelector('text=当前人设：花店主理人')
  await page.waitForSelector('button:text-is("一键生成 5 条视频"):enabled')
})

test('a video is planned shot by shot', async () => {
  await turn('精细创作')
  await page.fill('#wizard-brief', '鲜花怎么养得久')
  await page.click('.templates button >> nth=0')
  await press('生成分镜 →')
  const first = await page.inputValue('#wizard-text')
  await press('↓ 下移')
  await press('← 上一镜头')
  const second = await page.inputValue('#wizard-text')
  assert.notEqual(second, first)
  await press('保存修改')
  await message('分镜修改已保存')
  await page.selectOption('[aria-label=工程]', 'tea', { force: true })
  await page.waitForSelector('text=当前人设：茶室主人')
  await page.selectOption('[aria-label=工程]', 'spring', { force: true })
  await page.waitForFunction(
    text => document.querySelector<HTMLTextAreaElement>('#wizard-text')?.value === text,
    second,
  )
  await press('确认并生成作品')
  await message('已加入创作队列')
  await row('鲜花怎么养得久').waitFor()
})

test('a presenter shows what a video would look like, and no work comes of it', async () => {
  await turn('快速创作')
  await press('精细创作')
  await page.fill('#vc-script', '自己写的一句话')
  await press('按方向生成文案')
  await page.click('#app-confirm-button-0')
  assert.equal(await page.inputValue('#vc-script'), '自己写的一句话')
  const before = await page.evaluate(() => store.jobs().length)
  await press('生成演示视频')
  await page.waitForSelector('dialog .stage video')
  await page.click('dialog [data-vc-close]:text-is("继续创作")')
  await press('查看演示')
  await page.click('dialog [data-vc-close]:text-is("继续创作")')
  assert.equal(await page.evaluate(() => store.jobs().length), before)
})

test('what this machine is not ready for is offered by the cloud, and what nobody does says so', async () => {
  await turn('AI 创作')
  await turn('一键创作')
  const refuse = { code: 'LOCAL_RESOURCES_NOT_READY', message: '本地创作资源尚未就绪', localRepairable: true }
  await page.evaluate(refuse => store.next('createAIBatch', { refuse }), refuse)
  await page.click('[data-action=creation-batch-submit]')
  await press('前往修复本地资源')
  await press('一键启用')
  await page.evaluate(() => store.next('modelResourcePause', { hold: true }))
  await page.dblclick('button:text-is("暂停")')
  await page.evaluate(() => store.release())
  await page.waitForSelector('button:text-is("继续启用"):enabled')
  assert.equal(await page.evaluate(() => store.calls.filter(({ name }) => name === 'modelResourcePause').length), 1)
  await press('继续使用云端积分创作')
  await message('已切换为云端积分创作')

  await page.evaluate(() => {
    store.refuse('createAIBatch', '此版本不支持批量创作')
    studio.studio.show()
  })
  assert.ok(await page.isDisabled('[data-action=creation-batch-submit]'))
  assert.equal(await page.textContent('#batch-credit-note'), '此版本不支持批量创作')
})

test('nothing failed on the way', () => assert.deepEqual(faults, []))
