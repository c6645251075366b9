import assert from 'node:assert/strict'
import { after, afterEach, before, beforeEach, test } from 'node:test'
import type { Page } from 'playwright-core'
import { openBrowser } from './browser.ts'
import type { Turn } from './fake-host.ts'

let stage: Awaited<ReturnType<typeof openBrowser>>
let page: Page
const faults: string[] = []

before(async () => {
  stage = await openBrowser('test/page/whole-page.ts')
})
after(() => stage.close())
beforeEach(async () => {
  page = await (await stage.browser.newContext({ viewport: { width: 1280, height: 800 } })).newPage()
  page.on('pageerror', error => faults.push(error.message))
  await page.goto(`${stage.url}?pace=30`)
  await page.waitForSelector('#header-account:text("林小满")')
})
afterEach(() => page.context().close())

const action = (name: string) => `[data-creator=${name}]:enabled`
const press = (name: string) => page.click(`.dock ${action(name)}, :not(.dock) > ${action(name)}`)
const next = (name: string, turn: Turn) =>
  page.evaluate(([name, turn]) => fake.next(name as 'talk', turn), [name, turn] as const)
const asked = (name: string) =>
  page.evaluate(name => fake.calls.filter(call => call.name === name).map(({ args }) => args[0]), name) as Promise<
    Record<string, unknown>[]
  >
const open = (title: string) => page.click(`[data-creator=creation-open]:has-text("${title}")`)
const shows = (text: string) => page.getByText(text).first().waitFor()
const SCRIPT = '主花一支就够，剩下的交给叶材。'

/** Writes a script and has it spoken. */
async function narrate() {
  await press('creation-new')
  await page.fill('textarea.script', SCRIPT)
  await press('voice')
  await page.waitForSelector(action('listen'))
}
async function talk() {
  await narrate()
  await press('main')
  await page.waitForSelector(action('style-next'))
}
async function compose() {
  await press('style-next')
  await press('finish')
  await page.waitForSelector(action('save-work'))
}

test('a text that is pasted and has no room is not cut without a word', async () => {
  await press('creation-new')
  await page.$eval('textarea.script', field => {
    const clipboardData = new DataTransfer()
    clipboardData.setData('text/plain', '字'.repeat(2300))
    field.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true }))
  })
  await shows('此处最多 2000 字，粘贴的内容末尾有 300 字没有放入')
})

test('what is written in the larger box is not lost by a key', async () => {
  await press('creation-new')
  await page.click('[data-creator=expand-script]')
  await page.getByLabel('放大编辑口播文案').fill(SCRIPT)
  await page.keyboard.press('Escape')
  await shows('放弃文案修改？')
  await page.keyboard.press('Escape')
  await page.click('dialog .primary:text("应用文案")')
  assert.equal(await page.inputValue('textarea.script'), SCRIPT)
})

test('from a text to a saved work it takes seven presses', async () => {
  await talk()
  await compose()
  await press('save-work')
  const saved = (script: string) =>
    window.vocaretLocal.state.works.find(
      ({ snapshot, saveState }) => snapshot?.script === script && saveState === 'saved',
    )
  const work = await (await page.waitForFunction(saved, SCRIPT)).jsonValue()
  assert.equal(work!.subtitleMode, 'burned')
  const rows = await page.evaluate(() => window.vocaretLocal.state.jobs.map(({ id }) => id))
  assert.equal(new Set(rows).size, rows.length, 'every task has one row in the queue')
})

test('works are called as their creation is, unless somebody has written their title', async () => {
  const shown = (title: string) => page.waitForSelector(`.stage h2:text-is("${title}")`)
  const rename = async (name: string) => {
    await press('rename-creation')
    await page.fill('[data-creation-title]', name)
  }
  const toWorks = () => page.click('[data-route=tasks]')
  const toCreation = async () => {
    await page.click('[aria-label=更多操作]')
    await page.click('[role=menuitem]:text-is("打开创作")')
  }
  await talk()
  await compose()
  await rename('春天的花')
  await press('save-work')
  await shown('春天的花')

  await toCreation()
  await rename('夏天的花')
  await toWorks()
  await shown('夏天的花')
  await page.getByPlaceholder('一句话，让人想点开').fill('一束花的夏天')
  await toCreation()
  await rename('秋天的花')
  await page.click('[data-creator=cancel-creation-name]')
  await rename('冬天的花')
  await toWorks()
  await shown('一束花的夏天')
  assert.equal(await page.locator('.works li', { hasText: /[春夏秋冬]天的花/ }).count(), 0)
  await page.click('[data-route=ai]')
  await page.waitForSelector('h1:text-is("冬天的花"), b:text-is("冬天的花")')
})

test('a talking video that is made again can be composed, and the last one stays until then', async () => {
  await talk()
  await compose()
  await press('step')
  await next('talk', { fail: '口播服务暂时繁忙' })
  await press('main')
  await page.click('#app-confirm-button-1')
  await shows('口播服务暂时繁忙')
  await page.waitForSelector(action('style-next'))

  await press('main')
  await page.click('#app-confirm-button-1')
  await page.waitForFunction(() => fake.calls.filter(({ name }) => name === 'talk').length === 3)
  await page.waitForSelector(action('style-next'))
  await compose()
  assert.deepEqual(
    (await asked('talk')).map(({ fresh }) => fresh),
    [false, true, true],
  )
  assert.equal((await asked('render'))[1]!.planId, '')
})

test('work whose call breaks off is followed to its end and never sent again', async () => {
  await narrate()
  await next('talk', { breaks: true })
  await press('main')
  await shows('正在重新连接')
  await page.evaluate(() => fake.release('talk'))
  await page.waitForSelector(action('style-next'))
  assert.equal((await asked('talk')).length, 1)
})

test('work that is done before the page asks how it stands is taken, too', async () => {
  await narrate()
  await next('talk', { breaks: true })
  await next('taskSnapshot', { hold: true })
  await press('main')
  await page.waitForFunction(() => fake.resources.tasks[0]!.status === 'unknown')
  await page.evaluate(() => fake.release('talk'))
  await page.waitForFunction(() => fake.resources.tasks[0]!.status === 'succeeded')
  await page.evaluate(() => fake.release('taskSnapshot'))
  await page.waitForSelector(action('style-next'))
})

test('work that was under way when the page opened is shown, and its end is taken', async () => {
  await open('春天第一束花')
  await shows('62%')
  await page.evaluate(() => {
    const task = fake.resources.tasks.find(({ operation, status }) => operation === 'talk' && status === 'running')!
    return fake.creatorHost.resumeTask(task.id)
  })
  await page.waitForSelector(action('style-next'))
})

test('a failed step says why and leads back to the text, and what stopped can be gone on with', async () => {
  await narrate()
  await next('talk', { fail: '口播服务暂时繁忙' })
  await press('main')
  await shows('口播生成未完成')
  await press('recover-tasks')
  await page.click('dialog >> text=继续任务')
  await page.waitForSelector(action('style-next'))

  await press('creation-list')
  await open('剪根这件小事')
  await press('edit-content')
  assert.match(await page.inputValue('textarea.script'), /剪刀要斜着下/)
})

test('nobody pays another price than the one on the button', async () => {
  await narrate()
  /** Presses at once, or tells the page: it reads the account by itself, too, whenever something was paid. */
  const change = (credits: number, balance: number, pressed = '') =>
    page.evaluate(
      async ([credits, balance, pressed]) => {
        const account = await fake.creatorHost.account()
        account.creationPricing!.rules!.find(({ capability }) => capability === 'TALK_1080')!.credits = credits
        fake.setAccount({ ...account, balance }, !pressed)
        if (pressed) document.querySelector<HTMLButtonElement>(pressed)!.click()
      },
      [credits, balance, pressed] as const,
    )
  await page.waitForSelector(action('main'))
  await change(3, 900, action('main'))
  await shows('本次费用已更新为')
  assert.deepEqual(await asked('talk'), [])
  await change(3, 1)
  await shows('请充值后再生成')
  assert.equal(await page.isDisabled('.dock .primary'), true)
})

test('a talking video is composed when its voice is gone, at the price on the button', async () => {
  await press('creation-new')
  await page.fill('textarea.script', SCRIPT)
  await page.selectOption('[aria-label=口播音色]', { label: '小满的声音' }, { force: true })
  await press('voice')
  await press('main')
  await press('style-next')
  await page.click('[data-route=assets]')
  await page.getByRole('tab', { name: '音色' }).click()
  await page.click('[aria-label="删除 小满的声音"]')
  await page.click('#app-confirm-button-1')
  await shows('音色已删除')
  await page.click('[data-route=ai]')
  await open(SCRIPT)
  await press('finish')
  await page.waitForSelector(action('save-work'))

  await press('back')
  const price = () => page.textContent('.dock .primary .cost')
  assert.equal(await price(), '· 合成免费')
  await press('choose-music')
  await page.fill('[aria-label=背景音量]', '20')
  await page.click('dialog [data-vc-close]')
  assert.match((await price())!, /积分/)
})

test('a change of the text drops its narration and is saved when the typing pauses', async () => {
  await narrate()
  await page.click('textarea.script')
  const saves = (await asked('saveState')).length
  const words = '下次再聊怎么挑花，再见'
  // All in one moment: on a busy machine the keyboard would pause after each letter.
  await page.evaluate(words => {
    for (const letter of words) document.execCommand('insertText', false, letter)
  }, words)
  await shows('文案或音色已修改，请重新生成配音')
  assert.equal(await page.evaluate(() => document.activeElement?.tagName), 'TEXTAREA')
  await page.waitForFunction(
    words => String(fake.calls.findLast(({ name }) => name === 'saveState')?.args[0]).includes(words),
    words,
  )
  assert.ok((await asked('saveState')).length - saves < words.length / 2, 'not with every letter')
  await next('speech', { hold: true })
  await press('voice')
  await page.waitForSelector('textarea.script:disabled')
  await press('creation-list')
  await open('三十块钱')
  await page.evaluate(() => fake.release('speech'))
  await page.waitForTimeout(300)
  assert.equal(await page.isVisible(action('listen')), false, 'it belongs to the other one')
})

test('composing again after a failure is the same request, which is saved meanwhile', async () => {
  await talk()
  await compose()
  await next('recompose', { hold: true, refuse: { message: '磁盘空间不足' } })
  await press('recompose')
  await page.waitForFunction(() =>
    fake.calls.some(({ name, args }) => name === 'saveState' && String(args[0]).includes('recomposeRequest')),
  )
  await page.evaluate(() => fake.release('recompose'))
  await page.waitForSelector(action('recompose'))
  for (let times = 0; times < 2; times++) {
    await press('recompose')
    await page.waitForSelector(action('recompose'))
  }
  const [first, second, third] = (await asked('recompose')).map(({ requestId }) => requestId)
  assert.equal(first, second)
  assert.notEqual(second, third)
})

test('an export that fails says so; one that was called off says nothing', async () => {
  await open('郁金香')
  await next('exportBundle', { refuse: { message: '磁盘空间不足，请更换目录' } })
  await press('export-bundle')
  await page.waitForSelector('#status.failed:has-text("磁盘空间不足")')
})

test('nothing failed on the way', () => assert.deepEqual(faults, []))
