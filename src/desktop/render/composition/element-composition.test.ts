import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { MaterialInsert, StoryboardScene, VisualAsset } from '../../../shared/video/render-plan.ts'
import { presets } from '../../../shared/video/subtitle-styles.ts'
import { normalizeVisualElements } from '../../../shared/video/visual-elements.ts'
import type { CompositionPlan } from './composition-plan.ts'
import type { Block, Step } from './document.ts'
import { elementComposition } from './element-composition.ts'
import { type Entry, layoutOf } from './element-layout.ts'
import { type Box, overlap } from './geometry.ts'
import { focusWindow } from './material-focus.ts'
import { diagramOf } from './motion-diagrams.ts'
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
function compose(change: Partial<CompositionPlan>, choice: object = {}, preset = presets[0]) {
  const visualElements = normalizeVisualElements({
    ...open,
    informationMode: 'smart',
    information: ['subtitles'],
    ...choice,
  })
  const plan = { title: '', emphasis: [], inserts: [], cues: [], duration: 60, ...change, visualElements }
  return elementComposition({ plan: plan as unknown as CompositionPlan, width: 1080, height: 1920, preset })
}
const ids = (blocks: Block[]) => blocks.map(({ id }) => id)
const moves = (steps: Step[]) =>
  steps.filter(({ target, to }) => target === '#main-video' && 'scale' in to).map(({ at, to }) => [at, to.scale === 1])

test('in every frame the parts of a scene leave the face, the subtitles and each other free', () => {
  const kinds: Entry[] = [
    { kind: 'story', start: 0, end: 5, scene: scene(0) },
    { kind: 'material', start: 0, end: 5, insert: 0, scene: scene(0) },
    { kind: 'material', start: 0, end: 5, insert: 0 },
  ]
  for (const [width, height] of [
    [1080, 1920],
    [1080, 1080],
    [1920, 1080],
    [594, 1056],
  ] as const)
    for (const presenter of ['full', 'circle'] as const)
      for (const style of ['full', 'card', 'gallery'] as const)
        for (const picture of [asset(1600, 900), asset(900, 1600), undefined])
          for (const floor of [0.85 * height, 0.7 * height])
            for (const entry of kinds) {
              const situation = { frame: { width, height }, presenter, style, floor, asset: picture, headline: true }
              const { room, headline, notes, window, covers } = layoutOf(entry, situation)
              const boxes = [room, headline, notes].filter(box => !!box)
              const where = JSON.stringify({ situation, kind: entry.kind })
              for (const box of boxes) {
                assert.ok(box.width > 0 && box.height > 0 && box.left >= 0 && box.top >= 0, where)
                assert.ok(box.left + box.width <= width && box.top + box.height <= floor, where)
                if (presenter === 'circle') assert.ok(!overlap(box, window), where)
              }
              assert.ok(
                boxes.every((box, i) => boxes.slice(i + 1).every(other => !overlap(box, other))),
                where,
              )
              const face = { left: 0.36 * width, top: 0.3 * height, width: 0.28 * width, height: 0.24 * height }
              if (presenter === 'full' && !covers) assert.ok(!overlap(room, face), where)
            }
})

test('the presenter waits in the window through a short pause, and the scene stays with it', () => {
  const pause = (seconds: number) => compose({ scenes: [scene(2), scene(7 + seconds)] })
  const short = pause(1.5)
  assert.deepEqual(moves(short.steps), [
    [2, false],
    [12.75, true],
  ])
  assert.equal(short.blocks.find(({ id }) => id === 'graphic-0')!.end, 8.5)
  const long = pause(2.2)
  assert.equal(moves(long.steps).length, 4)
  assert.equal(long.blocks.find(({ id }) => id === 'graphic-0')!.end, 7)
})

test('a presenter who is fixed to the window never fills the frame', () => {
  const fixed = { presenter: 'circle', presenterMode: 'fixed', presenterChoices: ['circle'] }
  const { presenter, steps } = compose({ inserts: [insert('a', 5)] }, fixed)
  assert.ok(!String(presenter!.transform).includes('scale(1)'))
  assert.ok(moves(steps).every(([, full]) => !full))
})

test('scenes whose material is gone are left out, and files keep the numbers of their inserts', () => {
  const scenes = [scene(2, { materialId: 'gone' }), scene(9, { materialId: 'kept' }), scene(16)]
  const { blocks } = compose({ scenes, inserts: [insert('other', 30), insert('kept', 9)] })
  const shown = blocks.filter(({ id }) => /^(insert|graphic)/.test(id!))
  assert.deepEqual(ids(shown), ['insert-1', 'graphic-1'])
  assert.match(JSON.stringify(shown[0]!.content), /insert-1\.png/)
})

test('keywords are not shown beside a scene, nor one scene over another', () => {
  const marks = [4, 20].map((start, cueIndex) => ({ cueIndex, keyword: '重点', start, end: start + 6 }))
  const { blocks } = compose({ emphasis: marks, inserts: [insert('a', 5), insert('b', 7)] })
  assert.deepEqual(ids(blocks), ['insert-0', 'emphasis-1'].toReversed())
  assert.equal(blocks.find(({ id }) => id === 'emphasis-1')!.end, 23)
})

test('captions change their ink where they would be swallowed', () => {
  const cue = (id: string, start: number) => ({ id, text: '字幕', start, end: start + 2, x: 50, y: 88 })
  const change = { subtitleCues: [cue('a', 0), cue('b', 4), cue('c', 6.5)], scenes: [scene(2)] }
  const inks = (theme: string) =>
    compose({ ...change, ...themeOf(theme) })
      .steps.filter(({ target }) => /^#caption-\d/.test(target))
      .map(({ target, to, at }) => [target, to.color, at])
  assert.deepEqual(inks('dark'), [])
  assert.deepEqual(inks('light'), [['#caption-1', '#222222', 4]])
})
const themeOf = (name: string) => ({
  visualTheme: {
    background: name === 'light' ? '#FAFAFA' : '#101010',
    panel: '#FFFFFF',
    text: '#222222',
    accent: '#880000',
    texture: 'solid' as const,
    radius: 0.02,
  },
})

test('captions keep their ink through a short pause between scenes', () => {
  const subtitleCues = [{ id: 'a', text: '字幕', start: 6, end: 10, x: 50, y: 88 }]
  const { steps } = compose({ subtitleCues, scenes: [scene(2), scene(8)], ...themeOf('light') })
  assert.equal(steps.filter(({ target }) => target === '#caption-0').length, 1)
})

test('a figure counts up with the decimals and the unit that it is written with', () => {
  const graphic = { kind: 'numbers' as const, text: '快了3.5倍', number: '3.5倍', start: 1, end: 4, cueIndex: 0 }
  const counting = { motionMode: 'custom', motion: 'number', motionChoices: ['number', 'fade'] }
  const { counts } = compose({ graphics: [graphic] }, counting)
  assert.deepEqual(counts, [{ target: '#graphic-0 .figure', value: 3.5, decimals: 1, unit: '倍', at: 1, duration: 1 }])
  assert.deepEqual(compose({ graphics: [graphic] }).counts, [])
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
    ['pan', 'focus'],
  )
  const custom = normalizeVisualElements({ motionMode: 'custom', motionChoices: ['word', 'slide', 'push'] })
  assert.deepEqual([chooseMotion(custom, 0, 'text'), chooseMotion(custom, 0, 'caption')], ['word', 'slide'])
})

test('every line of a diagram leads to its node and lies between two', () => {
  const items = ['甲', '乙', '丙', '丁']
  for (const room of [
    { width: 950, height: 1000 },
    { width: 950, height: 480 },
  ])
    for (const type of ['process', 'network', 'timeline'])
      for (const count of [2, 3, 4]) {
        const { nodes, edges, area, hub } = diagramOf(scene(0, { type, items: items.slice(0, count) }), room, 10.8)
        assert.equal(edges.length, type === 'network' ? count : count - 1)
        const boxes = hub ? [...nodes, hub] : nodes
        const inside = boxes.every(box => box.left > -1 && box.top > -1 && box.top + box.height < area.height + 1)
        assert.ok(inside, `${type} ${count}`)
        assert.ok(
          boxes.every((box, i) => boxes.slice(i + 1).every(other => !overlap(box, other))),
          `${type} ${count}`,
        )
        for (const { from, to } of edges) {
          const middle = { left: (from.x + to.x) / 2, top: (from.y + to.y) / 2, width: 1, height: 1 }
          assert.ok(!boxes.some(box => overlap(box, middle)), `${type} ${count}`)
        }
      }
})

test('a detail is found where the picture lies in its panel', () => {
  const detail = { x: 0.5, y: 0.5, width: 0.4, height: 0.4 }
  const panel = { width: 880, height: 880 }
  const rounded = (box: Box) => Object.values(box).map(Math.round)
  assert.deepEqual(rounded(focusWindow(detail, { width: 1600, height: 900 }, panel)), [264, 341, 352, 198])
  assert.deepEqual(rounded(focusWindow({ ...detail, x: 0.9 }, undefined, panel)), [220, 220, 440, 440])
})
