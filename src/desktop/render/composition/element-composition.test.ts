import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Head } from '../../../shared/face/head.ts'
import type { MaterialInsert, StoryboardScene, VisualAsset } from '../../../shared/video/render-plan.ts'
import { presets } from '../../../shared/video/subtitle-styles.ts'
import { normalizeVisualElements } from '../../../shared/video/visual-elements.ts'
import type { CompositionPlan } from './composition-plan.ts'
import type { Block, Step } from './document.ts'
import { elementComposition } from './element-composition.ts'
import { type Box, bottomOf, overlap, rightOf } from './geometry.ts'
import { gridOf } from './grid.ts'
import { toHTML } from './markup.ts'
import { focusWindow } from './material-focus.ts'
import { chooseMaterialStyle, chooseMotion } from './option-choice.ts'

const scene = (start: number, change: Partial<StoryboardScene> = {}): StoryboardScene => ({
  id: `scene-${start}`,
  type: 'features',
  goal: '说明',
  heading: '标题',
  items: ['第一', '第二', '第三'],
  itemStarts: [start + 1, start + 2, start + 3],
  start,
  end: start + 5,
  presenter: 'circle',
  layout: 'stack',
  animation: 'build',
  ...change,
})
const insert = (materialId: string, start: number, length = 5): MaterialInsert => ({
  materialId,
  kind: 'image',
  start,
  end: start + length,
  sourceStart: 0,
  layout: 'cover',
})
const asset = (width: number, height: number, description = ''): VisualAsset => ({
  kind: '图片',
  name: '',
  description,
  width,
  height,
})

const open = { presenterMode: 'smart', presenterChoices: ['full', 'circle'], materialsMode: 'smart' }
function compose(
  change: Partial<CompositionPlan>,
  choice: object = {},
  preset = presets[0],
  frame = { width: 1080, height: 1920 },
  head?: Head,
) {
  const visualElements = normalizeVisualElements({
    ...open,
    informationMode: 'smart',
    information: ['subtitles'],
    ...choice,
  })
  const plan = { title: '', emphasis: [], inserts: [], cues: [], duration: 60, ...change, visualElements }
  return elementComposition({ plan: plan as unknown as CompositionPlan, ...frame, preset, head })
}
const ids = (blocks: Block[]) => blocks.map(({ id }) => id)
/** When the presenter moves, and whether to fill the frame. */
const moves = (steps: Step[]) =>
  steps
    .filter(({ target, to, at, duration }) => target === '#main-video' && 'scale' in to && at && duration)
    .map(({ at, to }) => [at, to.scale === 1])

const NEAR: Head = { x: 0.5, y: 0.36, width: 0.36, height: 0.62 } // in a square frame
const FRAMES = [
  [1080, 1920],
  [1080, 1080],
  [1920, 1080],
  [594, 1056],
] as const

test('strips keep clear of the face wherever it is, of the subtitles and of each other', () => {
  const faces: (Head | undefined)[] = [
    undefined,
    { x: 0.5, y: 0.55, width: 0.5, height: 0.4 }, // low and large
    { x: 0.25, y: 0.4, width: 0.2, height: 0.3 }, // at the side
    { x: 0.75, y: 0.4, width: 0.2, height: 0.3 },
    { x: 0.5, y: 0.3, width: 0.12, height: 0.12 }, // far away
    { x: 0.88, y: 0.45, width: 0.3, height: 0.35 }, // cut off by the edge
  ]
  for (const [width, height] of FRAMES)
    for (const face of faces) {
      const {
        heading,
        words,
        face: whole,
        floor,
        window,
      } = gridOf({ width, height }, { top: 0.85 * height, right: 0.9 * width }, face)
      const head = { ...whole, top: whole.top + 0.2 * whole.height, height: 0.8 * whole.height } // without the hair
      const where = JSON.stringify({ width, height, face })
      assert.ok(heading && !overlap(heading, words) && !overlap(heading, head) && !overlap(words, head), where)
      for (const box of [heading, words]) {
        assert.ok(box.width > 0.12 * width && box.height > 0.03 * height, where)
        assert.ok(box.left >= 0 && box.top >= 0 && rightOf(box) <= width && bottomOf(box) <= floor + 1, where)
      }
      assert.ok(bottomOf(window) <= 0.85 * height, where)
    }
})

test('a mouth that is low in the picture stays above the subtitles, and a large head has one text at a time', () => {
  for (const [width, height] of FRAMES)
    for (const face of [
      { x: 0.5, y: 0.6, width: 0.4, height: 0.7 },
      { x: 0.3, y: 0.66, width: 0.3, height: 0.6 },
    ]) {
      const {
        face: seen,
        fills,
        heading,
      } = gridOf({ width, height }, { top: 0.845 * height, right: 0.9 * width }, face)
      assert.ok(bottomOf(seen) - 0.135 * seen.height < 0.845 * height)
      assert.ok(fills.scale > 1 && fills.y + fills.scale * height >= height - 1, 'it fills the frame')
      assert.ok(!heading || heading.height >= 0.06 * Math.min(width, height))
    }
})

test('a face in the window is seen on a phone, whatever the frame, and subtitles never lie on it', () => {
  for (const [width, height, right, least] of [
    [1080, 1920, 1000, 0.2],
    [1080, 1440, 1000, 0.18],
    [1920, 1080, 1480, 0.14],
    [1920, 1080, 1700, 0.08], // long ones leave no room beside them
  ] as const) {
    const top = 0.84 * height
    const { window } = gridOf({ width, height }, { top, right })
    assert.ok(window.width >= least * width && bottomOf(window) <= 0.95 * height, `${width}:${height} ${right}`)
    assert.ok(!overlap(window, { left: 0, top, width: right, height: height - top }))
  }
})

test('the presenter waits in the window through a short pause, and the scene stays with it', () => {
  const pause = (seconds: number) => compose({ scenes: [scene(2), scene(7 + seconds)] })
  const short = pause(1.5)
  assert.deepEqual(moves(short.steps), [
    [2, false],
    [13.3875, true],
  ])
  assert.equal(short.blocks.find(({ id }) => id === 'graphic-0')!.end, 9.25, 'until the next has closed over it')
  const long = pause(2.2)
  assert.equal(moves(long.steps).length, 4)
  assert.equal(long.blocks.find(({ id }) => id === 'graphic-0')!.end, 7.6375, 'until its last sentence is over')
})

test('only steps have a mark before them: nobody knows whether all else that is listed is good', () => {
  const isMarked = (type: string) =>
    toHTML(compose({ scenes: [scene(2, { type })] }).blocks.map(({ content }) => content)).includes('class="mark"')
  assert.ok(isMarked('process'))
  assert.ok(!isMarked('features'))
})

test('what is listed or compared stands there in one size, whatever the frame', () => {
  const lists = [
    { type: 'features', items: ['房租 2500 元', '交通和杂费 700 元', '合计 5000 元'] },
    { type: 'process', items: ['冰袋包上毛巾', '每次15到20分钟', '一天敷三四次', '脚垫得比心脏高'] },
    { type: 'comparison', items: ['球自己会掉', '球越积越多，掉不下来'] },
  ]
  for (const [width, height] of FRAMES)
    for (const list of lists) {
      const said = { ...list, itemStarts: [1, 3, 5, 7], end: 8.5 }
      const { blocks } = compose({ scenes: [scene(1, said)] }, {}, presets[0], { width, height })
      const listed = blocks.find(({ id }) => id === 'graphic-0')!
      const calm = toHTML(listed.content).match(/class="ground calm.*?class="ground loud/gs)!
      const sizes = calm
        .flatMap(row => [...row.matchAll(/class="line" style="font-size:([\d.]+)/g)])
        .map(([, size]) => Number(size))
      assert.equal(calm.length, list.items.length)
      assert.ok(Math.max(...sizes) < 1.05 * Math.min(...sizes), `${list.type} in ${width}×${height}: ${sizes}`)
    }
})

test('the number of a step stands as high as the text beside it, also where that makes way for the window', () => {
  const steps = { type: 'process', items: ['去社保局', '按灵活就业交', '每个月交钱'] }
  const wide = { width: 1920, height: 1080 }
  const { blocks } = compose({ scenes: [scene(1, steps)] }, {}, presets[0], wide)
  const place = 'style="[^"]*?top:([^;]*);[^"]*?height:([^;"]*)[^"]*"'
  const pairs = new RegExp(`class="mark" ${place}>\\d</b><div class="say"[^>]*?${place}`, 'g')
  const found = [...toHTML(blocks.map(({ content }) => content)).matchAll(pairs)]
  assert.ok(found.length)
  for (const [, top, height, ...text] of found) assert.deepEqual(text, [top, height])
})

test('the number of a step stays below the arrow that leads to it, also where its text makes way for the window', () => {
  const steps = { type: 'process', items: ['先别出声', '看猫眼', '说是物业的', '打个电话'], itemStarts: [2, 4, 6, 8] }
  const { blocks } = compose({ scenes: [scene(1, { ...steps, end: 10 })] })
  const marks = /class="mark" style="[^"]*?height:([\d.]+)px[^"]*?font-size:([\d.]+)px/g
  const found = [...toHTML(blocks.map(({ content }) => content)).matchAll(marks)]
  assert.ok(found.length > 4)
  for (const [, height, size] of found) assert.ok(0.73 * Number(size) <= Number(height), `${size} in ${height}`)
})

test('beside a presenter who is fixed to the window, whatever is said fills the frame', () => {
  const fixed = { presenter: 'circle', presenterMode: 'fixed', presenterChoices: ['circle'] }
  const subtitleCues = [0.2, 3, 6].map(start => {
    return { id: `${start}`, text: '一句说出来的话', start, end: start + 2.5, x: 50, y: 88 }
  })
  const cues = [{ start: 0, end: 9, text: '一句说出来的话。', sentenceIndex: 0 }]
  const { presenter, steps, blocks } = compose(
    { cues, subtitleCues, inserts: [insert('a', 5.6, 4)], duration: 12 },
    fixed,
  )
  assert.ok(!String(presenter!.transform).includes('scale(1)'))
  assert.deepEqual(moves(steps), [])
  const shown = blocks
    .filter(({ id }) => /^(graphic|insert)/.test(id!))
    .map(({ start, end }) => [start, end > start + 2])
  assert.deepEqual(shown, [
    [0, true],
    [3, true],
    [5.6, true],
  ])
  assert.ok(!blocks.some(({ kind, start }) => kind === 'caption' && start < 5), 'nothing is written twice')
})

test('each way to show a material looks different', () => {
  for (const presenter of ['full', 'circle'])
    for (const [width, height] of FRAMES.slice(0, 3)) {
      const rooms = ['full', 'card', 'split', 'topbottom'].map(materials => {
        const choice = {
          materials,
          materialsMode: 'fixed',
          materialsChoices: [materials],
          presenter,
          presenterMode: 'fixed',
        }
        const visualAssets = { a: asset(1600, 900) }
        const { blocks } = compose({ inserts: [insert('a', 5)], visualAssets }, choice, presets[0], { width, height })
        const { style } = blocks.find(({ id }) => id === 'insert-0')!
        return [style!.left, style!.top, style!.width, style!.height].map(side => Math.round(Number(side) / 20)).join()
      })
      assert.equal(new Set(rooms).size, 4, `${presenter} ${width} ${height}: ${rooms.join(' ')}`)
    }
})

test('a picture makes way for the talk alone, once all that it says is said, and keeps the presentation that the user chose', () => {
  const shown = scene(2.5, { type: 'material', materialId: 'a', kind: 'image', items: ['不溅水'], end: 12 })
  const plan = { scenes: [shown], inserts: [insert('a', 2.5, 9.5)], visualAssets: { a: asset(1200, 900) } }
  for (const materials of ['card', 'split', 'topbottom'] as const) {
    const { blocks } = compose(plan, { materialsMode: 'custom', materialsChoices: [materials, 'zoom'] })
    const panel = blocks.find(({ id }) => id === 'insert-0')!
    assert.match(panel.kind, new RegExp(`material-${materials}`))
    assert.ok(panel.end < 9)
    assert.deepEqual(ids(blocks.filter(({ kind, end }) => kind !== 'ring' && end > panel.end)), [], materials)
  }
  const cues = [{ text: shown.heading, start: 7.5, end: 8.8, sentenceIndex: 0 }]
  const { blocks } = compose({ ...plan, cues })
  assert.ok(blocks.find(({ id }) => id === 'insert-0')!.end >= 8.8)
  assert.ok(!blocks.some(({ kind }) => kind === 'caption'), 'it is read in the heading')
})

test('nothing lies over a sheet that is read, and one that is longer than the frame scrolls', () => {
  const shown = (width: number, height: number, page: VisualAsset) => {
    const picture = { type: 'material', materialId: 'a', heading: '先看这一栏', items: ['度数'] }
    const plan = { scenes: [scene(5, picture)], inserts: [insert('a', 5)], visualAssets: { a: page } }
    const { blocks, steps } = compose(plan, {}, presets[0], { width, height })
    const over = blocks.some(({ kind }) => kind.includes('scene-headline'))
    return [over, steps.some(({ target, to }) => target === '#insert-0 .asset' && Number(to.y) < 0)]
  }
  const [sheet, phone] = [asset(1600, 1130, '一张验光单'), asset(1080, 2340)]
  assert.deepEqual(shown(1920, 1080, sheet), [false, false])
  for (const description of ['手机截图', '设置里的账户页面'])
    assert.deepEqual(shown(1080, 1920, { ...phone, description }), [false, true])
  assert.deepEqual(shown(1080, 1920, { ...phone, description: '高楼' }), [true, false])
})

test('a wide picture shows a photo whole, and its heading leaves the middle free', () => {
  const shown = (materials: string, picture: VisualAsset) => {
    const plan = {
      scenes: [scene(5, { type: 'material', materialId: 'a', heading: '它每天都在门口等我', items: ['下雨也来'] })],
      inserts: [insert('a', 5)],
      visualAssets: { a: picture },
    }
    const choice = { materials, materialsMode: 'fixed', materialsChoices: [materials] }
    const { blocks } = compose(plan, choice, presets[0], { width: 1920, height: 1080 })
    const { top, width, height } = blocks.find(({ id }) => id === 'insert-0')!.style as Record<string, number>
    const over = blocks.find(({ kind }) => kind.includes('scene-headline'))?.style
    return { width: width!, shape: width! / height!, free: !over || Number(over.top) > top! + 0.6 * height! }
  }
  for (const [across, down] of [
    [1600, 900],
    [1500, 1000],
    [1200, 900],
    [2000, 950],
  ] as const) {
    const { width, shape, free } = shown('full', asset(across, down))
    assert.ok(free && width > 0.6 * 1920 && width < 0.7 * 1920, `${across} ${down}: ${width}`)
    assert.ok(Math.abs(shape - across / down) < 0.01, `${across} ${down} is cut`)
  }
  assert.ok(shown('split', asset(1000, 1000)).free)
  assert.ok(shown('gallery', asset(1600, 900)).shape < 1.2, 'a gallery needs room for its strip')
  assert.equal(shown('full', { ...asset(1600, 900), kind: '视频' }).width, 1920, 'a film is seen whole')
})

test('the heading of a photo lies low on it, also where a near face has moved all texts to the top', () => {
  const photo = scene(5, { type: 'material', materialId: 'a', heading: '用了4年' })
  for (const [width, height] of [
    [1080, 1080],
    [1080, 1920],
  ] as const) {
    const plan = { scenes: [photo], inserts: [insert('a', 5)], visualAssets: { a: asset(width, height) } }
    const near = { x: 0.5, y: 0.6, width: 0.8, height: 0.8 }
    const { blocks } = compose(plan, {}, presets[0], { width, height }, near)
    const { style } = blocks.find(({ kind }) => kind.includes('scene-headline'))!
    assert.ok(Number(style!.top) > 0.5 * height, `${height}`)
  }
})

test('a note that takes the room of those to come is seen whole, whatever brings it', () => {
  const plan = {
    scenes: [scene(5, { type: 'material', materialId: 'a' })],
    inserts: [insert('a', 5)],
    visualAssets: { a: asset(1600, 900) },
  }
  for (const motion of ['reveal', 'wipe', 'iris']) {
    const { steps } = compose(plan, { motion, motionMode: 'fixed', motionChoices: [motion] })
    const cut = steps.filter(({ target, to }) => /^#story-annotations.*\)$/.test(target) && to.clipPath)
    assert.deepEqual(cut, [], motion)
  }
})

test('the heading over a picture goes before the next one comes, and over a film when it has been read, for a subtitle', () => {
  const shown = (kind: 'image' | 'video') => {
    const plan = {
      scenes: [scene(5, { type: 'material', materialId: 'a', heading: '一只手拉出来', kind })],
      inserts: [{ ...insert('a', 5), kind, heading: '一只手拉出来' }],
      visualAssets: { a: asset(1080, 1920) },
      cues: [{ text: '一只手拉出来', start: 8, end: 9.5, sentenceIndex: 0 }],
    }
    const { blocks } = compose(plan)
    const heading = blocks.find(({ kind }) => kind.includes('scene-headline'))!
    return [heading.end > 9, blocks.some(({ kind }) => kind.includes('caption'))]
  }
  assert.deepEqual(shown('image'), [true, false])
  assert.deepEqual(shown('video'), [false, true])
  const scenes = [5, 10].map(start => scene(start, { type: 'material', materialId: 'a', heading: `第${start}秒` }))
  const visualAssets = { a: asset(1080, 1920) }
  const { blocks } = compose({ scenes, inserts: [insert('a', 5), insert('a', 10)], visualAssets })
  const [one, next] = blocks.filter(({ kind }) => kind.includes('scene-headline'))
  assert.ok(one!.end <= next!.start, 'no heading lies on another')
})

test('a long page scrolls to what matters on it, and not past it', () => {
  const scrolled = (page: Partial<VisualAsset>, focus?: object) => {
    const picture = { type: 'material', materialId: 'a', heading: '看电池健康', items: ['打开设置'], focus }
    const visualAssets = { a: { ...asset(1170, 2532, '设置页截图'), ...page } }
    const { steps } = compose({ scenes: [scene(5, picture as never)], inserts: [insert('a', 5)], visualAssets })
    return -Number(steps.find(({ target, to }) => target === '#insert-0 .asset' && Number(to.y) < 0)!.to.y)
  }
  const places = ['画面上方', '画面中央', '画面下方']
  const [top, middle, end] = places.map(subject => scrolled({ subject })) as [number, number, number]
  const whole = scrolled({})
  assert.ok(
    top < 0.1 * 2337 && top < middle && middle < 0.7 * whole && end === whole,
    `${top} ${middle} ${end} ${whole}`,
  )
  const detail = { x: 0.5, y: 0.2, width: 0.4, height: 0.2 }
  assert.equal(scrolled({}, detail), top, 'a detail that the storyboard names')
})

test('beside a presenter who stays in the window, a large sentence ends where a scene goes on with it', () => {
  const fixed = { presenter: 'circle', presenterMode: 'fixed', presenterChoices: ['circle'] }
  const cues = [{ text: '后来我想明白了，不是我们不会交朋友', start: 10, end: 13.4, sentenceIndex: 0 }]
  const scenes = [scene(2), scene(11.8, { heading: '不是你不会交朋友' })]
  const { blocks } = compose({ cues: cues as never, scenes }, fixed)
  const [words] = blocks.filter(({ start, kind }) => start === 10 && kind !== 'caption')
  assert.match(toHTML(words!.content), /明白了(?!.*交朋友)/)
})

test('scenes whose material is gone are left out, and files keep the numbers of their inserts', () => {
  const scenes = [scene(2, { materialId: 'gone' }), scene(9, { materialId: 'kept' }), scene(14.2)]
  const { blocks } = compose({ scenes, inserts: [insert('other', 30), insert('kept', 9)] })
  const shown = blocks.filter(({ id }) => /^(insert|graphic-\d+($|-lead))/.test(id!))
  assert.deepEqual(ids(shown), ['insert-1', 'graphic-1-lead', 'graphic-1'])
  assert.match(JSON.stringify(shown[0]!.content), /insert-1\.png/)
})

test('keywords are not shown beside a scene, nor one scene over another', () => {
  const marks = [4, 20].map((start, cueIndex) => ({ cueIndex, keyword: '重点', start, end: start + 6 }))
  const { blocks } = compose({ emphasis: marks, inserts: [insert('a', 5), insert('b', 7)] })
  const shown = ids(blocks).filter(id => /^(insert|emphasis)/.test(id!))
  assert.deepEqual(shown, ['insert-0', 'emphasis-1'])
  assert.equal(blocks.find(({ id }) => id === 'emphasis-1')!.end, 23)
})

test('a subtitle stays away while a large text says the same, unless the user has written it', () => {
  const cues = [{ start: 2, end: 6, text: '水温降到九十二度', sentenceIndex: 0 }]
  const planned = scene(2, { items: ['水温降到 92℃'], itemStarts: [2.5] })
  const shown = (text: string) => {
    const subtitleCues = [{ id: 'a', text, start: 3, end: 5, x: 50, y: 88 }]
    return compose({ cues, subtitleCues, scenes: [planned] }).blocks.some(({ kind }) => kind === 'caption')
  }
  assert.deepEqual(['水温降到九十二度', '水温降到92度，对'].map(shown), [false, true])
  const two = scene(2, { presenter: 'full', items: ['水温 92.5℃', '磨粗一格'], itemStarts: [2.5, 4.5] })
  const said = [{ start: 2, end: 6, text: '水温 92.5℃，磨粗一格', sentenceIndex: 0 }]
  const { blocks } = compose({ cues: said, scenes: [two] })
  assert.ok(!blocks.some(({ kind }) => kind === 'caption'), 'each half is read large while it is said')
  const late = scene(4, { items: ['水温 92.5℃，磨粗一格'], itemStarts: [4] })
  const captions = compose({ cues: said, scenes: [late] }).blocks.filter(({ kind }) => kind === 'caption')
  assert.deepEqual([captions[0]!.start, captions[0]!.end], [2, 4], 'it goes when that comes')
  const figure = scene(2, { type: 'price', heading: '年卡原价', items: ['2999元'], itemStarts: [2.5] })
  const priced = [{ start: 2, end: 5, text: '年卡原价2999元', sentenceIndex: 0 }]
  const measured = compose({ cues: priced, scenes: [figure] }).blocks
  assert.ok(!measured.some(({ kind }) => kind === 'caption'), 'a figure is read with its heading')
})

test('a title stands alone in covers, and has no subtitle that tells the most of it again', () => {
  const shown = (text: string, end: number) => {
    const title = scene(0, { presenter: 'full', heading: '跑单11小时流水420', items: ['跑单11小时流水420'], end: 3 })
    const { blocks } = compose({ cues: [{ start: 0.2, end, text, sentenceIndex: 0 }], scenes: [title] })
    return blocks.flatMap(({ kind, start, end }) => (kind === 'caption' ? [[start, end]] : []))
  }
  assert.deepEqual(shown('昨天跑了十一个小时，流水四百二十块', 2.9), [])
  assert.deepEqual(shown('上周跑单9小时流水300', 2.9), [[1, 2.9]], 'other amounts are news')
  assert.deepEqual(shown('我在平台干了三年', 2.9), [[1, 2.9]])
  assert.deepEqual(shown('下个月起整条街都跟着涨，跑单', 2.9), [[1, 2.485]], 'nor a part of it')
  assert.deepEqual(shown('我在平台干了三年', 2), [], 'what is left is too short')
})

test('a subtitle is there when the picture shows another text than it says', () => {
  const text = '茶叶密封放进冰箱'
  const cues = [{ start: 0, end: 9, text, sentenceIndex: 0 }]
  const shown = (start: number, planned: StoryboardScene) => {
    const subtitleCues = [{ id: 'a', text, start, end: start + 1, x: 50, y: 88 }]
    return compose({ cues, subtitleCues, scenes: [planned] }).blocks.some(({ kind }) => kind === 'caption')
  }
  const sides = { type: 'comparison', items: [text, '红茶放在柜子里'], itemStarts: [2, 5] }
  const [over, beside] = (['full', 'circle'] as const).map(presenter => scene(2, { ...sides, end: 9, presenter }))
  assert.deepEqual([shown(3, over!), shown(7, over!), shown(7, beside!)], [false, true, false])
  const short = { presenter: 'full' as const, items: [text], itemStarts: [1.2], end: 2.8 }
  assert.ok(shown(1.4, scene(0.1, short)), 'a short opening has its title only')
})

test('what a statement claims stays larger than what adds to it, which can always be read', () => {
  const claim = { type: 'statement', heading: '下次等 6 个月后', items: ['给身体时间恢复'], itemStarts: [3] }
  for (const [width, height] of FRAMES)
    for (const presenter of ['full', 'circle'] as const) {
      const { blocks } = compose({ scenes: [scene(3, { ...claim, presenter })] }, {}, presets[0], { width, height })
      const written = toHTML(blocks.map(({ content }) => content))
      const sizeOf = (word: string) => Number(new RegExp(`font-size:([\\d.]+)px">[^<]*${word}`).exec(written)![1])
      assert.ok(sizeOf('6 个月') > 1.1 * sizeOf('恢复'), `${width}×${height}, ${presenter}`)
      assert.ok(sizeOf('恢复') > 0.045 * Math.min(width, height), `${width}×${height}, ${presenter}`)
    }
})

test('what a claim says itself is not added to it', () => {
  const claim = { type: 'statement', heading: '30分钟内打96110', items: ['30分钟内', '还能追回来'], itemStarts: [3, 5] }
  const { blocks } = compose({ scenes: [scene(3, { ...claim, presenter: 'full' })] })
  const said = blocks.flatMap(({ kind, content }) => (kind.startsWith('strips') ? toHTML(content) : []))
  assert.equal(said.join().match(/30分钟内/g)!.length, 1)
})

test('a name stands above what it has to say, but no hour above its minutes', () => {
  const written = (...items: string[]) => {
    const { blocks } = compose({ scenes: [scene(3, { items, itemStarts: [4, 6] })] })
    return toHTML(blocks.map(({ content }) => content))
  }
  assert.match(written('自己做：39元', '去店里：80元'), />自己做<.*>39元</)
  assert.match(written('9:00开门', '18:00关门'), />9:00开门<.*>18:00关门</)
})

test('two things that are said below a claim are what it is about, and large when their turn comes', () => {
  const claim = { type: 'statement', presenter: 'full' as const, heading: '楼下坐坐', items: ['它看树', '我看它'] }
  const { blocks } = compose({ scenes: [scene(3, { ...claim, itemStarts: [6, 7], end: 9 })] })
  const sizes = blocks
    .filter(({ start }) => start === 6)
    .map(({ content }) => /font-size:([\d.]+)px">([^<]*)/.exec(toHTML(content))!.slice(1))
    .toSorted(([a], [b]) => Number(b) - Number(a))
  assert.deepEqual(
    sizes.map(([, text]) => text),
    ['它看树', '楼下坐坐'],
  )
  const atOnce = compose({ scenes: [scene(3, { ...claim, itemStarts: [3, 6], end: 9 })] }).blocks
  const first = atOnce.find(({ content = '' }) => toHTML(content).includes('它看树'))!
  assert.ok(first.start! < 3 + 1, 'an answer comes with its scene')
})

test('over the talk the answer to what a heading asks is large when its turn comes', () => {
  const claim = { type: 'statement', presenter: 'full' as const, heading: '拔一根长十根？', items: ['其实不会'] }
  const { blocks } = compose({ scenes: [scene(3, { ...claim, itemStarts: [6] })] })
  const sizeOf = (word: string, start: number) => {
    const shown = blocks.filter(block => block.start === start).map(({ content }) => toHTML(content))
    return Number(new RegExp(`font-size:([\\d.]+)px">[^<]*${word}`).exec(shown.join(''))![1])
  }
  assert.ok(sizeOf('其实不会', 6) > sizeOf('长十根', 3))
  assert.ok(sizeOf('长十根', 3) > 1.5 * sizeOf('长十根', 6))
})

test('a near face leaves room for one text: its heading leads on to what is said first, with one mark', () => {
  const said = (heading: string) => {
    const told = { presenter: 'full' as const, heading, items: ['转给他', '每年替你挨咬的人'], itemStarts: [3.2, 5.5] }
    const { blocks } = compose({ scenes: [scene(3, told)] }, {}, presets[0], { width: 1080, height: 1080 }, NEAR)
    return toHTML(blocks.find(({ kind }) => kind.startsWith('strips'))!.content).replace(/<[^>]*>/g, '')
  }
  assert.deepEqual(['谁每年替你挨咬？', '觉得有用的话'].map(said), ['谁每年替你挨咬？转给他', '觉得有用的话：转给他'])
})

test('the first picture of a video has its title, also when that is all that its scene says', () => {
  const title = { type: 'statement', presenter: 'full' as const, heading: '别用开水', items: ['别用开水'] }
  const { blocks } = compose({ scenes: [scene(0.1, { ...title, itemStarts: [0.6] })] })
  assert.ok(blocks.some(({ kind, start }) => kind.includes('story-statement') && start === 0))
})

test('the first title is large, whole in a cover and clear of the face, however near that is', () => {
  const heading = '孩子第一次看牙，很多家长都去晚了'
  const first = scene(0.1, { type: 'statement', presenter: 'full', heading, items: [heading], itemStarts: [0.4] })
  const faces = [
    { x: 0.5, y: 0.49, width: 0.64, height: 0.88 }, // fills the frame
    { x: 0.5, y: 0.47, width: 0.34, height: 0.84 },
    { x: 0.5, y: 0.5, width: 0.36, height: 0.49 },
    { x: 0.37, y: 0.52, width: 0.56, height: 0.43 },
  ]
  for (const [width, height] of FRAMES.slice(0, 3))
    for (const face of faces) {
      const where = JSON.stringify({ width, face })
      const { blocks, presenter } = compose({ scenes: [first] }, {}, presets[0], { width, height }, face)
      const title = blocks.find(({ id }) => id === 'graphic-0-lead')!.style as unknown as Box & { '--side': string }
      const ring = blocks.find(({ kind, start }) => kind === 'ring' && !start)?.style as unknown as Box | undefined
      const moved = /translate\((.+?)px,(.+?)px\) scale\((.+?)\)/.exec(presenter!.transform as string)!
      const [x, y, scale] = moved.slice(1).map(Number) as [number, number, number]
      const [brows, chin] = [-0.38, 0.5].map(part => y + scale * (face.y + part * face.height) * height)
      const cheek = x + scale * (face.x - 0.5 * face.width) * width
      const isBeside = rightOf(title) <= cheek || title.top >= chin!
      const isClear = isBeside || bottomOf(title) <= (ring ? ring.top : brows! + 1)
      assert.ok(isClear && title.height >= 0.23 * Math.min(width, height), where)
      assert.ok(parseFloat(title['--side'] ?? '0') >= (width - (width > height ? 4 / 3 : 3 / 4) * height) / 2, where)
      assert.ok(title.top >= (height - (4 / 3) * width) / 2, where)
    }
  const fixed = { presenterMode: 'fixed', presenter: 'full', presenterChoices: ['full'] }
  const { blocks } = compose({ scenes: [first] }, fixed, presets[0], { width: 1080, height: 1080 }, faces[0])
  assert.ok(!blocks.some(({ kind }) => kind === 'ring'), 'unless the user wants the talk to fill the frame')
})

test('a face that leaves a square picture no room for texts stays in the large window', () => {
  const scenes = [scene(0.1, { presenter: 'full' }), scene(9), scene(16, { presenter: 'full', type: 'statement' })]
  const face = { x: 0.5, y: 0.55, width: 0.63, height: 0.87 }
  const { blocks } = compose({ scenes, duration: 24 }, {}, presets[0], { width: 1080, height: 1080 }, face)
  const rings = blocks.filter(({ kind }) => kind === 'ring')
  assert.deepEqual(
    rings.map(({ style }) => (style as unknown as Box).width > 300),
    [true, false, true],
  )
  for (const { style, start, end } of blocks.filter(({ kind }) => kind.startsWith('strips')))
    for (const ring of rings.filter(ring => ring.start < end && ring.end > start + 1))
      assert.ok(bottomOf(style as unknown as Box) <= (ring.style as unknown as Box).top)
})

test('the large window in which a video opens goes with its title', () => {
  const heading = '蚊子为什么只咬你'
  const said = { presenter: 'full' as const, heading, items: [heading], itemStarts: [0], end: 3 }
  const opened = (next: number) => {
    const scenes = [scene(0, said), scene(next, { presenter: 'full' })]
    return moves(compose({ scenes }, {}, presets[0], { width: 1080, height: 1080 }, NEAR).steps).at(-1)?.[0]
  }
  assert.deepEqual([3, 3.5, 8].map(opened), [3, 3.5, 2.8875])
})

test('where nothing new is shown, the picture cuts nearer to the face', () => {
  const cues = [0, 4, 8, 12].map((start, sentenceIndex) => ({ start, end: start + 4, text: '一句话', sentenceIndex }))
  const { steps } = compose({ cues, duration: 16 })
  const cuts = steps
    .filter(({ target, at }) => target === '#main-video' && at)
    .map(({ at, to, duration }) => [at, to.scale, duration])
  assert.deepEqual(cuts, [
    [4, 1.1, undefined],
    [8, 1, undefined],
    [12, 1.1, undefined],
  ])
})

test('while a scene waits for long, the talk fills the frame with its sentences, which are no subtitles then', () => {
  const waiting = scene(2, { items: ['先跑一圈', '直接关门'], itemStarts: [2, 9], end: 14 })
  const texts = ['先看看。', '走廊尽头，有一扇小门。', '门后面没有人。', '现在']
  const cues = texts.map((text, i) => ({
    start: [2, 3.6, 6.2, 8.4][i]!,
    end: [3.4, 6, 8, 10][i]!,
    text,
    sentenceIndex: i,
  }))
  const plan = { cues, scenes: [waiting, scene(14.5)], duration: 24 }
  const { steps } = compose(plan)
  for (const { blocks, steps } of [compose(plan), compose({ ...plan, artworkLayer: true })]) {
    assert.deepEqual(moves(steps).slice(1, 3), [
      [4.667, true],
      [8.4, false], // with the sentence of its next item
    ])
    const said = blocks.flatMap(({ kind, content = '', start }) =>
      /^(?:strips|caption)/.test(kind)
        ? [`${kind.split(' ')[0]} ${toHTML(content).replace(/<[^>]*>/g, '')} ${start}`]
        : [],
    )
    assert.deepEqual(said, [
      'strips 有一扇小门 5.2295',
      'strips 门后面没有人 6.2',
      'caption 先看看 2',
      'caption 走廊尽头\u2002有一扇小门 3.6',
      'caption 现在 8.4',
    ])
  }
  const comes = steps.findLast(({ target, from }) => from && /^#graphic-0>.*loud$/.test(target))!
  assert.equal(comes.at, 9, 'what is said next comes when it is said')
  const fixed = { presenter: 'circle', presenterMode: 'fixed', presenterChoices: ['circle'] }
  assert.deepEqual(moves(compose({ scenes: [waiting], duration: 24 }, fixed).steps), [])
})

test('what is listed or compared last has the frame for itself, too, before all stand there', () => {
  const sides = { type: 'comparison', items: ['别说房租涨了', '要说外面的价'], itemStarts: [2, 4.5] }
  const shown = (end: number) =>
    compose({ scenes: [scene(2, { ...sides, end }), scene(end)] }).blocks.flatMap(({ id, start }) =>
      id?.startsWith('graphic-0-aside') ? [start] : [],
    )
  assert.deepEqual([shown(8), shown(6.5)], [[4.5], []])
})

test('only over another sheet does a sheet close from an edge: nothing else tears words', () => {
  const list = scene(2, { itemStarts: [4, 6, 8.5], end: 14 })
  const slides = { motionChoices: ['slide'], motionMode: 'smart' }
  const { steps } = compose({ scenes: [list, scene(14)], duration: 24 }, slides)
  const runs = steps.filter(({ target, from }) => /^#graphic/.test(target) && Math.abs(Number(from?.x ?? 0)) > 540)
  assert.deepEqual(
    runs.map(({ at }) => at),
    [14],
  )
})

test('letters on a strong colour are light', () => {
  const colours = { background: '#F3F8FF', panel: '#FFFFFF', text: '#12233D', texture: 'solid', radius: 0 } as const
  const inkOn = (accent: string) => compose({ visualTheme: { ...colours, accent } }).variables['on-accent']
  assert.deepEqual(['#2F80ED', '#FFC53D'].map(inkOn), ['#FFFFFF', '#12233D'])
})

test('what is said about a figure comes with its words', () => {
  const items = ['2小时', '上学路上', '放学后']
  const figure = scene(2, { type: 'price', heading: '每天户外', items, itemStarts: [2, 5, 6.2], end: 14 })
  const { steps } = compose({ scenes: [figure], duration: 24 })
  const comes = steps.filter(({ target, from }) => target.includes('.about') && from).map(({ at }) => Math.round(at))
  assert.deepEqual(comes, [5, 6])
  const hidden = steps.filter(({ target, to }) => target.includes('.about') && to.opacity === 0)
  assert.equal(hidden.length, 1, 'the first one would come back while the sheet leaves')
})

test('the very first picture is on the move, and its title is whole', () => {
  const first = scene(0.1, { type: 'statement', presenter: 'full', items: ['标题'], itemStarts: [0.5] })
  const { steps } = compose({ scenes: [first] })
  const moved = steps.filter(({ at, from, duration }) => !at && from && duration).map(({ target }) => target)
  assert.deepEqual(moved, ['#main-video', '#graphic-0-lead>:nth-child(1)'])
})

test('a figure counts up with the decimals and the unit that it is written with', () => {
  const graphic = { kind: 'numbers' as const, text: '快了3.5倍', number: '3.5倍', start: 1, end: 4, cueIndex: 0 }
  const counting = { motionMode: 'custom', motion: 'number', motionChoices: ['number', 'fade'] }
  const { counts } = compose({ graphics: [graphic] }, counting)
  assert.deepEqual(counts, [
    { target: '#graphic-0>.line', value: 3.5, decimals: 1, unit: '倍', at: 1.225, duration: 1 },
  ])
  assert.deepEqual(compose({ graphics: [graphic] }).counts, [])
  const range = { ...graphic, text: '要110-130元', number: '110-130元' }
  assert.deepEqual(compose({ graphics: [range] }, counting).counts, [], 'nobody pays 0-130元')
  const change = scene(0, { type: 'price', heading: '从23℃调到26℃', items: ['26℃', '每天少用3度电'] })
  assert.equal(compose({ scenes: [change] }, counting).counts![0]!.from, 23)
})

test('a gallery turns through as many pictures as there is time for', () => {
  const gallery = { materials: 'gallery', materialsMode: 'fixed', materialsChoices: ['gallery'] }
  const slides = (length: number) => {
    const inserts = [insert('a', 5, length), insert('b', 30), insert('c', 40)]
    const content = compose({ inserts }, gallery).blocks.find(({ id }) => id === 'insert-0')!.content
    return JSON.stringify(content).match(/gallery-slide/g)!.length
  }
  assert.deepEqual([slides(7), slides(2)], [3, 1])
})

test('options are taken by meaning, else by turns', () => {
  const selection = normalizeVisualElements({
    ...open,
    materialsChoices: ['full', 'card', 'split', 'zoom'],
    motionMode: 'smart',
    motionChoices: ['pan', 'focus', 'fade'],
  })
  const film: VisualAsset = { ...asset(1, 1), kind: '视频' }
  const styles = [
    chooseMaterialStyle(selection, 0, { text: '' }),
    chooseMaterialStyle(selection, 1, { text: '' }),
    chooseMaterialStyle(selection, 1, { text: '两者对比' }),
    chooseMaterialStyle(selection, 1, { text: '看细节', asset: film }),
    chooseMaterialStyle(selection, 1, { text: '看细节', asset: asset(1, 1) }),
  ]
  assert.deepEqual(styles, ['full', 'card', 'split', 'zoom', 'card'])
  const detail = { x: 0.5, y: 0.5, width: 0.4, height: 0.4 }
  assert.equal(chooseMotion(selection, 0, 'material', detail), 'focus')
  assert.deepEqual(
    [0, 1].map(turn => chooseMotion(selection, turn, 'material')),
    ['pan', 'fade'],
  )
  const custom = normalizeVisualElements({ motionMode: 'custom', motionChoices: ['word', 'slide', 'push'] })
  assert.deepEqual([chooseMotion(custom, 0, 'text'), chooseMotion(custom, 0, 'caption')], ['word', 'slide'])
})

test('a detail is found where the picture lies in its panel', () => {
  const detail = { x: 0.5, y: 0.5, width: 0.4, height: 0.4 }
  const panel = { width: 880, height: 880 }
  const rounded = (box: Box) => Object.values(box).map(Math.round)
  assert.deepEqual(rounded(focusWindow(detail, { width: 1600, height: 900 }, panel)), [264, 341, 352, 198])
  assert.deepEqual(rounded(focusWindow(detail, { width: 1600, height: 900 }, panel, true)), [127, 264, 626, 352])
  assert.deepEqual(rounded(focusWindow({ ...detail, x: 0.9 }, undefined, panel)), [220, 220, 440, 440])
})
