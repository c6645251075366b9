import assert from 'node:assert/strict'
import { test } from 'node:test'
import { validate } from '../../../../src/desktop/render/planning/storyboard.ts'
import { fromCues } from '../../../../src/shared/video/subtitle-track.ts'
import { createDefaultVisualElements } from '../../../../src/shared/video/visual-elements.ts'
import type { ChatQuestion } from './chat.ts'
import { storyboardQuestion } from './storyboard.ts'

test('a storyboard made from a narration survives its check', async () => {
  const script =
    '手冲咖啡总是发苦？多半是这三个地方错了。第一，水太烫。刚烧开的水会把苦味都冲出来，放到九十二度再冲。' +
    '第二，磨得太细。粉越细，水走得越慢，味道就越重。第三，冲得太久。两分半钟左右就该结束。记住这三点，明早再试一杯。'
  const sentences = script.match(/[^。？]+[。？]/g)!
  let time = 0
  const cues = sentences.map((text, sentenceIndex) => {
    const start = time
    const end = start + text.length * 0.22
    time = end + 0.4
    return { start, end, text, sentenceIndex }
  })
  const segments = fromCues(cues, script).map((segment, index) => ({ ...segment, index }))
  const selection = createDefaultVisualElements()
  const materials = [{ id: 'm', name: '磨豆机', kind: '图片' as const, duration: 5 }]
  const asked = { script, duration: time, segments, materials, selection }
  assert.ok(storyboardQuestion.recognises({ asked } as unknown as ChatQuestion))
  const reply = (await storyboardQuestion.answer({ asked } as unknown as ChatQuestion)) as { scenes: unknown[] }
  const scenes = validate(reply, { segments, duration: time, materials, selection })
  assert.ok(scenes.length >= 3, JSON.stringify(reply.scenes, null, 1))
  assert.equal(scenes.length, reply.scenes.length)
  assert.equal(scenes.filter(({ materialId }) => materialId === 'm').length, 1)
  assert.ok(scenes.every(({ heading, items }) => heading.length <= 18 && items.every(item => item.length <= 18)))
})
