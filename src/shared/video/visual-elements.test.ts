import assert from 'node:assert/strict'
import { test } from 'node:test'
import { applyElementPace } from './element-pace.ts'
import { motionIsGenerated } from './generated-motion.ts'
import type { MaterialInsert, RenderPlan, VisualAsset } from './render-plan.ts'
import {
  createDefaultVisualElements,
  materialPresentationEnabled,
  normalizeVisualElements,
  upgradeImplicitVisualDefaults,
  type VisualDraft,
  type VisualElementSelection,
} from './visual-elements.ts'
import { resolveVisualTheme, validateGeneratedTheme } from './visual-theme.ts'

test('a choice of any age becomes a whole one', () => {
  const product = normalizeVisualElements(null, 'product')
  assert.deepEqual(product, {
    presenter: 'circle',
    presenterMode: 'fixed',
    presenterChoices: ['circle'],
    materials: 'card',
    materialsMode: 'fixed',
    materialsChoices: ['card'],
    information: ['subtitles', 'title'],
    motion: 'fade',
    motionMode: 'fixed',
    motionChoices: ['fade'],
    pace: 'balanced',
    theme: 'smart',
  })
  const older = normalizeVisualElements({ presenter: 'left', presenterChoices: ['left', 'full'], theme: 'sage-line' })
  assert.deepEqual([older.presenter, older.presenterChoices], ['circle', ['full', 'circle']])
  const all = normalizeVisualElements({ information: ['title', 'subtitles', 'title'], informationMode: 'smart' })
  assert.equal(all.information.length, 7)
  const colors = normalizeVisualElements({
    customColors: { background: '#abcdef', panel: '#ffffff', accent: '#000000' },
  })
  assert.equal(colors.customColors!.background, '#ABCDEF')
  assert.deepEqual(normalizeVisualElements(createDefaultVisualElements()), createDefaultVisualElements())
})

test('a choice that no video can follow is refused by its group', () => {
  const cases: [object, string][] = [
    [{ materialsChoices: ['none', 'card'] }, '素材呈现组合无效'],
    [{ motionMode: 'random' }, '动效与转场组合无效'],
    [{ presenterChoices: [] }, '出镜布局组合无效'],
    [{ theme: 'light-line' }, '配色与质感选项无效'],
    [{ information: 'title' }, '文字与图形选项无效'],
    [{ informationMode: null }, '文字与图形模式无效'],
    [{ customColors: { background: '#fff', panel: '#FFFFFF', accent: '#000000' } }, '自定义颜色无效'],
  ]
  for (const [choice, message] of cases) assert.throws(() => normalizeVisualElements(choice), { message })
  assert.equal(materialPresentationEnabled(normalizeVisualElements({ materials: 'none' })), false)
})

test('drafts from before the present defaults move to them once', () => {
  const colored: VisualDraft = {
    visualDefaultsVersion: 3,
    visualElements: { theme: 'navy', customColors: { background: '#000000', panel: '#000000', accent: '#FFFFFF' } },
  }
  assert.equal(upgradeImplicitVisualDefaults(colored), true)
  assert.equal((colored.visualElements as VisualElementSelection).theme, 'smart')
  assert.ok(!('customColors' in colored.visualElements!))
  assert.equal(upgradeImplicitVisualDefaults(colored), false)

  const untouched: VisualDraft = { style: 'clean', visualElements: { information: ['subtitles'] } }
  upgradeImplicitVisualDefaults(untouched)
  const { information, motion } = untouched.visualElements as VisualElementSelection
  assert.deepEqual([information, motion, untouched.style], [['subtitles', 'title', 'keywords'], 'slide', 'elements'])
})

test('motion graphics are made only where everything is left open', () => {
  const open = createDefaultVisualElements()
  assert.equal(motionIsGenerated(open), true)
  for (const change of [{ information: ['subtitles'] }, { motionMode: 'fixed' }])
    assert.equal(motionIsGenerated({ ...open, ...change } as VisualElementSelection), false)
  assert.equal(motionIsGenerated(null), false)
})

test('every video is readable in its colours', () => {
  const choice = createDefaultVisualElements()
  assert.deepEqual([resolveVisualTheme(choice).background, resolveVisualTheme(choice).radius], ['#17201C', 0.025])
  const custom = (panel: string) =>
    resolveVisualTheme({ ...choice, customColors: { background: '#000000', panel, accent: '#FFFF00' } })
  assert.deepEqual([custom('#FFFFFF').text, custom('#FFFFFF').accent], ['#17201C', '#17201C'])
  assert.equal(custom('#808080').text, '#F2F5EF')

  const proposal = { background: '#FFFFFF', panel: '#F0F0F0', text: '#CCCCCC', accent: '#EEEEEE', texture: 'grid' }
  const { text, accent } = validateGeneratedTheme({ ...proposal, radius: 0.06 })
  assert.deepEqual([text, accent], ['#000000', '#000000'])
  const refused: [unknown, RegExp][] = [
    [[], /不完整/],
    [{ ...proposal, radius: 0.07 }, /质感方案无效/],
    [{ ...proposal, text: 'red', radius: 0 }, /颜色无效/],
    [{ ...proposal, background: '#000000', panel: '#FFFFFF', radius: 0 }, /对比度不足/],
  ]
  for (const [fault, message] of refused) assert.throws(() => validateGeneratedTheme(fault), message)
})

const plan = (change: Partial<RenderPlan>): RenderPlan => ({
  version: 1,
  renderer: '',
  rendererVersion: '',
  style: 'highlight',
  title: '标题',
  emphasis: [],
  inserts: [],
  cues: [],
  duration: 60,
  ...change,
})
const insert = (start: number, length: number): MaterialInsert => ({
  materialId: 'm',
  start,
  end: start + length,
  sourceStart: 0,
  layout: 'cover',
})

test('the pace decides how often and how long something is shown', () => {
  const smart = createDefaultVisualElements()
  const fixed = normalizeVisualElements({ ...smart, motionMode: 'fixed' })
  const emphasis = [2, 5, 10, 14, 30].map((start, cueIndex) => ({ cueIndex, keyword: '词', start, end: start + 1 }))
  assert.deepEqual(
    applyElementPace(plan({ emphasis }), smart).emphasis.map(mark => mark.start),
    [5, 14, 30],
  )
  const inserts = [0, 2, 3.5, 10].map(start => insert(start, 3))
  assert.deepEqual(
    applyElementPace(plan({ inserts }), fixed).inserts.map(({ start }) => start),
    [0, 3.5, 10],
  )
  const asset = { kind: '视频', duration: 10, name: '', description: '', width: 1, height: 1 } as VisualAsset
  const grown = (selection: VisualElementSelection, visualAssets?: Record<string, VisualAsset>) =>
    applyElementPace(plan({ inserts: [insert(1, 2)], visualAssets }), selection).inserts[0]!.end - 1
  assert.deepEqual(
    [grown(smart, { m: asset }), grown({ ...smart, pace: 'brisk' }, { m: asset }), grown(smart)],
    [4.5, 2.5, 2],
  )
  assert.equal(grown(smart, { m: { ...asset, duration: 3 } }), 3, 'never longer than the video itself')
})

test('figures and steps in the narration become cards where there is room', () => {
  const selection = normalizeVisualElements({ ...createDefaultVisualElements(), informationMode: 'smart' })
  const cue = (start: number, text: string) => ({ start, end: start + 2, text, sentenceIndex: 0 })
  const cues = [cue(1, '成本下降了35%'), cue(6, '首先打开它'), cue(20, '相比之前更好'), cue(30, '你好')]
  const cards = applyElementPace(plan({ cues, duration: 40, inserts: [insert(19, 3)] }), selection).graphics!
  assert.deepEqual(
    cards.map(({ kind, number, start, end }) => [kind, number, start, end]),
    [
      ['numbers', '35%', 1, 4.5],
      ['steps', '', 6, 9.5],
    ],
    'a picture keeps its place',
  )
  const many = Array.from({ length: 9 }, (_, i) => cue(i * 5, `第${i}个 9元`))
  assert.equal(applyElementPace(plan({ cues: many, duration: 20 }), selection).graphics!.length, 2)
})
