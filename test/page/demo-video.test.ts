import assert from 'node:assert/strict'
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import type { Page } from 'playwright-core'
import { command, ffmpeg } from '../../src/desktop/base/media.ts'
import type { DemoSnapshot } from '../../src/earlier/demo/demo-picture.ts'
import { openBrowser } from './browser.ts'
import type {} from './demo-video.ts'

let stage: Awaited<ReturnType<typeof openBrowser>>
let page: Page
let folder: string
let sourceURL: string

const run = (...args: string[]) => command(ffmpeg, ['-v', 'error', ...args])

before(async () => {
  folder = await mkdtemp(join(tmpdir(), 'lanyin-demo-'))
  const green = join(folder, 'green.mp4')
  await run('-f', 'lavfi', '-i', 'color=0x00a000:s=320x180:r=25:d=0.04', '-pix_fmt', 'yuv420p', green)
  sourceURL = `data:video/mp4;base64,${await readFile(green, 'base64')}`
  stage = await openBrowser('test/page/demo-video.ts')
  page = await stage.browser.newPage()
  await page.goto(stage.url)
})
after(async () => {
  await stage.close()
  await rm(folder, { recursive: true })
})

const [width, height] = [360, 640]
const snapshot: DemoSnapshot = {
  outputFrame: {
    known: true,
    profile: 'portrait',
    ratio: '9:16',
    width,
    height,
    fit: 'contain',
    paddingMode: 'background',
    needsPadding: true,
  },
  script: '早上好，欢迎来到花店。\n今天聊聊鲜花',
  packaging: { style: 'title', titleColor: '#FF0000' },
}

/** Records a demonstration and tells how much of its picture has a colour, between two heights from 0 to 1. */
async function record(changes: Partial<DemoSnapshot> = {}) {
  const wanted = { sourceURL, snapshot: { ...snapshot, ...changes } }
  const { file, extension, progress } = await page.evaluate(wanted => makeDemo(wanted), wanted)
  const video = join(folder, `demo.${extension}`)
  await writeFile(video, file.slice(file.indexOf(',') + 1), 'base64')
  await run('-y', '-i', video, '-frames:v', '1', '-pix_fmt', 'rgb24', '-f', 'rawvideo', join(folder, 'picture'))
  const picture = await readFile(join(folder, 'picture'))
  assert.deepEqual([picture.length, progress], [width * height * 3, [0, 100]])
  return (from: number, to: number, color: [number, number, number]) => {
    const [first, last] = [Math.round(from * height) * width, Math.round(to * height) * width]
    let found = 0
    for (let point = first; point < last; point++)
      if (color.every((value, channel) => Math.abs(picture[point * 3 + channel]! - value) < 16)) found++
    return found / (last - first)
  }
}

test('a presenter is recorded in the frame of the creation, with its words', async () => {
  const share = await record()
  assert.equal(share(0.4, 0.6, [0, 160, 0]), 1, 'the presenter')
  assert.equal(share(0.2, 0.3, [0, 141, 0]), 1, 'a darker one behind')
  assert.ok(share(0.09, 0.13, [255, 0, 0]) > 0.01, 'the title')
  assert.ok(share(0.86, 0.9, [255, 255, 255]) > 0.01, 'the caption')

  const outputFrame = { ...snapshot.outputFrame!, needsPadding: false }
  const bare = await record({ outputFrame, subtitle: 'none', packaging: { style: 'clean' } })
  for (const from of [0.09, 0.86]) assert.equal(bare(from, from + 0.04, [0x11, 0x18, 0x27]), 1)
})

test('what can not be recorded is told', async () => {
  const refused = (wanted: { sourceURL: string; snapshot: DemoSnapshot }) =>
    page.evaluate(wanted => makeDemo(wanted).then(String, ({ message }) => message), wanted)
  assert.equal(await refused({ sourceURL: '', snapshot }), '形象视频不可用，请重新选择文件')
  assert.equal(await refused({ sourceURL: 'data:video/mp4,x', snapshot }), '视频无法读取，请重新选择文件')
  assert.equal(await refused({ sourceURL, snapshot: { script: '' } }), '视频尺寸尚未识别，请重新选择形象')
})
