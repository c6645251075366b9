import assert from 'node:assert/strict'
import { test } from 'node:test'
import { presets } from '../../../shared/video/subtitle-styles.ts'
import type { CompositionPlan, CompositionRequest } from './composition-plan.ts'
import { compositionHTML } from './render-composition.ts'

const trap = `</script></style><b onclick="x">'&`
const plan = {
  style: 'title',
  title: trap,
  emphasis: [],
  inserts: [{ materialId: 'a', start: 2, end: 4, sourceStart: 1.5, layout: 'pip' }],
  cues: [{ start: 0, end: 2, text: '你好', sentenceIndex: 0 }],
  duration: 12.3456,
  soundEffects: [0, 1].map(n => ({ id: `${n}`, start: n, duration: 0.4, volume: 0.075 })),
} as unknown as CompositionPlan
const write = (change: Partial<CompositionRequest> = {}) =>
  compositionHTML({ plan, width: 1080, height: 1920, preset: presets[0], ...change })

test('the renderer, previews and checks find what they rely on', async () => {
  const html = await write({ musicVolume: 0.3 })
  assert.match(
    html,
    /<div id="root" data-composition-id="main" data-start="0" data-duration="12.346" data-width="1080" data-height="1920" data-fps="25">/,
  )
  assert.match(
    html,
    /<\/div><script>window\.__timelines=window\.__timelines\|\|\{\};\n[\s\S]*const tl=[\s\S]*<\/script><\/body><\/html>$/,
  )
  assert.ok(!html.includes('__vocaretPaint'))
  const media = [...html.matchAll(/<(?:video|audio)[^>]* src="([^"]+)"[^>]*data-track-index="(\d+)"/g)]
  assert.deepEqual(
    media.map(([, src, track]) => `${src} ${track}`),
    ['main.mp4 0', 'voice.wav 6', 'music.mp3 7', 'insert-0.mp4 2', 'effect-0.mp3 8', 'effect-1.mp3 9'],
  )
  assert.match(html, /src="insert-0.mp4"[^>]*data-has-audio="false"[^>]*data-media-start="1.5"/)
  assert.match(html, /data-volume="0.3" data-fade-in="0.4" data-fade-out="0.5"/)
  assert.ok(!(await write()).includes('music.mp3'))
})

test('no text can become part of the page', async () => {
  const html = await write()
  assert.equal(html.match(/<\/script>/g)!.length, 2)
  assert.equal(html.match(/<\/style>/g)!.length, 1)
  assert.ok(!html.includes('<b '))
  const font = { ...presets[0]!, font: `system:${Buffer.from('a</style><b>').toString('base64url')}` }
  assert.equal((await write({ preset: font })).match(/<\/style>/g)!.length, 1)
})

test('captions are written only where they are wanted', async () => {
  assert.match(await write(), /id="caption-0"/)
  for (const change of [{ preset: undefined }, { plan: { ...plan, omitSubtitles: true } }])
    assert.ok(!(await write(change)).includes('id="caption-0"'))
})
