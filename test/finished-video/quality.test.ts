import assert from 'node:assert/strict'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { openBrowser, openLook } from '../../dev/look-page.ts'
import { looks } from '../../dev/look-samples.ts'
import { command, ffmpeg, probe } from '../../src/desktop/base/media.ts'
import { layoutCheck } from '../../src/desktop/render/checks/layout-check.ts'
import { inspect } from '../../src/desktop/render/checks/quality.ts'

test('the report of a finished video tells what is wrong with it', async t => {
  const folder = mkdtempSync(join(tmpdir(), 'quality-'))
  t.after(() => rmSync(folder, { recursive: true }))
  const look = looks.find(({ name }) => name === 'scenes-circle-portrait')!
  const browser = await openBrowser()
  await openLook(await browser.newPage(), folder, look)
  await browser.close()
  const document = join(folder, `${look.name}.html`)
  const html = readFileSync(document, 'utf8')
  const sound = await layoutCheck(document)
  assert.deepEqual([sound.overflow, sound.graphicsOverflow], [[], []], 'what is on its way is no fault')
  writeFileSync(
    document,
    html.replace('</style>', '#caption-1{font-size:300px!important}#graphic-2{height:90px!important}</style>'),
  )

  const file = join(folder, 'black.mp4')
  const sources = ['-f', 'lavfi', '-i', 'color=black:s=90x160:r=25:d=2', '-f', 'lavfi', '-i', 'anullsrc=d=2']
  await command(ffmpeg, ['-v', 'error', ...sources, file])
  const layout = layoutCheck(document)
  const { checks, status } = await inspect({ file, media: await probe(file), expectedDuration: 2, layout })
  const found = checks.filter(check => check.status === 'fail' || check.status === 'warning')
  assert.deepEqual(
    found.map(({ detail }) => detail),
    [
      '检测到 1.96 秒近黑画面，请检查是否为预期转场',
      '峰值 -91.0 dBFS · 平均 -91.0 dBFS',
      '第 2 条字幕可能超出画面',
      '部分分镜卡片文字可能超出容器，请检查画面',
    ],
  )
  assert.equal(status, 'fail')
})
