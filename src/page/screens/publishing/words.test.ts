/*
 * Tests the rules for words that a person and a model both write: what is taken over from a
 * generated draft, which answers are refused, when to ask before replacing, how topics are split,
 * and how much room each platform leaves. The helpers build a form and a generated draft with
 * usual values, and each test overrides just the fields it is about. The adoption tests follow the
 * order of real use: note the state at the start, edit, mark the edit, then adopt the answer.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import '../../../../test/page/connect.ts'
import { aDraft } from '../../../../test/platforms/delivery.ts'
import type { DraftContent, GeneratedDraft } from '../../../shared/publishing/draft.ts'
import { adopt, refusal, starting } from './adopt.ts'
import { markEdited, topicsIn, type WorkForm } from './drafts.ts'
import { fieldNotes, platformWarnings } from './limits.ts'
import { isWritten } from './overwrite.ts'

/**
 * No field counts as edited at first; a test that needs a manual field calls markEdited or passes
 * fieldOrigins.
 */
const form = (draft: Partial<DraftContent> = {}): WorkForm => ({
  workId: 'w',
  draft: aDraft({ title: '春季上新', description: '', ...draft }),
  titleWarning: '',
  edits: {},
  saved: '',
  save: async () => {},
})

/**
 * Its texts differ from those of form, so an assertion shows which side a value came from.
 */
const written = (fields: Partial<GeneratedDraft> = {}): GeneratedDraft => ({
  ...aDraft({ title: '郁金香在找光', shortTitle: '它在找光', description: '转个方向', tags: ['养花'] }),
  copySchemaVersion: 1,
  coverIds: { portrait: 'p', landscape: 'l' },
  generatedAt: 1,
  generationRequestId: 'r',
  workId: 'w',
  updatedAt: 1,
  ...fields,
})

test('what is typed while a model writes stays, all else is taken over', () => {
  const own = form({ settings: { ...aDraft().settings, platforms: { kuaishou: { title: '春季上新', tags: ['花'] } } } })
  // Taken before the edits below, because adopt is given the state in which the generation began.
  const before = starting(own)
  own.draft.description = '我自己写的'
  markEdited(own, 'description')
  own.draft.settings.platforms!.kuaishou!.title = '快手专用'
  markEdited(own, 'platform:kuaishou:title')
  // Changed after the start and without markEdited: the empty portrait is still filled with 'p',
  // while the landscape cover stays 'mine'.
  own.draft.coverIds = { portrait: '', landscape: 'mine' }
  adopt(own, before, written({ titleWarning: '再看看' }))

  const { title, shortTitle, description, tags, fieldOrigins, coverIds, settings } = own.draft
  assert.deepEqual([title, shortTitle, description, tags], ['郁金香在找光', '它在找光', '我自己写的', ['养花']])
  assert.deepEqual([fieldOrigins?.title, fieldOrigins?.description], ['ai', 'manual'])
  assert.deepEqual(coverIds, { portrait: 'p', landscape: 'mine' })
  // The platform title was edited and stays. Its tags were not, so they are dropped and the
  // platform uses the tags of the work.
  assert.deepEqual(settings.platforms, { kuaishou: { title: '快手专用' } }, 'topics follow the work again')
  assert.equal(own.titleWarning, '再看看')
})

test("a cover that is there stays: it may be the user's own", () => {
  const own = form({ coverIds: { portrait: '', landscape: 'mine' } })
  adopt(own, starting(own), written())
  assert.deepEqual(own.draft.coverIds, { portrait: 'p', landscape: 'mine' })
})

test("a field that was typed back to what it was is still the user's", () => {
  const own = form({ title: '春季上新' })
  const before = starting(own)
  markEdited(own, 'title')
  // The text never differs from the one at the start, so comparing texts would miss the edit; the
  // marks alone have to keep it.
  markEdited(own, 'title')
  adopt(own, before, written())
  assert.equal(own.draft.title, '春季上新')
})

test('an answer of the older kind is taken whole or not at all', () => {
  // An answer without copySchemaVersion is of the older kind. One bad field refuses all of it: 81
  // characters in the title are one too many, and so is a comma in the short title.
  const older = (fields: Partial<GeneratedDraft>) => refusal(written({ copySchemaVersion: undefined, ...fields }))
  assert.equal(older({}), undefined)
  assert.match(older({ title: '长'.repeat(81) })!, /^AI 标题超过 80 字/)
  assert.match(older({ shortTitle: '有,号' })!, /^AI 未返回完整有效/)
  assert.equal(refusal(written({ title: '长'.repeat(81) })), undefined, 'newer ones come with their faults marked')
})

test('only what somebody wrote is asked about before it is replaced', () => {
  // The origin decides, not whether there is text: a description by the model may be replaced
  // without asking, while a single manual field is enough to ask, even one that belongs to a
  // platform.
  const cases: [Partial<DraftContent>, boolean][] = [
    [{}, false],
    [{ fieldOrigins: { title: 'manual' } }, true],
    [{ description: '描述', fieldOrigins: { title: 'ai', description: 'ai' } }, false],
    [{ description: '描述', fieldOrigins: { title: 'ai', description: 'manual' } }, true],
    [{ tags: ['花'], fieldOrigins: { title: 'ai', 'platform:douyin:tags': 'manual' } }, true],
  ]
  for (const [draft, expected] of cases) assert.equal(isWritten(form(draft)), expected, JSON.stringify(draft))
})

test('topics are read however they are typed', () => {
  // Hash signs, spaces and both full-width and half-width commas separate topics. The second 养花 is
  // dropped, and the first keeps its place.
  assert.deepEqual(topicsIn(' #养花，郁金香  鲜切花#花店 , 养花 '), ['养花', '郁金香', '鲜切花', '花店'])
})

test('the room for words is that of the platforms they go to', () => {
  // Title and description have two characters each unless a test overrides them, which gives the 2
  // in the counts below.
  const notes = (draft: Partial<DraftContent>, ...platforms: Parameters<typeof fieldNotes>[1]) =>
    fieldNotes(aDraft({ title: '标题', description: '描述', ...draft }), platforms)
  assert.equal(notes({}, 'bilibili').description.count, '2/2000')
  // With several platforms the tightest limit holds: douyin brings the 2000 of bilibili down to
  // 1000.
  assert.equal(notes({}, 'bilibili', 'douyin').description.count, '2/1000')
  // Here the count is a total that goes beyond the description: 11, though the description itself
  // has 2 characters.
  assert.equal(notes({ tags: ['花', '茶'] }, 'kuaishou').description.count, '合计 11/500')
  const { tags } = notes({ tags: ['一', '二', '三', '四', '五'] }, 'kuaishou')
  assert.deepEqual([tags.count, tags.over], ['最多 4 个', true])
  // One flower on the screen is two UTF-16 units, and it counts as 2.
  assert.equal(notes({ title: '🌷' }).title.count, '2/80')
  assert.match(notes({ copySchemaVersion: 1, title: '花，茶' }).title.error!, /仅支持中文、英文、数字和空格/)
  assert.equal(notes({ shortTitle: '' }).shortTitle.error, '')
  assert.deepEqual(platformWarnings(aDraft({ title: ' ' }), ['douyin', 'channels']), [])
  // The same 20 characters are over the limit of 16 for channels only, so douyin adds no warning.
  assert.deepEqual(platformWarnings(aDraft({ title: '长'.repeat(20) }), ['channels', 'douyin']), [
    '视频号原标题超过 16 字，请填写备用短标题',
  ])
})
