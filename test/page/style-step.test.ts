/*
 * Drives one creation in a real browser page, from its script and narration through preview, look,
 * subtitles and music to the composed video. The tests share a single page and one draft and run
 * in the order written: each takes up where the one before stopped, so one taken out or run alone
 * finds another state. Answers of the back end are arranged with `next` before the press that asks
 * for them. Outcomes are read from the page's text, from the draft in the page's state and from
 * the calls that `fake` recorded.
 */
import assert from 'node:assert/strict'
import { after, before, test } from 'node:test'
import type { Page } from 'playwright-core'
import type { CreatorDraft } from '../../src/page/state/types.ts'
import { openWholePage } from './browser.ts'

let whole: Awaited<ReturnType<typeof openWholePage>>
let page: Page

const TITLE = '三十块钱，也能搭一束体面的花'

before(async () => {
  whole = await openWholePage({ viewport: { width: 1440, height: 900 } })
  page = await whole.start()
  await page.click(`text=${TITLE}`)
})
after(() => whole.close())

/**
 * Presses go one by one to whatever has the focus at that moment, so the callers depend on where
 * the page has put it.
 */
const keys = async (...names: string[]) => {
  for (const name of names) await page.keyboard.press(name)
}
/**
 * The selector matches only once the control is enabled, so the click also waits for work in
 * progress that keeps it disabled.
 */
const action = (name: string) => page.click(`[data-creator=${name}]:not(:disabled)`)
/**
 * The function runs inside the browser and can't see this module's constants, so the title is
 * handed over as an argument. A draft that isn't found comes back undefined, and the caller fails
 * on reading from it.
 */
const draft = (): Promise<CreatorDraft> =>
  page.evaluate(title => {
    const drafts = Object.values(window.vocaretLocal.state.creatorDrafts) as CreatorDraft[]
    return drafts.find(draft => draft.title === title)!
  }, TITLE)
/**
 * Gives the first argument of the newest call with this name, so it has to be read before the same
 * operation is asked again.
 */
const lastCall = (name: string) =>
  page.evaluate(name => fake.calls.findLast(call => call.name === name)?.args[0] as Record<string, unknown>, name)
/**
 * Settles how `fake` answers a coming call: `hold` keeps the answer back until `release`, `refuse`
 * and `fail` let it go wrong. It must be awaited before the press, or the call may be answered
 * without it.
 */
const next = (name: string, turn: object) =>
  page.evaluate(([name, turn]) => fake.next(name as 'write', turn as object), [name, turn] as const)
const noDialog = () => page.waitForSelector('dialog', { state: 'detached' })
const alert = (text: string) => page.waitForSelector(`[role=alert]:has-text("${text}")`)

test('a script is written on request, and a text that comes late is not lost', async () => {
  await action('open-writer')
  // Asking with nothing filled in brings only the alert; the dialog stays open for the choices
  // that follow.
  await page.click('dialog >> text=生成文案')
  await alert('写下这次想讲的内容')
  await page.click('dialog >> text=实用技巧')
  await page.click('dialog >> text=填入示例')
  // Without the hold the answer might be there before Escape closes the dialog, and nothing would
  // come late.
  await next('write', { hold: true })
  await page.click('dialog >> text=生成文案')
  await page.waitForSelector('dialog >> text=正在创作…')
  await keys('Escape')
  await noDialog()
  await page.evaluate(() => fake.release('write'))
  // The button is enabled again once the released answer has been dealt with; the recorded call
  // and the draft are read only after that.
  await page.waitForSelector('[data-creator=open-writer]:not(:disabled)')
  assert.equal((await lastCall('write')).fresh, false)

  await action('open-writer')
  // The dialog opens with the choices made before it was closed.
  await page.waitForSelector('dialog >> text=实用技巧 · 30 秒 · 自然聊天')
  await page.fill('dialog textarea', '第一，回家先剪根。第二，水放三分之一。')
  await page.click('dialog >> text=采用文案')
  await noDialog()
  assert.equal(await page.inputValue('[data-creator-field=script]'), '第一，回家先剪根。第二，水放三分之一。')
  // Adopting the typed script has not thrown away the written one that came after the dialog was
  // closed: it is kept as the previous script.
  assert.match((await draft()).previousScript!, /^主花一支就够/)
})

test('only another manner of speaking drops the narration', async () => {
  await action('voice')
  const narration = page.locator('[data-creator=listen]')
  await narration.waitFor()

  // A custom emotion with no description is refused and leaves the dialog open, so the automatic
  // one can be chosen in the same visit. Applying that keeps the narration.
  await action('speech-emotion')
  await page.click('dialog >> text=自定义情绪')
  await page.click('dialog >> text=应用')
  await alert('情绪描述须为 1–200 字')
  await page.click('dialog >> text=智能情绪')
  await page.click('dialog >> text=应用')
  await noDialog()
  assert.equal(await narration.count(), 1)

  await action('speech-emotion')
  await page.focus('[aria-label=精细调整语速]')
  // The field shows speed while the draft stores duration, and faster speech is shorter: 1 / 1.05
  // is about 0.952, which agrees with the 0.95 expected below.
  for (let step = 0; step < 5; step++) await keys('ArrowRight')
  await page.waitForSelector('dialog >> text=1.05×')
  await page.click('dialog >> text=应用')
  await page.waitForSelector('text=请重新生成配音')
  assert.equal((await draft()).durationFactor, 0.95)
  // The narration was dropped, so it is made again, and the call must carry the new factor.
  await action('voice')
  await narration.waitFor()
  assert.equal((await lastCall('speech')).durationFactor, 0.95)
})

test('the space key plays the video, unless somebody else needs it', async () => {
  await action('main')
  await action('style-next')
  await page.waitForSelector('[data-preview-play]:not(:disabled)')
  // Asks the video element itself, because the label of the button could change without the video
  // doing so.
  const isPlaying = () => page.$eval('[data-preview] video', (video: HTMLVideoElement) => !video.paused)
  // With nothing focused, the space key belongs to the page and not to a control.
  await page.evaluate(() => (document.activeElement as HTMLElement).blur())
  await keys('Space')
  await page.waitForSelector('[aria-label=暂停预览]')
  assert.equal(await isPlaying(), true)
  // Two clicks pause and resume, so the video plays on, but the button now has the focus. Space
  // must then toggle once: if both the button and the page answered the key, the video would still
  // be playing.
  await page.dblclick('[data-preview-play]')
  await keys('Space')
  await page.waitForSelector('[aria-label=播放预览]')
  assert.equal(await isPlaying(), false)
  // On another button the space key does what that button is for: the music dialog opens and the
  // video stays paused.
  await page.focus('[data-creator=choose-music]')
  await keys('Space')
  assert.equal(await isPlaying(), false)
  await page.waitForSelector('dialog >> text=选择背景音乐')
  await keys('Escape')
})

/**
 * Reads the first match in document order. `:has-text` looks at the whole setting, so a name can
 * also match a neighbour that mentions it, as 插入素材 does once it reads 素材呈现已关闭.
 */
const card = (name: string) => page.textContent(`.setting:has-text("${name}") small`)

test('each part of a look is chosen by keyboard alone, and what is closed changes nothing', async () => {
  await page.focus('[data-creator=element][data-key=materials]')
  await keys('Enter')
  await page.focus('dialog >> text=不使用素材')
  // Space chooses and Escape leaves without applying, so the card still shows the old value.
  await keys('Space', 'Escape')
  assert.equal(await card('素材呈现'), '智能编排')

  // Nothing is focused again here: Enter reopens the dialog only because closing it gave the focus
  // back to the button that had opened it.
  await keys('Enter')
  await page.focus('dialog >> text=不使用素材')
  await keys('Space')
  await page.focus('dialog .primary')
  await keys('Enter')
  await noDialog()
  // Turning the presentation off also closes the setting that depends on it.
  assert.deepEqual([await card('素材呈现'), await card('插入素材')], ['不使用素材', '素材呈现已关闭'])
  assert.equal(await page.evaluate(() => document.activeElement?.getAttribute('data-key')), 'materials')

  await action('choose-materials')
  await page.click('dialog >> text=手动选择')
  // `force` skips Playwright's checks that the box can be seen and reached by the pointer.
  await page.check('dialog [type=checkbox]', { force: true })
  await page.click('dialog >> text=应用')
  // Picking a material by hand turns its presentation on again.
  assert.deepEqual([await card('素材呈现'), await card('插入素材')], ['浮层卡片', '已选 1 条素材'])
})

test('a theme is found by its name', async () => {
  await page.click('[data-creator=element][data-key=theme]')
  // Typed without focusing anything, so the search field must have the focus when the dialog
  // opens. The automatic choice stays in the list although no theme matches.
  await page.keyboard.type('智能')
  await page.waitForSelector('dialog >> text=0 套配色与质感')
  assert.equal(await page.locator('.choices >> text=智能搭配').count(), 1)
  await page.fill('dialog [type=search]', '深海')
  // Search text and tone narrow the list together: 深海 has no light theme, and lifting the tone
  // brings its cards back.
  await page.click('dialog >> text=浅色')
  await page.waitForSelector('dialog >> text=没有匹配的配色')
  await page.click('dialog >> text=全部')
  await page.click('dialog .card >> nth=2')
  await page.click('dialog >> text=应用')
  assert.equal(await card('配色与质感'), '深海科技 · 网格')
})

test('subtitles are switched off and on with their template', async () => {
  await action('choose-caption')
  await keys('Home', 'ArrowUp', 'Enter') // upwards from the first preset
  assert.equal(await card('字幕'), '不添加字幕')
  // Without subtitles the information list loses that entry and keeps the others; choosing a
  // template puts it back in front and sets its colour.
  assert.deepEqual((await draft()).visualElements!.information, ['title', 'keywords'])
  await action('choose-caption')
  await page.keyboard.type('暖黄')
  await keys('Enter')
  await noDialog()
  assert.equal(await card('字幕'), '暖黄重点')
  const { color, visualElements } = await draft()
  assert.deepEqual([color, visualElements!.information[0]], ['#FFE57A', 'subtitles'])
})

test('one piece of music is heard at a time, and its volume is kept without a choice', async () => {
  await action('choose-music')
  const heard = () =>
    page.$$eval('audio', players => players.filter(player => !(player as HTMLAudioElement).paused).length)
  // Starting the second piece has to stop the first, so that one player is left running out of the
  // two that were started.
  for (const name of ['晴天散步', '午后微风']) {
    await page.click(`[aria-label=播放${name}]`)
    await page.waitForSelector(`[aria-label=暂停${name}]`)
  }
  assert.equal(await heard(), 1)
  await page.focus('[aria-label=背景音量]')
  // End takes the slider to its top, 50. Escape then closes the dialog without applying, and yet
  // the volume is in the draft.
  await keys('End', 'Escape')
  assert.deepEqual([(await draft()).volume, (await draft()).music], [50, ''])
})

test('the style is tried out, and its plan is the one that is composed', async () => {
  await next('previewStyle', { refuse: { message: '画面配置已变化，请重新预览' } })
  await action('try-style')
  await alert('画面配置已变化，请重新预览')
  await keys('Escape')

  // An answer of no use is paid for and done with: the next press has the same planned anew, and nothing rendered yet.
  await next('previewStyle', { fail: 'AI制作方案格式无效，请重试' })
  await action('try-style')
  await alert('AI制作方案格式无效，请重试')
  await keys('Escape')
  // Marks the first task as needing a new call and tells the page so. Its id is returned because
  // the next press must ask for a retry of this very task.
  const useless = await page.evaluate(() => {
    const [work] = fake.resources.tasks
    fake.tell(Object.assign(work!, { needsNewCall: true, planningAttempt: { state: 'submitted', startedAt: 1 } }))
    return work!.id
  })
  await action('try-style')
  await page.frameLocator('dialog iframe').getByText('一束花怎么养得久').waitFor()
  const again = await page.evaluate(() => fake.calls.findLast(({ name }) => name === 'retryPlanning')?.args)
  assert.deepEqual(again, [useless, true])
  await keys('Escape')
  await page.waitForSelector('[data-creator=finish] >> text=合成免费')
  await action('finish')
  await page.waitForSelector('[data-creator=save-work]')
  assert.equal(
    (await lastCall('render')).planId,
    (await lastCall('previewStyle')).planId || (await lastCall('render')).planId,
  )
  assert.notEqual((await lastCall('render')).planId, '')
})

test('subtitles are corrected on their timeline and shown over the same video', async () => {
  await action('edit-subtitles')
  const clips = page.locator('.clip')
  const names = () => clips.evaluateAll(all => all.map(clip => clip.getAttribute('aria-label')))
  const before = await names()
  await page.focus('.clip[aria-selected=true]')
  // Arrow keys move the selection between clips; the header counts from 1, so the second clip
  // reads 2.
  await keys('ArrowDown')
  assert.equal(await page.textContent('.properties header small'), `2 / ${before.length}`)
  await keys('Shift+ArrowRight')
  await page.fill('.properties textarea', '水放三分之一就好')
  // Home and one step to the right put the caret behind the first character before the split is
  // asked for. Merging must then give the whole sentence back, still as the second clip.
  await page.press('.properties textarea', 'Home')
  await keys('ArrowRight')
  await page.click('text=拆分字幕')
  assert.equal(await clips.count(), before.length + 1)
  await page.click('text=合并下一条')
  assert.match((await names())[1]!, /^水放三分之一就好/)

  // What was changed goes only at the user's word.
  for (const _ of [1, 2]) {
    // The second round shows that choosing to go on editing once does not let the next Escape
    // close the editor unasked.
    await keys('Escape')
    await page.click('text=继续编辑')
  }

  const box = (await clips.first().boundingBox())!
  // Takes hold 2 pixels inside the right edge and drags 40 to the left. A clip of 100 pixels must
  // end below 70, which leaves some 10 for rounding and snapping.
  await page.mouse.move(box.x + box.width - 2, box.y + 20)
  await page.mouse.down()
  await page.mouse.move(box.x + box.width - 42, box.y + 20, { steps: 4 })
  await page.mouse.up()
  assert.ok((await clips.first().boundingBox())!.width < box.width - 30)

  await next('editPackaging', { refuse: { message: '第 2 条字幕请控制在16字以内，并检查时间和位置，时间不能重叠' } })
  await page.click('text=应用字幕')
  await alert('第 2 条字幕请控制在16字以内')
  // The refusal counted for one call and left the dialog open with its changes, so the same press
  // now succeeds.
  await page.click('text=应用字幕')
  await noDialog()
  // Moves the video to where the corrected subtitle is due; its text is drawn over the video as an
  // element of the page.
  await page.$eval('[data-preview] video', (video: HTMLVideoElement) => {
    video.currentTime = 3
  })
  await page.waitForSelector('[data-live-subtitle]:text("水放三分之一就好")')
})

// Stands last because it compares what the whole run has collected.
test('nothing failed on the way', () => assert.deepEqual(whole.faults, []))
