import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { RenderPlan, StoryboardScene } from '../../../shared/video/render-plan.ts'
import { createDefaultVisualElements } from '../../../shared/video/visual-elements.ts'
import { withoutGaps } from './gaps.ts'

test('where the storyboard has nothing for long, the title or the sentence is large', () => {
  const cues = ['先说一句', '再说一句', '对了，很多人一生气，就走了', '短', '最后一句'].map((text, i) => ({
    start: i * 4,
    end: i * 4 + 3,
    text: `${text}。`,
    sentenceIndex: i,
  }))
  const subtitleCues = cues.map(({ start, end, text }, i) => {
    return {
      id: `subtitle-${i}`,
      text: text.replace(/[，。]/g, ''),
      start,
      end: text === '短。' ? start + 1 : end,
      x: 50,
      y: 88,
    }
  })
  const scenes = [
    { id: 'scene-0', heading: '', items: ['一项'], start: 2, end: 7, itemStarts: [3] },
    { id: 'scene-1', items: ['一项'], start: 16, end: 19, itemStarts: [17] },
  ] as StoryboardScene[]
  const shown = (duration: number, change: object = {}) => {
    const visualElements = { ...createDefaultVisualElements(), ...change }
    const plan = { title: '标题', duration, scenes, cues, subtitleCues, visualElements }
    return withoutGaps(plan as unknown as RenderPlan).map(
      ({ id, heading = '', start, end }) => `${id} ${heading} ${start}-${end}`,
    )
  }
  const planned = ['scene-0  2-7', 'scene-1  16-19']
  const stays = ['scene-0  2-8.545', 'scene-1  16-20'] // until the next one comes
  const said = 'scene-subtitle-2 很多人一生气\u2002就走了 8.545-12'
  assert.deepEqual(shown(20), ['scene-title 标题 0-2', stays[0], said, stays[1]])
  assert.deepEqual(shown(26).at(-1), 'scene-ending 标题 22-26', 'nothing is said at the end')
  scenes[0] = { ...scenes[0]!, start: 0.3, presenter: 'circle' }
  assert.deepEqual(shown(20).slice(0, 2), ['scene-title 标题 0-2', stays[0]])
  scenes[0].end = 2.9
  assert.deepEqual(
    shown(20).slice(0, 2),
    ['scene-title 标题 0-4', 'scene-subtitle-1 再说一句 4-8.545'],
    'or leaves it out',
  )
  scenes[0].materialId = 'a'
  assert.deepEqual(shown(20).slice(0, 2), ['scene-title 标题 0-2', 'scene-0  2-5'], 'but for a picture of the user')
  delete scenes[0].materialId
  Object.assign(scenes[0], { start: 4, end: 7 })
  assert.equal(shown(20)[0], 'scene-title 标题 0-4', 'the title stays until a sentence begins')
  scenes[0].start = 5
  assert.equal(shown(20)[0], 'scene-title 标题 0-5', 'or until the scene, when that sentence could not be read')
  const last = { id: 'subtitle-5', text: '你家是哪一种', start: 20, end: 22, x: 50, y: 88 }
  subtitleCues.push(last)
  assert.equal(shown(22.4).at(-1), 'scene-subtitle-5 你家是哪一种 20-22.4', 'and a video with its last one')
  subtitleCues.pop()
  scenes[0].start = 2
  cues[2]!.text = '我想了很久，还是没有说。'
  subtitleCues[2]!.text = '我想了很久还是没有说'
  const clauses = ['scene-subtitle-2 我想了很久 8-9.5', 'scene-subtitle-2-1 还是没有说 9.5-12']
  assert.deepEqual(shown(20).slice(2, 4), clauses, 'each clause that can be read has its moment')
  cues[2]!.text = '我想了很久，还是没有说，然后，他走了。'
  subtitleCues[2]!.text = '我想了很久还是没有说然后'
  assert.match(shown(20)[2]!, /^scene-subtitle-2 我想了很久\u2002还是没有说 /, 'what leads on is left out at the end')
  cues[2]!.text = '第二，吃完酸的马上刷。'
  subtitleCues[2]!.text = '第二吃完酸的马上刷'
  assert.match(shown(20)[2]!, /^scene-subtitle-2 第二\u2002吃完酸的马上刷 /, 'what is counted keeps its number')
  cues[2]!.text = '我想了很久，还是没有说。'
  subtitleCues[2]!.text = '我想了很久还是没有说'
  scenes[0].end = 12
  const own = shown(20, { motionMode: 'fixed' }).slice(1, 3)
  assert.deepEqual(own, ['scene-0  2-8', clauses[0]], 'a scene that has said everything gives way to the next sentence')
  scenes[0].end = 7
  const beside = () => shown(26, { presenterMode: 'fixed', presenter: 'circle' })
  assert.deepEqual(beside(), ['scene-title 标题 0-2', ...planned], 'the composition writes what is said')
  scenes[0].heading = '标题'
  assert.equal(beside().length, 2, 'a title that the first scene has is there once')
})

test('after a while beside texts the presenter fills the frame again, with a scene that lists little', () => {
  const lists = [1, 2, 3, 1, 2, 1]
  const scenes = lists.map((count, i) => {
    const [start, items] = [3 + 6 * i, ['一', '二', '三'].slice(0, count)]
    return { id: `scene-${i}`, heading: '', items, start, end: start + 6, itemStarts: [start], presenter: 'circle' }
  })
  const visualElements = { ...createDefaultVisualElements(), motionMode: 'fixed' }
  const plan = { title: '标题', duration: 39, scenes, cues: [], visualElements }
  const shown = withoutGaps(plan as unknown as RenderPlan).map(({ presenter }) => presenter)
  assert.deepEqual(shown, ['full', 'circle', 'circle', 'circle', 'full', 'circle', 'circle'])
})

test('before that the talk takes over with the last of two things, and the first one keeps its drawing', () => {
  const said = [['花一开，把花粉揪掉。', 12, 15.8] as const, ['能多开三四天。', 16, 19.4] as const]
  const cues = said.map(([text, start, end], sentenceIndex) => ({ text, start, end, sentenceIndex }))
  const shown = (type: string) => {
    const scenes = [
      { id: 'scene-0', heading: '先做三步', items: ['斜剪', '摘叶', '放水'], start: 3, end: 12, itemStarts: [3, 6, 9] },
      {
        id: 'scene-1',
        type,
        heading: '花一开',
        items: ['揪花粉', '多开几天'],
        start: 12,
        end: 19.5,
        itemStarts: [13, 16],
      },
      {
        id: 'scene-2',
        heading: '平时',
        items: ['换水', '再剪', '避光'],
        start: 19.5,
        end: 26,
        itemStarts: [20, 22, 24],
      },
    ].map(one => ({ type: 'process', ...one, presenter: 'circle' }))
    const plan = { title: '养百合', duration: 26, scenes, cues, visualElements: createDefaultVisualElements() }
    return withoutGaps(plan as unknown as RenderPlan)
      .slice(2, -1)
      .map(({ presenter, heading, items, start }) => [start, presenter, heading, items.length].join(' '))
  }
  assert.deepEqual(shown('features'), ['12 circle 花一开 1', '16 full 能多开三四天 1'])
  assert.deepEqual(shown('process'), ['12 full 花一开 2'], 'steps stay together')
})

test('what makes people stay is large after a title that lacks it', () => {
  const opening = (title: string, ...said: [text: string, start: number, end: number][]) => {
    const cues = said.map(([text, start, end], sentenceIndex) => ({ text, start, end, sentenceIndex }))
    const subtitleCues = cues.map(({ text, start, end }, i) => {
      return { id: `subtitle-${i}`, text: text.replace(/[，。？]/g, ''), start, end, x: 50, y: 88 }
    })
    const list = {
      id: 'scene-0',
      heading: '',
      items: ['一项'],
      start: 8,
      end: 14,
      itemStarts: [9],
      presenter: 'circle',
    }
    const plan = {
      title,
      duration: 20,
      scenes: [list],
      cues,
      subtitleCues,
      visualElements: createDefaultVisualElements(),
    }
    return withoutGaps(plan as unknown as RenderPlan)
      .slice(0, 2)
      .map(({ heading, start, end }) => `${heading} ${start}-${end}`)
  }
  const savings = ['存款从八万掉到五万二，', 1.9, 4.3] as const
  const next = ['想辞职的听我说。', 4.8, 7.4] as const
  assert.deepEqual(opening('裸辞的实话', ['我裸辞第三个月，', 0.1, 1.9], [...savings], [...next]), [
    '裸辞的实话 0-2',
    '存款从八万掉到五万二 2-4.8',
  ])
  assert.equal(
    opening('存款八万掉到五万', ['我裸辞了，', 0.1, 1.9], [...savings], [...next])[0],
    '存款八万掉到五万 0-4.8',
  )
  const hours = ['昨天跑了十一个小时，流水四百二十块，', 0.2, 3.5] as const
  assert.equal(opening('跑单11小时流水420', [...hours], [...next])[0], '跑单11小时流水420 0-4.8', 'in figures, too')
  const tea = ['喝茶和喝咖啡，哪个更提神？', 0.1, 3.2] as const
  assert.equal(opening('喝茶还是喝咖啡', [...tea], [...next])[1], '哪个更提神？ 2-4.8')
  const desk = ['我在银行坐柜台，坐了九年。', 0.1, 3.2] as const
  assert.equal(opening('十万块怎么存', [...desk], [...next])[1], '我在银行坐柜台\u2002坐了九年 2-4.8', 'not in prison')
  const test = ['我教了十二年车，科目二挂得最多的，', 0.1, 3.3] as const
  assert.equal(
    opening('科目二挂得最多的是起步', [...test], [...next])[0],
    '科目二挂得最多的是起步 0-4.8',
    'never what is over',
  )
  const phone = ['一天刷视频刷了六个小时，我人都傻了。', 2.8, 6.4] as const
  assert.deepEqual(opening('一天刷视频六个小时', ['上个月看了眼手机，', 0.1, 1.9], [...phone]), [
    '一天刷视频六个小时 0-5.275',
    '我人都傻了 5.275-8',
  ])
})

test('a heading that says what was just said never stands alone', () => {
  const begins = (heading: string, ...said: [text: string, start: number, end: number][]) => {
    const cues = said.map(([text, start, end], sentenceIndex) => ({ text, start, end, sentenceIndex }))
    const list = { id: 'scene-0', heading, items: ['看瓜蒂', '看花纹'], presenter: 'circle' }
    const scenes = [{ ...list, start: 3, end: 12, itemStarts: [said.length ? 8 : 4.5, 9] }]
    const visualElements = createDefaultVisualElements()
    const plan = { title: '挑西瓜看两处', duration: 12, scenes, cues, visualElements }
    const { start, itemStarts } = withoutGaps(plan as unknown as RenderPlan).find(({ id }) => id === 'scene-0')!
    return [start, itemStarts[0]]
  }
  assert.deepEqual(
    ['挑西瓜', '老板教你'].map(heading => begins(heading)),
    [
      [3, 3],
      [3, 4.5],
    ],
  )
  const first = ['老板教你两招。', 2.8, 6] as const
  assert.deepEqual(begins('老板教你两招', [...first], ['拿起来看瓜蒂。', 6.6, 9]), [6.6, 6.6])
  assert.deepEqual(begins('老板教你两招', [...first]), [8, 8])
  assert.deepEqual(begins('先别急着买', [...first]), [6.5, 8])
  assert.deepEqual(begins('先别急着买', ['那到底先看哪里？', 5, 7.6]), [8, 8], 'an answer comes at once')
})

test('the sentence that people remember is large, however short it is, and without what only leads to it', () => {
  const shown = (...said: [text: string, start: number, end: number][]) => {
    const cues = said.map(([text, start, end], sentenceIndex) => ({ text, start, end, sentenceIndex }))
    const list = { id: 'scene-0', heading: '每天三组', items: ['一组30秒', '慢慢来'], presenter: 'circle' }
    const scenes = [{ ...list, start: 9.3, end: 14, itemStarts: [9.5, 11] }]
    const plan = { title: '平板支撑', duration: 14, scenes, cues, visualElements: createDefaultVisualElements() }
    const large = withoutGaps(plan as unknown as RenderPlan).map(
      ({ heading, start, end }) => `${heading} ${start}-${end}`,
    )
    return large.at(-2)
  }
  assert.equal(shown(['你就开始抖。', 3, 7.8], ['抖就对了。', 8, 8.6], ['每天三组。', 9.06, 11]), '抖就对了 8-9.2')
  assert.equal(shown(['更要紧的是，我们家不吵架了。', 3, 7]), '我们家不吵架了 4.667-7')
  for (const times of ['每天9:00-21:00都开门', '每天9:00至21:00都开门'])
    assert.equal(shown([times, 3, 7]), `${times} 3-7`)
  assert.equal(
    shown(['你别急着叫我，先往水箱里滴酱油。', 7.6, 11.35]),
    '你别急着叫我 7.6-9.3',
    'the rest is in the scene',
  )
})

test('a video ends with whoever speaks, as soon as its last scene has said everything', () => {
  const ending = (last: string, change: object = {}) => {
    const cues = [{ text: last, start: 9, end: 14.25, sentenceIndex: 0 }]
    const list = { id: 'scene-0', type: 'price', heading: '剪头', items: ['还是20元', '不办卡'], presenter: 'circle' }
    const scenes = [{ ...list, start: 4, end: 14.25, itemStarts: [5, 9], ...change }]
    const plan = { title: '三十八年', duration: 15, scenes, cues, visualElements: createDefaultVisualElements() }
    return withoutGaps(plan as unknown as RenderPlan)
      .slice(1)
      .map(({ heading, items, start, end }) => `${heading} ${items.length} ${start}-${end}`)
  }
  const pay = '我不办卡，剪一次给一次钱，心里踏实。'
  const said = ['我不办卡\u2002剪一次给一次钱 1 9-12.85', '心里踏实 1 12.85-15']
  assert.deepEqual(ending(pay), ['剪头 1 4-9', ...said], 'a short clause shares its moment with the next')
  const steps = { type: 'process' }
  assert.deepEqual(ending(pay, steps), ['剪头 2 4-12.85', said[1]], 'steps stay together')
  assert.deepEqual(ending('剪一次给一次钱不办卡。', steps), ['剪头 2 4-15'], 'what an item says is its own')
  assert.deepEqual(ending(pay, { materialId: 'a' }), ['剪头 2 4-14.25'])
})

test('what only tells when something is so is not large without that', () => {
  const said = [['你要来就赶早，十二点半以后，', 3, 6.4] as const, ['真不一定有了。', 6.4, 8.5] as const]
  const plan = {
    title: '哪家面好吃',
    duration: 9,
    scenes: [{ id: 'scene-0', heading: '', items: ['一项'], start: 9, end: 9, itemStarts: [9] }],
    cues: said.map(([text, start, end], sentenceIndex) => ({ text, start, end, sentenceIndex })),
    subtitleCues: said.map(([text, start, end]) => ({
      id: text,
      text: text.replace(/\p{P}/gu, ''),
      start,
      end,
      y: 88,
    })),
    visualElements: createDefaultVisualElements(),
  }
  const shown = withoutGaps(plan as unknown as RenderPlan).map(({ heading }) => heading.replaceAll('\u2002', ' '))
  assert.deepEqual(shown.slice(1, 3), ['你要来就赶早', '十二点半以后 真不一定有了'])
})
