import assert from 'node:assert/strict'
import { test } from 'node:test'
import { validate } from '../../../../src/desktop/render/planning/storyboard.ts'
import type { StoryboardScene } from '../../../../src/shared/video/render-plan.ts'
import { fromCues } from '../../../../src/shared/video/subtitle-track.ts'
import { createDefaultVisualElements } from '../../../../src/shared/video/visual-elements.ts'
import type { ChatQuestion } from './chat.ts'
import { storyboardQuestion } from './storyboard.ts'

function plan(script: string, materials: { id: string; name: string; kind: '图片'; duration: number }[] = []) {
  let time = 0
  const cues = script.match(/[^。？]+[。？]/g)!.map((text, sentenceIndex) => {
    const start = time
    const end = start + text.length * 0.22
    time = end + 0.4
    return { start, end, text, sentenceIndex }
  })
  const segments = fromCues(cues, script).map((segment, index) => ({ ...segment, index }))
  const selection = createDefaultVisualElements()
  const question = { asked: { script, duration: time, segments, materials, selection } } as unknown as ChatQuestion
  assert.ok(storyboardQuestion.recognises(question))
  const reply = storyboardQuestion.answer(question) as { scenes: unknown[] }
  const scenes = validate(reply, { segments, duration: time, materials, selection })
  assert.equal(scenes.length, reply.scenes.length, 'every scene survives its check')
  return scenes
}

test('a storyboard shows a material once, and short texts', () => {
  const scenes = plan(
    '手冲咖啡总是发苦？多半是这三个地方错了。第一，水太烫。刚烧开的水会把苦味都冲出来，放到九十二度再冲。' +
      '第二，磨得太细。粉越细，水走得越慢，味道就越重。第三，冲得太久。两分半钟左右就该结束。记住这三点，明早再试一杯。',
    [{ id: 'm', name: '磨豆机', kind: '图片', duration: 5 }],
  )
  assert.ok(scenes.length >= 3)
  assert.equal(scenes.filter(({ materialId }) => materialId === 'm').length, 1)
  assert.ok(scenes.every(({ heading, items }) => heading.length <= 18 && items.every(item => item.length <= 18)))
})

test('what a sentence says is all there, in the form that it has', () => {
  const opening = '大家都想知道，这到底是怎么回事？'
  const closing = '听懂的朋友，记得点个收藏再走。'
  const cases: [sentence: string, type: string, heading: string, items: string[]][] = [
    [
      '碗里放三瓣蒜末，两勺生抽，一勺香醋，半勺白糖，一勺辣椒油，再来几滴香油。',
      'features',
      '碗里放',
      ['3瓣蒜末、2勺生抽', '1勺香醋、半勺白糖', '1勺辣椒油、几滴香油'],
    ],
    ['第二个原因，同样的钱，房子小一半，一家人住得憋屈。', 'network', '同样的钱', ['房子小一半', '一家人住得憋屈']],
    ['一对雨刮五十块钱，去店里换要一百五。', 'comparison', '这到底是怎么回事', ['一对雨刮：50块钱', '去店里换要：150']],
    ['9月24日开始预报名，10月8日正式报名。', 'timeline', '这到底是怎么回事', ['9月24日开始预报名', '10月8日正式报名']],
    ['杯身只有两百八十克，比一部手机重一点。', 'price', '杯身只有', ['280克', '比一部手机重一点']],
    ['好吃的东西都不贵，来了就知道。', 'network', '好吃的东西都不贵', ['来了就知道']],
    ['铁锅炖人均60～80元，点小份就够。', 'price', '铁锅炖人均', ['60～80元', '点小份就够']],
    ['换一次滤网，能省5%-15%。', 'price', '换一次滤网，能省', ['5%-15%']],
    ['出门不到30分钟，别关机。', 'network', '出门不到30分钟', ['别关机']],
    ['编译器用GCC 13，别纠结。', 'network', '编译器用GCC 13', ['别纠结']],
    ['出摊时间是7:00-9:30，下雨不出。', 'network', '出摊时间是7:00-9:30', ['下雨不出']],
    ['我家4口人，水果从860元降到512.5元。', 'network', '我家4口人', ['水果从860元降到512.5元']],
    ['第七，每天提交一次，面试官会看。', 'network', '第七，每天提交一次', ['面试官会看']],
    ['2. 镜头先用套头，别急着买定焦。', 'network', '2.镜头先用套头', ['别急着买定焦']],
  ]
  for (const [sentence, ...shown] of cases) {
    const [, { type, heading, items }] = plan(opening + sentence + closing) as [unknown, StoryboardScene]
    assert.deepEqual([type, heading, items], shown)
  }
})

test('a video is called after what happens in it, not after when it did', () => {
  const [{ heading }] = plan('上个月下大雨，我在楼下捡到一只小狗。它浑身湿透了，躲在车底下发抖。') as [StoryboardScene]
  assert.equal(heading, '我在楼下捡到一只小狗')
})
