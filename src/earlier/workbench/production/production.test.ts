/*
 * Checks the rules of production without a page: how tasks move through their phases, which posts
 * may be made, what preparation reports and how captions are scaled. The functions are called with
 * plain objects, so no bench is needed. Expected errors are matched by part of their text, which
 * ties these tests to the wording of the messages.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { migratePreparation, readiness } from './preparation.ts'
import { captionProperties } from './preview.ts'
import { advance, confirmPhase, makeTasks, publicationPairs, retryTask, stopTask } from './tasks.ts'

test('tasks go through five phases, or at once to the end', () => {
  // One value below the range, one above it and one that is not whole.
  for (const count of [0, 21, 2.5]) assert.throws(() => makeTasks(count, {}), /每批支持1–20条/)
  const tasks = makeTasks(6, { mode: 'batch' })
  // The sixth title repeats the first with a version mark, so there are five different topics
  // before they start over.
  assert.equal(tasks[5]!.title, `${tasks[0]!.title} · 版本2`)
  assert.ok(advance(tasks, 'auto').every(({ state, phase }) => state === 'succeeded' && phase === 4))

  // The same tasks go in a second time, so the call with 'auto' must not have altered them.
  let [task] = advance(tasks, 'review')
  // Four confirmations lead from phase 0 to 4; only a fifth one finishes the task.
  for (let phase = 1; phase <= 4; phase++) assert.equal((task = confirmPhase(task!)).phase, phase)
  assert.equal(confirmPhase(task!).state, 'succeeded')
  assert.equal(stopTask(task!).state, 'stopped')
  // This task still awaits confirmation; a retry is refused unless the task has failed, and then
  // keeps its phase.
  assert.throws(() => retryTask(task!), /先查询/)
  assert.equal(retryTask({ ...task!, state: 'failed', phase: 2 }).phase, 2)
})

test('a post for every work and account, unless one of them is not ready', () => {
  const works = advance(makeTasks(2, {}), 'auto')
  const accounts = [
    { id: 'a', connected: true },
    { id: 'b', connected: true },
    { id: 'c', connected: false },
  ]
  // Two works and two accounts make four posts, with the accounts running through for each work in
  // turn.
  assert.deepEqual(
    publicationPairs(works, accounts, ['a', 'b']).map(({ accountId }) => accountId),
    ['a', 'b', 'a', 'b'],
  )
  assert.throws(() => publicationPairs([], accounts, ['a']), /请选择作品和发布账号/)
  assert.throws(() => publicationPairs(works, accounts, ['a', 'a']), /账号不能重复/)
  assert.throws(() => publicationPairs(works, accounts, ['c']), /账号未连接/)
  assert.throws(() => publicationPairs(makeTasks(1, {}), accounts, ['a']), /仅可发布已完成的作品/)
})

test('what a creation still lacks is listed with its reason', () => {
  const { draft, person } = migratePreparation()
  assert.deepEqual([draft.voiceMode, person.videoSource], ['inherit', 'demo'])
  // Defaults alone are enough: the demo video also covers the cloned voice, and background and
  // packaging are off.
  assert.ok(readiness(person, draft).ready)
  // Switching music on without a file makes an optional part block the start.
  const { ready, missing } = readiness(person, { ...draft, musicEnabled: true })
  assert.equal(ready, false)
  assert.deepEqual(
    missing.map(({ label, reason }) => [label, reason]),
    [['音乐', '尚未选择']],
  )
})

test('a caption is sized by the width of its frame', () => {
  const portrait = captionProperties({ subtitlePreset: 'clean', ratio: 'portrait' })
  // 48 of 1080 pixels is 4.444…, so the pattern leaves the further digits open; 48 of 1920 is
  // exactly 2.5.
  assert.match(portrait['--caption-size']!, /^4\.44\d*cqw$/)
  assert.equal(portrait['--caption-bottom'], '12%')
  assert.equal(captionProperties({ subtitlePreset: 'clean', ratio: 'landscape' })['--caption-size'], '2.5cqw')
})
