/*
 * Takes a high-quality talk through the whole chain against a started workshop: a character is
 * imported, speech is made, the talk is planned, and the talk is ordered under the fingerprint of
 * that plan. The first attempt loses an answer on purpose, and the second has to finish the same
 * work. The ledger then shows whether each segment was paid for once.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { shipped } from '../../../src/desktop/base/resources.ts'
import { importCharacters } from '../../../src/desktop/library/presenters/presenter-import.ts'
import { narrationKinds } from '../../../src/desktop/narration/kinds.ts'
import { speech } from '../../../src/desktop/narration/speech/speech.ts'
import { highQualityTalk } from '../../../src/desktop/narration/talk/high-quality-talk.ts'
import type { HighTalk } from '../../../src/desktop/narration/talk/high-talk.ts'
import { talkPlan } from '../../../src/desktop/narration/talk/talk.ts'
import { pictures } from '../models/talk.ts'
import { PRICES } from './prices.ts'
import { openWorkshop } from './workshop.ts'

pictures.small = true

test('a high-quality talk of two segments is made and charged once, also when an answer is lost', async t => {
  const { engine, account, fault, insight } = await openWorkshop(t, narrationKinds)
  const [character] = await importCharacters(engine, [shipped('characters', 'songnian.mp4')])
  const text =
    '喝茶这件事，急不得。水开了先别忙着倒，温一温杯子，香气才留得住。第一泡醒茶，第二泡才是正味，慢慢品，日子也就慢下来了。'
  const projectId = 'project'
  const { id: speechId, duration } = await speech(engine, { text, voiceId: 'changzhe', projectId })
  const { fingerprint, segments } = await talkPlan(engine, { speechId: speechId!, projectId })
  assert.equal(segments.length, 2)

  const request = { characterId: character!.id, speechId: speechId!, projectId, quality: 'high', resolution: '768p' }
  const confirmed = { ...request, priceVersion: PRICES.version, configVersion: 1, planFingerprint: fingerprint }
  const make = () => highQualityTalk(engine, confirmed, 200)
  // With done set, the service carries out and debits the order before the connection ends, so the
  // client fails without learning that a segment is paid for. One call uses the fault up, which
  // lets the second attempt through.
  await fault({ endpoint: '/api/vocaret/avatar/talks', how: 'drop', done: true })
  await assert.rejects(make)
  const made = await make()
  assert.deepEqual([made.width, made.height], [768, 1366])
  assert.ok(Math.abs(made.duration! - duration!) < 0.1, `${made.duration} for ${duration}`)

  // Six credits for each second, rounded up to a multiple of 5: a segment of 8 seconds comes to 48
  // and is expected to cost 50.
  const expected = segments.map(({ generationDuration }) => Math.ceil((6 * generationDuration) / 5) * 5)
  const task = engine.state.tasks.find(({ id }) => id === made.id) as HighTalk
  const ids = task.talkSegments!.map(({ requestId }) => requestId)
  const { ledger } = await insight()
  // Keeps a list for each request rather than a sum, so a second debit or a refund would show as
  // an extra number.
  const charged = ids.map(id => ledger.filter(row => row.reference === id).map(row => -row.delta))
  assert.deepEqual(
    charged,
    expected.map(charge => [charge]),
  )

  // Reuses the id of a paid segment with other contents, which has to be refused.
  const other = { request_id: ids[0], root_request_id: made.id, duration: 4 }
  await assert.rejects(account.request('/api/vocaret/avatar/talks', other), { code: 'IDEMPOTENCY_CONFLICT' })
  await assert.rejects(account.request(`/api/vocaret/avatar/tasks/${'0'.repeat(32)}`), { status: 404 })
})
