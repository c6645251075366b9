/*
 * Runs the assets screen against started services with real audio and video files, most of them
 * generated by FFmpeg in the test's folder. Each test gets its own folder, services and signed-in
 * page from `openLibrary`, and works on named rows in the lists. Files for the system's file
 * dialog are handed over through the shared `chosen` array, while a voice recording goes into the
 * page's own file input. The tests then look at three places: what the page shows, the page's
 * local state, and the files under `Library` on disk.
 */
import assert from 'node:assert/strict'
import { existsSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { signIn } from '../../dev/stand-ins/account/sign-in.ts'
import { startServices } from '../../dev/stand-ins/account/start.ts'
import { command, ffmpeg } from '../../src/desktop/base/media.ts'
import { catalog, shipped } from '../../src/desktop/base/resources.ts'
import { dataFolder, pickFiles, startApplication } from './application.ts'
import { told } from './drive.ts'

// Voices, music and materials of the user's own in the real window: brought in, made, used and thrown away.

async function openLibrary(t: Parameters<typeof dataFolder>[0]) {
  const folder = dataFolder(t)
  const { origin: server, stop } = await startServices()
  t.after(stop)
  // The dialog hands out this very array, so a test pushes its paths into it before it clicks
  // import. Left empty, it stands for a dialog in which nothing was chosen.
  const chosen: string[] = []
  const dialogs = { openFiles: async () => chosen, ask: async () => true }
  const { page } = (await startApplication({ folder, server, dialogs }))!
  await signIn(page)
  await page.click('[data-route=assets]')
  const go = (tab: string) => page.click(`[data-action=sound-tab][data-id=${tab}]`)
  // `text-is` matches the whole name, so a row is not confused with another whose name merely
  // contains it.
  const row = (name: string) => page.locator(`.sounds li:has(b:text-is("${name}"))`)
  return { folder, page, chosen, go, row }
}

test('a voice is made from a recording, speaks, is lost and can be removed', async t => {
  const { folder, page, go, row } = await openLibrary(t)
  const recording = join(folder, 'me.m4a')
  const speaker = shipped('vocaret-voices', catalog().voices[0]!.previewFile!)
  // The preview is looped five more times and cut at six seconds, so a short clip still gives a
  // recording of some length: a 2-second preview would yield 12 seconds, of which 6 are kept.
  await command(ffmpeg, ['-v', 'error', '-stream_loop', '5', '-i', speaker, '-t', '6', '-c:a', 'aac', recording])
  await go('voices')
  await page.click('[data-action=voice-create]')
  await page.fill('#user-voice-name', '我的日常旁白')
  // Confirmed with a name but no recording, then with a recording but no name: each gap has its
  // own message, and the dialog stays open for the next try.
  await page.click('dialog .primary')
  await page.waitForSelector('#voice-create-error:text("请拖入或选择参考录音")')
  await pickFiles(page, 'dialog input[type=file]', recording)
  await page.fill('#user-voice-name', '')
  await page.click('dialog .primary')
  await page.waitForSelector('#voice-create-error:text("请填写 1–40 字的音色名称")')
  await page.fill('#user-voice-name', '我的日常旁白')
  await page.click('dialog .primary')
  await row('我的日常旁白').waitFor()
  assert.match((await page.textContent('.sounds li'))!, /我的日常旁白我的音色/, "the user's own come first")
  await row('我的日常旁白').getByLabel('播放').click()
  // Playback is proven by the clock of the audio element moving, not by the look of the button.
  await page.waitForFunction(() => document.querySelector('audio')!.currentTime > 0.1)

  await page.click('[data-action=voice-generate]')
  // The id is made by the application, so it is read from the page's state; it picks the voice in
  // the list here and names its file on disk further down.
  const id = await page.evaluate(() => window.vocaretLocal.state.voices.find(({ custom }) => custom)!.id)
  // `force` skips Playwright's checks that the select can be seen and used.
  await page.selectOption('#voice-select', id, { force: true })
  await page.fill('#speech-text', '主花一支就够，剩下的交给叶材。')
  await page.click('#speech-generate')
  await page.waitForSelector('#speech-result-status:text("配音已保存")')
  await page.click('dialog [data-voice-play]')
  await page.waitForFunction(() => document.querySelector<HTMLAudioElement>('dialog audio')!.currentTime > 0)
  await page.click('dialog footer [data-vc-close]')

  const file = join(folder, 'Library', 'voices', `${id}.wav`)
  assert.ok(existsSync(file))
  // The recording vanishes behind the application's back. The reload makes the page read its state
  // afresh, and the voice must then still be listed, marked as lost, and removable.
  rmSync(file)
  await page.reload()
  await page.click('[data-route=ai]')
  await page.waitForSelector('text=开始第一条口播创作') // a narration alone makes no creation
  await page.click('[data-route=assets]')
  await go('voices')
  await page.click('[data-action=voice-generate]')
  await page.waitForSelector('dialog .sounds li:has-text("我的配音主花一支就够")')
  await page.getByLabel('删除我的配音').click()
  await page.click('#app-confirm-button-1')
  // The narration is removed before the voice, while the dialog holds this one entry; waiting for
  // no `li` at all therefore proves that it has gone.
  await page.waitForSelector('dialog .sounds li', { state: 'detached' })
  await page.click('dialog footer [data-vc-close]')
  await row('我的日常旁白').getByText('录音已失联').waitFor()
  await row('我的日常旁白').getByLabel('删除').click()
  await page.click('#app-confirm-button-1')
  await row('我的日常旁白').waitFor({ state: 'detached' })
})

test('music is brought in and made, gets another name, and goes under a video or away', async t => {
  const { folder, page, chosen, go, row } = await openLibrary(t)
  const song = join(folder, '店里常放的那首.wav')
  await command(ffmpeg, ['-v', 'error', '-f', 'lavfi', '-i', 'sine=d=8', song])
  // Has to come before the import is clicked, as the dialog answers with whatever the array holds
  // at that moment.
  chosen.push(song)
  await go('bgm')
  const menu = async (name: string, action: string) => {
    await row(name).getByLabel('更多操作').click()
    await page.click(`.music-menu [data-action=${action}]`)
  }
  await page.click('[data-action=music-import]')
  await row('店里常放的那首').waitFor()

  await page.fill('#music-name', '花市清晨')
  await page.fill('#music-prompt', '轻柔、明亮')
  await page.click('[data-action=music-generate]')
  await page.waitForSelector('.sounds li:has-text("花市清晨"):has-text("AI 配乐 · 30秒 · 纯音乐")')
  assert.equal(await page.inputValue('#music-name'), '花市清晨', 'what was typed stays')
  await row('花市清晨').getByLabel('播放').click()
  // The second song is started while the first is playing; its button turning to pause shows that
  // the page has taken it over.
  await row('店里常放的那首').getByLabel('播放').click()
  await row('店里常放的那首').getByLabel('暂停').waitFor()
  const playing = () =>
    page.evaluate(() => [...document.querySelectorAll('audio')].filter(({ paused }) => !paused).length)
  // Waits until something has really been heard before counting. Counting at once could find
  // players that have not started yet.
  await page.waitForFunction(() => [...document.querySelectorAll('audio')].some(({ currentTime }) => currentTime > 0.1))
  assert.equal(await playing(), 1, 'one is heard at a time')

  // The name is changed twice, once for each way of leaving the field: a click elsewhere on the
  // page, then the Enter key. Each new name is used to find the row for the next step, so a name
  // that was not kept stops the test.
  await row('店里常放的那首').getByLabel('更多操作').click()
  await page.fill('.music-menu input', '下雨的时候')
  await page.click('h1:text-is("素材库")')
  await row('下雨的时候').getByLabel('更多操作').click()
  await page.fill('.music-menu input', '雨天')
  await page.keyboard.press('Enter')
  await row('雨天').waitFor()
  await menu('雨天', 'bgm-use')
  await told(page, '背景音乐已选好')
  const music = () =>
    page.evaluate(() => Object.values(window.vocaretLocal.state.creatorDrafts).map(({ music }) => music))
  // The drafts' music values are joined into one string, so it is enough that one draft refers to
  // an imported piece. The same string must hold no such reference after the removal.
  assert.match((await music()).join(), /material-/)

  await page.click('[data-route=assets]')
  await go('bgm')
  await menu('雨天', 'bgm-remove')
  await page.click('#app-confirm-button-1')
  await row('雨天').waitFor({ state: 'detached' })
  assert.doesNotMatch((await music()).join(), /material-/, 'and no video asks for it any more')
  // Removal takes the piece out of the library; the path the user chose it from must be left
  // alone.
  assert.ok(existsSync(song), "the user's own file stays")
})

test('materials come in, are understood, described and removed', async t => {
  const { folder, page, chosen, go } = await openLibrary(t)
  // Only the first path gets a file; nothing is ever written to `broken.mp4`.
  const [clip, broken] = [join(folder, '剪根.mp4'), join(folder, 'broken.mp4')]
  await command(ffmpeg, ['-v', 'error', '-f', 'lavfi', '-i', 'testsrc2=s=270x480:d=3', '-pix_fmt', 'yuv420p', clip])
  // Three paths give one import and two skips: the clip comes in, the second path leads to no
  // file, and the third repeats the first.
  chosen.push(clip, broken, clip)
  await go('videos')
  await page.click('[data-vcm=import]')
  await told(page, '已导入 1 条素材，正在理解内容，跳过 2 条')
  // The card is opened once its placeholder text has gone, that is, after the analysis has filled
  // in a description.
  await page.click('[data-vcm=detail]:has-text("剪根"):not(:has-text("导入后自动分析"))')
  await page.waitForSelector('dialog dd:text("已理解")')
  await page.fill('dialog .editor input', '斜剪两厘米')
  await page.fill('dialog textarea', '切口朝向镜头')
  await page.click('dialog .primary')
  await page.click('[data-vcm=detail]:has-text("斜剪两厘米"):has-text("切口朝向镜头")')
  // Read while the card still exists, because the file of the material is named after this id and
  // is looked for after the removal.
  const id = await page.evaluate(() => document.querySelector<HTMLElement>('[data-vcm=detail]')!.dataset.id!)
  await page.click('dialog .danger')
  await page.click('#app-confirm-button-1')
  await page.waitForSelector('.ui-empty:has-text("添加视频素材")')
  assert.equal(existsSync(join(folder, 'Library', 'materials', `${id}.mp4`)), false)
})
