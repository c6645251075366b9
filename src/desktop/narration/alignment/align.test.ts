import assert from 'node:assert/strict'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { type Asked, type FakeModels, fakeModels, finished, tone } from '../../../../test/narration/fake-models.ts'
import { probe } from '../../base/media.ts'
import { align } from './align.ts'

const TEXT = '一二三四五六。'

/** A service that hears the script's next two characters in whatever it is sent. */
async function open(t: TestContext, seconds: number): Promise<FakeModels & { sent: string[] }> {
  const sent: string[] = []
  const answer = (form: string) => {
    if (form.includes('name="text"'))
      return { timestamp_unit: 'ms', text: TEXT, units: [{ text: '一', start: 0, end: 9 }] }
    const at = 2 * sent.indexOf(form)
    return {
      timestamp_unit: 'ms',
      results: [{ sentence_info: [{ text: TEXT.slice(at, at + 2), start: 0, end: 50_000 }] }],
    }
  }
  const models = fakeModels(t, {
    '/v1/audio/tasks': ({ method, route, form }: Asked) => {
      if (method === 'POST') return { number: sent.push(form.subarray(0, 1000).toString()) }
      const [, id] = /tasks\/(\w+)/.exec(route)!
      const bytes = Buffer.from(JSON.stringify(answer(sent.find(form => form.includes(id!))!)))
      return route.endsWith('/result') ? bytes : finished(bytes)
    },
  })
  const { engine } = models
  const narration = join(engine.root, 's.wav')
  writeFileSync(narration, tone(seconds))
  engine.register('narration', narration)
  const speech = await engine.task('speech', { text: TEXT, voiceId: 'v', projectId: 'p' })
  Object.assign(speech, { id: 's', outputId: 'narration', media: await probe(narration) })
  return { ...models, sent }
}

test('a script is timed once for its narration', async t => {
  const { engine, sent } = await open(t, 2)
  const alignment = await align(engine, 's', TEXT)
  assert.equal(alignment.units.length, 1)
  assert.equal(await align(engine, 's', TEXT), alignment)
  assert.match(sent[0]!, /name="operation"\r\n\r\nalign/)
  assert.equal(sent.length, 1)
  await assert.rejects(align(engine, 'none', TEXT), { message: '配音记录不可用' })
})

test('a request that the service lost or failed does not block the narration', async t => {
  const { engine, sent, answers } = await open(t, 2)
  const service = answers['/v1/audio/tasks']!
  const lost = () => {
    throw Object.assign(new Error('unknown job'), { status: 404 })
  }
  for (const outcome of [lost, () => ({ status: 'failed' }), () => ({ status: 'succeeded' })]) {
    answers['/v1/audio/tasks/'] = outcome
    await assert.rejects(align(engine, 's', TEXT))
  }
  answers['/v1/audio/tasks/'] = service
  await align(engine, 's', TEXT)
  assert.equal(sent.length, 5) // what got lost on its way is sent anew at once
})

test('a long narration is heard in chunks, each once, and laid on the script as a whole', async t => {
  const { engine, sent, answers, reopen } = await open(t, 120)
  const service = answers['/v1/audio/tasks']!
  answers['/v1/audio/tasks/'] = call => {
    if (sent.length === 2) throw new Error('connection lost')
    return service(call)
  }
  await assert.rejects(align(engine, 's', TEXT), { message: 'connection lost' })
  await engine.save()
  const again = reopen()
  assert.equal(again.state.tasks.find(task => 'alignmentSegments' in task)!.status, 'unknown')
  answers['/v1/audio/tasks/'] = service
  const { units } = await align(again, 's', TEXT)
  assert.deepEqual(units, [
    { text: '一二', start: 0, end: 40_000 },
    { text: '三四', start: 40_000, end: 80_000 },
    { text: '五六。', start: 80_000, end: 120_000 },
  ])
  assert.equal(sent.length, 3)
})
