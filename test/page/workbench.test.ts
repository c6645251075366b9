/*
 * Builds up one project and carries it through to posts: people with clips, a batch in groups, a
 * single narration, then publication. Later tests check what survives a reload, the removal of a
 * person and work in a second tab. They share one page and run in order, so the works counted at
 * publication come from the two tests that made them. No back end is scripted here; what a press
 * has done is read from the page alone.
 */
import assert from 'node:assert/strict'
import { after, before, test } from 'node:test'
import { fileURLToPath } from 'node:url'
import type { Page } from 'playwright-core'
import { openBrowser } from './browser.ts'

// The earlier workbench, by mouse, from a new project to a demonstration post.

const clip = (name: string) =>
  fileURLToPath(new URL(`../../src/earlier/workbench/assets/demo/${name}.webm`, import.meta.url))

let page: Page
let close: () => Promise<void>
/**
 * Collects errors that the page didn't catch. They are compared in `after`, when the whole run is
 * over.
 */
const faults: string[] = []
before(async () => {
  const opened = await openBrowser('workbench')
  close = opened.close
  const context = await opened.browser.newContext({ viewport: { width: 1440, height: 940 } })
  page = await context.newPage()
  page.on('pageerror', error => faults.push(error.message))
  await page.goto(opened.url)
})
// Closes first, so that a failed comparison doesn't leave the browser running.
after(async () => {
  await close()
  assert.deepEqual(faults, [])
})

/**
 * Matches the beginning of an action, so a button whose action ends in an id can be pressed
 * without knowing it, as with `lib-edit-appearance-`. Of several matches the first in the document
 * is clicked: `lib-reuse` would also fit `lib-reuse-save`.
 */
const press = (action: string) => page.click(`[data-action^="${action}"]`)
const route = (name: string) => page.click(`[data-route="${name}"]`)
/**
 * These lists are drawn by the page and are not native ones, so opening and choosing are two
 * clicks. `:visible` leaves out options of lists that are closed.
 */
const choose = async (label: string, option: string) => {
  await page.click(`[data-native-select-trigger][aria-label="${label}"]`)
  await page.click(`.vc-select-option:visible:has-text("${option}")`)
}
/**
 * Listening has to begin before the press, because the chooser may open before a later wait would
 * start. The parameter hides the outer `press` in here.
 */
const chooseFile = async (press: () => Promise<unknown>, file: string) => {
  const [chooser] = await Promise.all([page.waitForEvent('filechooser'), press()])
  await chooser.setFiles(file)
}

test('two people with clips of their own are sorted into groups, and a batch is made of them', async () => {
  await press('projects')
  await press('kx-project-new')
  await page.fill('#kx-project-name', '春日花店')
  await press('kx-project-create')
  await page.waitForSelector('.project:has-text("春日花店")')

  for (const [name, file] of [
    ['<b>阿青</b>', 'person-0'],
    ['小满', 'person-1'],
  ] as const) {
    // The person must be saved with a first video before there is an appearance to describe, and
    // the description written by hand then takes the place of the pending analysis.
    await press('lib-add-person')
    await page.fill('#lib-person-name', name)
    await page.setInputFiles('[data-lib-first-video]', clip(file))
    await press('lib-person-save')
    await page.waitForSelector('text=待内容理解')
    await press('lib-edit-appearance-')
    await page.fill('[data-resource-edit=description]', `${name}在店里讲花`)
    await press('lib-save-appearance-')
    await page.waitForSelector('text=已人工描述')
  }

  await route('editor')
  await press('lib-mode-batch')
  // `at` is 0 for the first group and 1 for the second, so only the second is tied to one person.
  for (const [at, theme] of ['养花的水', '挑花的眼光'].entries()) {
    await press('lib-add-group')
    await page.fill('[data-group-field=theme]', theme)
    if (at) await choose('固定出镜人物', '小满')
  }
  await page.click('[data-lib-batch-tab=allocation]')
  // The plan is complete although there are no opening clips; that part is skipped and not treated
  // as an obstacle.
  await page.waitForSelector('text=6条 · 可制作6条 · 提示6条')
  await page.waitForSelector('text=片头库无可用资源，已跳过')
  await press('preflight')
  await press('lib-start')
  // Six rows are in the table but only four are shown, so the two counts have to be taken
  // differently.
  assert.equal(await page.locator('tbody tr').count(), 6)
  assert.equal(await page.locator('tbody tr:visible').count(), 4)

  await press('inspect-')
  // Confirms the five stages of one video in turn; at 1, the second, the script has to be there
  // before it can be confirmed.
  for (let phase = 0; phase < 5; phase++) {
    if (phase === 1) await page.fill('#stage-script', '三天换一次水，花能多开一周。') // a new project has no script yet
    await press('confirm-stage')
  }
  await page.waitForSelector('.vc-works h3:has-text("养花的水 · 1")')
})

test('a narration becomes a video, which is exported and posted as a demonstration', async () => {
  await route('editor')
  await press('lib-mode-single')
  await press('sc-appearance')
  await page.click('[data-sc-appearance]:has-text("小满")')
  await page.fill('#sc-script', '花瓶里的水，放三分之一就够。')
  await press('sc-generate')
  await page.waitForSelector('dialog h2:has-text("视频已就绪")')
  // The download is awaited together with the press, for the same reason as a file chooser. Its
  // name comes from the script, and either video format will do.
  const [file] = await Promise.all([page.waitForEvent('download'), press('sc-result-export')])
  assert.match(file.suggestedFilename(), /^花瓶里的水，放三分之一就够。\.(mp4|webm)$/)
  await press('sc-result-works')

  await press('select-works')
  await press('prepare-publish')
  await page.click('[data-publish-tab=accounts]')
  await page.click('label:has-text("花间日常 · 抖音")')
  await press('review-publication')
  // The two works are the one finished from the batch and the one just narrated; with one account
  // that makes 2 × 1 = 2 posts.
  await page.waitForSelector('text=2 条作品 × 1 个账号 = 2 条发布任务')
  await press('create-publications')
  // Each button appears through the step before it, so the order is fixed: start, look over,
  // confirm, then ask for the outcome.
  await press('publication-start-')
  await press('publication-review-')
  await press('publication-confirm')
  await press('publication-query-')
  await page.waitForSelector('text=已发布 · 演示')
})

test('a reload keeps what was arranged, and asks again for the user’s files', async () => {
  await page.reload()
  await page.waitForSelector('.project:has-text("春日花店")')
  await route('prepare')
  await page.waitForSelector('text=需重选文件')
  // The page keeps its records over a reload but not its hold on the file, so the same clip is
  // chosen again.
  await chooseFile(() => press('lib-reselect-'), clip('person-0'))
  await page.waitForSelector('text=已人工描述') // the same file: what was said of it still holds
  await route('queue')
  await page.waitForSelector('text=还没有制作任务')
})

test('who has left a project comes back, with voice and appearances', async () => {
  await route('prepare')
  const people = () => page.locator('[aria-label=工程人物] button').allTextContents()
  const before = await people()
  await press('lib-remove-person-')
  await press('lib-confirm-person-remove')
  // The first person was removed, so the others must remain in their order.
  assert.deepEqual(await people(), before.slice(1))
  await press('lib-reuse')
  await page.click(`dialog label:has-text("${before[0]}")`)
  await press('lib-reuse-save')
  // Who comes back may stand at another place in the list, so both sides are sorted before they
  // are compared.
  assert.deepEqual((await people()).sort(), before.toSorted())
})

test('a template that is chosen for a group brings its subtitles back', async () => {
  await route('editor')
  await press('lib-mode-batch')
  await page.click('[data-lib-batch-tab=subtitles]')
  // Switching subtitles off takes the live caption away; the template chosen for the group has to
  // undo that.
  await press('subtitle-none')
  await page.waitForSelector('.caption-live', { state: 'detached' })
  await page.click('[data-lib-batch-tab=groups]')
  await choose('组字幕模板', '电影旁白')
  await page.click('[data-lib-batch-tab=subtitles]')
  await page.waitForSelector('.caption-live')
  // The next test fills in the script of the single mode and needs it open.
  await press('lib-mode-single')
})

test('an earlier tab takes nothing from a later one, neither in its own work nor when it is left', async () => {
  // A page of the same context shares the browser's storage with the first, as two tabs of one
  // user do.
  const later = await page.context().newPage()
  await later.goto(page.url())
  const make = async (name: string) => {
    await later.click('[data-action=projects]')
    await later.click('[data-action=kx-project-new]')
    await later.fill('#kx-project-name', name)
    await later.click('[data-action=kx-project-create]')
    await later.waitForSelector(`.project:has-text("${name}")`)
  }
  await make('秋日热饮')
  // The project made last is the open one, so the person is taken into this one and not into 秋日热饮.
  await make('夏日冰饮')
  await later.click('[data-action=lib-reuse]')
  await later.click('dialog label:has-text("秋澄")')
  await later.click('[data-action=lib-reuse-save]')
  await route('editor')
  await page.fill('#sc-script', '先写一句。')
  await route('prepare') // by now it knows both projects and the person

  // Renames the person and deletes a project while the first tab still holds what it read before.
  await later.click('[data-action^=lib-edit-person-]')
  await later.fill('#lib-person-name', '店长秋澄')
  await later.click('[data-action=lib-person-save]')
  await later.click('[data-action=projects]')
  await later.click('[aria-label="删除工程 秋日热饮"]')
  await later.click('[data-action=kx-project-remove]')
  await later.waitForSelector('[aria-label="删除工程 秋日热饮"]', { state: 'detached' })
  await route('editor')
  // Writing here makes the older tab save its own work, and the reload makes it leave. Neither may
  // bring back the deleted project or the person's former name.
  await page.fill('#sc-script', '再写一句。')
  await page.reload()
  await press('projects')
  assert.equal(await page.locator('dialog:has-text("秋日热饮")').count(), 0)
  await page.click('dialog [data-engineering-switch]:has-text("夏日冰饮")')
  await page.waitForSelector('[aria-label=工程人物]:has-text("店长秋澄")')
  await later.close()
})
