import assert from 'node:assert/strict'
import test from 'node:test'
import { estimateRange, knownPercent, progressSnapshot } from './task-progress.ts'

const talk = (id: string, payload: object, rest: object = {}) =>
  ({ id, operation: 'talk', status: 'succeeded', createdAt: 1, payload, ...rest }) as const

test('a percentage is taken from whatever the service counts', () => {
  const cases: [object, number | null][] = [
    [{ progress_percent: 100 }, 99],
    [{ progress: { percentage: -1 } }, 0],
    [{ processed_frames: 50, total_frames: 200 }, 25],
    [{ progress: { processed_frames: 1, total_frames: 0 } }, null],
    [{}, null],
  ]
  for (const [answer, percent] of cases) assert.equal(knownPercent(answer), percent, JSON.stringify(answer))
})

test("the service's words become the stages that the page knows", () => {
  const task = talk('t', {})
  const stage = (answer: object) => progressSnapshot(task, answer, { tasks: [], characters: [] }).stage
  assert.equal(stage({ status: 'running', stage: 'muxing' }), 'checking')
  assert.equal(stage({ status: 'queued', stage: 'inference' }), 'queued')
  assert.equal(stage({ status: 'downloading', phase: 'unheard of' }), 'downloading')
  assert.equal(stage({ status: 'running' }), 'generating')
  const queued = progressSnapshot(task, { progress: { queue_position: 3 } }, { tasks: [], characters: [] })
  assert.deepEqual([queued.queuePosition, queued.generationStartedAt], [3, 1])
})

test('an estimate follows earlier talks of the same kind', () => {
  const speech = { ...talk('s', {}), operation: 'speech', media: { duration: 10 } } as never
  const took = (id: string, rate: number, payload: object = {}) =>
    talk(id, payload, { serverResult: { generation_seconds: rate * 4, audio_seconds: 4 } })
  const state = (...tasks: ReturnType<typeof talk>[]) => ({ tasks: [speech, ...tasks], characters: [] })
  const asked = talk('t', { speechId: 's' })
  const others = [took('c', 9, { resolution: '4k' }), took('d', 9, { aspectRatio: '16:9' }), took('e', 0)]
  assert.deepEqual(estimateRange(asked, state(took('a', 2), took('b', 3), ...others)), {
    low: 15,
    high: 45,
    samples: 2,
  })
  assert.deepEqual(estimateRange(asked, state(took('a', 0.1))), { low: 1, high: 6, samples: 1 })
  assert.equal(estimateRange(asked, state()), null)
})
