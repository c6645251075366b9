import assert from 'node:assert/strict'
import { test } from 'node:test'
import { planHighQualityTalk, ranges, semanticPlan } from './talk-cuts.ts'

const ends = (pieces: { end: number }[]) => pieces.map(({ end }) => end)

test('a long narration is cut into near equal ranges, on frames, at boundaries close to the even cut', () => {
  const cases: [duration: number, boundaries: number[], length: number | undefined, expected: number[]][] = [
    [30, [], undefined, [30]],
    [60, [], undefined, [30, 60]],
    [31, [], undefined, [15.52, 31]],
    [31, [10.2, 14.9, 20.1], undefined, [14.92, 31]],
    [31, [10], undefined, [15.52, 31]], // 5.5 s from the even cut
    [120, [], 55, [40, 80, 120]],
  ]
  for (const [duration, boundaries, length, expected] of cases)
    assert.deepEqual(ends(ranges(duration, boundaries, length)), expected)
  assert.equal(ranges(300.05).length, 11)
  for (const duration of [0.99, 300.06, Number.NaN]) assert.throws(() => ranges(duration), /1秒至5分钟，可缩短/)
})

test('a plan prefers the end of a meaning, then a pause, then an even cut', () => {
  // biome-ignore format: one row each
  const cases: [duration: number, semantic: number[], pauses: number[], expected: [number, string][]][] = [
    [15, [7], [], [[15, 'end']]],
    [15.04, [], [], [[7.52, 'bounded'], [15.04, 'end']]],
    [20, [12], [12], [[12, 'semantic'], [20, 'end']]],
    [20, [11, 13], [], [[13, 'semantic'], [20, 'end']]],
    [20, [1.5, 18.5], [7.513], [[7.52, 'pause'], [20, 'end']]],
  ]
  for (const [duration, semantic, pauses, expected] of cases) {
    const { segments, forcedCuts } = semanticPlan(duration, semantic, pauses)
    assert.deepEqual(
      segments.map(({ end, boundary }) => [end, boundary]),
      expected,
    )
    assert.equal(forcedCuts, expected.filter(([, boundary]) => boundary === 'bounded').length)
  }
  assert.throws(() => semanticPlan(300.03), /口播配音请控制在1秒至5分钟/)
})

test('segments fit the service and are paid by whole seconds, whatever the length and the pauses', () => {
  let seed = 7
  const random = () => (seed = (seed * 16807) % 2147483647) / 2147483647
  for (let run = 0; run < 300; run++) {
    const duration = 1 + random() * 299
    const points = Array.from({ length: run % 40 }, () => random() * duration)
    for (const plan of [semanticPlan(duration, [], points), planHighQualityTalk(duration, { boundaries: points })]) {
      assert.equal(plan.count, plan.segments.length)
      assert.equal(plan.segments.at(-1)!.end, plan.duration)
      let previous = 0
      for (const { start, end, audioDuration, generationDuration } of plan.segments) {
        assert.equal(start, previous)
        assert.ok(end - start <= 15.000001 && (plan.count === 1 || end - start >= 1.999999))
        assert.ok(generationDuration >= audioDuration && generationDuration >= 4 && generationDuration <= 15)
        previous = end
      }
    }
  }
  const [short] = semanticPlan(1).segments
  assert.deepEqual([short!.duration, short!.audioDuration, short!.generationDuration], [1, 2, 4])
})

test('a plan from the duration alone has its count fixed first and takes the earlier of two equal boundaries', () => {
  assert.deepEqual(ends(planHighQualityTalk(15).segments), [15])
  assert.equal(planHighQualityTalk(15.000001).segments[0]!.end, 7.52)
  assert.equal(planHighQualityTalk(300).count, 20)
  assert.equal(planHighQualityTalk(20, { boundaries: [11, 9] }).segments[0]!.end, 9)
  assert.throws(() => planHighQualityTalk(300.000001), /口播配音请控制在1秒至5分钟/)
})
