/*
 * Replays presses in a look dialog on plain data, without drawing anything. A press goes through
 * chooseMode or chooseOption, starting from what choiceOf reads out of the default look;
 * withChoice then writes the result back and elementLabel names it. The labels therefore check the
 * whole way from press to stored selection.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import {
  type ChoiceMode,
  createDefaultVisualElements,
  type VisualElementGroup,
  visualElementGroups,
} from '../../../../shared/video/visual-elements.ts'
import { choiceOf, chooseMode, chooseOption, elementLabel, isComplete, withChoice } from './element-choice.ts'

const group = (key: VisualElementGroup['key']) => visualElementGroups.find(group => group.key === key)!
const usual = createDefaultVisualElements()

test('the default look reads in a few words', () => {
  const labels = visualElementGroups.map(group => elementLabel(group, usual))
  assert.deepEqual(labels, ['智能编排', '智能编排', '开场标题、关键词强调', '智能编排', '适中', '智能搭配'])
})

const MODES = ['smart', 'fixed', 'custom']

/** What is pressed in a dialog, one after the other; ways to choose and options have different names. */
const press = (key: VisualElementGroup['key'], presses: string, from = usual) =>
  presses
    .split(' ')
    .reduce(
      (choice, name) =>
        MODES.includes(name)
          ? chooseMode(group(key), choice, name as ChoiceMode, from)
          : chooseOption(group(key), choice, name),
      choiceOf(group(key), from),
    )

/**
 * In 'none custom card', 'none' gives a fixed choice of itself, 'custom' keeps it, and 'card'
 * pushes it out, which leaves 1. In 'fixed typewriter custom line' the fixed style stays and the
 * second joins it, which makes 2.
 */
const cases: [VisualElementGroup['key'], presses: string, label: string][] = [
  ['presenter', 'circle', '圆形小窗'],
  ['presenter', 'circle smart', '智能编排'],
  ['materials', 'none', '不使用素材'],
  ['materials', 'none custom card', '自定义 · 1 种'],
  ['materials', 'split', '自定义 · 3 种'],
  ['materials', 'fixed zoom gallery', '画廊轮播'],
  ['information', 'title keywords', '不添加图形'],
  ['information', 'title keywords subtitles', '不添加图形'],
  ['information', 'smart', '智能搭配'],
  ['information', 'smart steps comparison numbers', '开场标题、关键词强调、章节标题'],
  ['motion', 'fixed typewriter custom line', '自定义 · 2 种'],
  ['pace', 'brisk', '紧凑'],
]

for (const [key, presses, label] of cases)
  test(`${group(key).name}: ${presses} gives ${label}`, () => {
    const choice = press(key, presses)
    assert.equal(isComplete(group(key), choice), true)
    assert.equal(elementLabel(group(key), withChoice(usual, group(key), choice)), label)
  })

test('a combination of nothing can be left, not applied', () => {
  // The second 'fade' takes away the only style that 'custom' had kept, so the list is empty.
  const none = press('motion', 'fixed fade custom fade')
  assert.equal(isComplete(group('motion'), none), false)
  // With nothing to keep, a fixed choice falls back to the style of the selection passed in.
  assert.deepEqual(chooseMode(group('motion'), none, 'fixed', usual).chosen, [usual.motion])
})

test('a combination of presenter layouts from before is one of the two ways there are now', () => {
  const older = (presenterChoices: typeof usual.presenterChoices) =>
    choiceOf(group('presenter'), { ...usual, presenterMode: 'custom', presenterChoices }).mode
  // Presenter layouts have no 'custom' way, so the count decides: two layouts read as smart, one
  // as fixed.
  assert.deepEqual([older(['full', 'circle']), older(['circle'])], ['smart', 'fixed'])
})
