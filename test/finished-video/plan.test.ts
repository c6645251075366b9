import assert from 'node:assert/strict'
import { randomUUID } from 'node:crypto'
import { copyFileSync, existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { commit } from '../../src/desktop/render/render-receipt.ts'
import { createDefaultVisualElements } from '../../src/shared/video/visual-elements.ts'
import { openWithTalk } from './talk.ts'

test('a plan is tried out, corrected, rendered, finished and exported', async t => {
  let target = ''
  const opened = await openWithTalk(t, { openFolder: async () => target })
  const { host, engine, folder, own, mainId, insight } = opened
  const visualElements = createDefaultVisualElements()
  const config = { ...own, mainId, style: 'elements', visualElements, subtitlePreset: 'clean', soundMode: 'rich' }
  const planned = await host.preparePackaging(config)
  const cues = planned.plan!.subtitleCues!
  assert.ok(cues.length >= 5 && planned.plan!.scenes!.length >= 2)

  const preview = await host.previewStyle({ ...config, planId: planned.id })
  assert.deepEqual([preview.id, preview.html, preview.duration! <= 8.2], [planned.id, undefined, true])
  const again = await host.previewStyle({ ...config, planId: planned.id })
  assert.equal(again.url, preview.url, 'a video with graphics of its own is rendered once')

  const fixed = { ...config, visualElements: { ...visualElements, motionMode: 'fixed' as const } }
  const page = await host.previewStyle(fixed)
  assert.match(page.html!, /<video[^>]* src="\/media\/output-/)
  assert.doesNotMatch(page.html!, /<script>/, 'scripts come from files')
  assert.equal((await host.previewStyle({ ...fixed, planId: page.id })).html, page.html)
  assert.equal(readdirSync(join(folder, 'Library/previews')).length, 2)

  // An earlier run left a file that is no video of this talk: refused once, it must not be found again.
  const part = join(folder, 'Library/outputs', `${planned.id}.part.mp4`)
  copyFileSync(engine.file((await host.resources()).characters[0]!.id), part)
  await commit(engine.find('render', planned.id)!, part, engine.save)
  const refused = { message: '合成结果的音视频或尺寸校验未通过' }
  await assert.rejects(host.render({ ...config, planId: planned.id }), refused)
  assert.ok(!existsSync(part) && !engine.find('render', planned.id)!.renderReceipt)

  const corrected = cues.map((cue, i) => (i < 3 ? { ...cue, text: `改过的第${i + 1}句<b>` } : cue))
  const edit = (list: typeof cues) =>
    host.editPackaging({ ...own, planId: planned.id, edits: { kind: 'subtitles', cues: list } })
  await assert.rejects(edit([{ ...cues[0]!, text: '字'.repeat(17) }]), { message: /^第 1 条字幕/ })
  const edited = await edit(corrected)
  assert.deepEqual(engine.find('render', planned.id)!.plan!.subtitleCues, cues, 'the source stays as it was')

  const request = { ...own, planId: edited.id, requestId: randomUUID() }
  const [first, second] = await Promise.all([host.recompose(request), host.recompose(request)])
  assert.equal(first.id, second.id)
  const shows = (id: string, text: string) =>
    readFileSync(join(folder, 'Library/renders', id, 'index.html'), 'utf8').includes(text)
  assert.ok(!shows(first.id, 'id="caption-0"'), 'the page draws the subtitles over this one')

  const final = await host.finalizePackaging({ ...own, planId: first.id })
  assert.notEqual(final.id, first.id)
  assert.ok(shows(final.id, '改过的第3句&lt;b&gt;'))
  assert.equal((await host.finalizePackaging({ ...own, planId: final.id })).id, final.id)
  const made = readdirSync(join(folder, 'Library/renders', final.id))
  assert.deepEqual(made.sort(), ['index.html', 'plan.json', 'quality.json', 'render.log'])
  assert.equal((await insight()).calls.filter(({ model }) => model === '/v1/chat/completions').length, 3)

  // Corrections belong to the talk: they are there with other music too, and in a video from before the last of them.
  const subtitlesOf = ({ plan }: typeof final) => plan!.subtitleCues!.map(({ text, y }) => [text, y])
  const louder = await host.render({ ...config, volume: 30 })
  assert.deepEqual(subtitlesOf(louder), subtitlesOf(edited))
  const moved = corrected.map(cue => ({ ...cue, y: 20 }))
  const last = await host.editPackaging({ ...own, planId: first.id, edits: { kind: 'subtitles', cues: moved } })
  const later = await host.render({ ...config, volume: 30 })
  assert.deepEqual([subtitlesOf(later), later.outputId], [subtitlesOf(last), louder.outputId])
  assert.ok(!(await host.render({ ...config, previewSeconds: 1 })).plan!.subtitleEdited, 'a preview takes none')

  target = join(folder, '导出')
  mkdirSync(target)
  writeFileSync(join(target, '咖啡.vtt'), '')
  await host.exportBundle({ taskId: final.id, title: '咖啡' })
  const names = ['.jpg', '.mp4', '.srt', '.vtt', '-检查报告.json'].map(ending => `咖啡 (1)${ending}`)
  assert.deepEqual(readdirSync(target).sort(), [...names, '咖啡.vtt'].sort())
  assert.match(readFileSync(join(target, '咖啡 (1).srt'), 'utf8'), /改过的第1句<b>/)
})
