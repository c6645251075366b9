// Where a narration is cut into pieces that a service can animate or hear. Cuts lie on frames at 25 a second, so that
// pictures and sound meet again when the pieces are joined.

/** A piece of a narration, in seconds, and the task that works on it. */
export interface TalkRange {
  start: number
  end: number
  duration: number
  taskId?: string
}

/** A piece that the high-quality service animates; it is asked for whole seconds, and the rest is cut off again. */
export interface TalkPlanSegment {
  index: number
  start: number
  end: number
  duration: number
  audioDuration: number
  generationDuration: number
  trimStart: number
  trimEnd: number
  boundary?: 'semantic' | 'pause' | 'bounded' | 'end'
}

interface TalkCuts {
  version: 1
  duration: number
  count: number
  generationSeconds: number
  segments: TalkPlanSegment[]
}

export interface TalkPlan extends TalkCuts {
  mode: 'semantic-audio-v1'
  forcedCuts: number
  fingerprint: string
  audioHash: string
}

export const FPS = 25
export const MAX_DURATION = 300
export const WRONG_LENGTH = '口播配音请控制在1秒至5分钟，可缩短文案或调整语速后重新生成配音'
export const CHUNK_DURATION = 30

/** Encoded sound may be a little longer than it was wanted. */
export const isTooLong = (duration: number): boolean => duration > MAX_DURATION + 0.05

/** Cuts a duration into the fewest ranges of a greatest length, near equal, at the preferred boundaries where they fit. */
export function ranges(duration: number, boundaries: number[] = [], length = CHUNK_DURATION): TalkRange[] {
  if (!(duration >= 1) || isTooLong(duration)) throw new Error(WRONG_LENGTH)
  const count = Math.ceil(duration / length)
  const cuts: TalkRange[] = []
  let start = 0
  for (let k = 1; k <= count; k++) {
    const ideal = (duration * k) / count
    const rest = (count - k) * length
    const usable = boundaries.filter(
      at => at > start + 1 && at <= start + length && duration - at <= rest && Math.abs(at - ideal) <= 5,
    )
    const first = Math.ceil((duration - rest) * FPS - 1e-8)
    const last = Math.round((start + length) * FPS)
    const end = k === count ? duration : clamp(Math.round((nearest(usable, ideal) ?? ideal) * FPS), first, last) / FPS
    cuts.push({ start, end, duration: end - start })
    start = end
  }
  return cuts
}

// What follows counts whole microseconds: the server prices these segments, so both sides must find the same ones.

const SECOND = 1_000_000
const FRAME = SECOND / FPS
const LONGEST = 15 * SECOND
const SHORTEST = 2 * SECOND

/** Cuts a narration where one meaning ends, else at a pause, else evenly; each segment close to 12 seconds. */
export function semanticPlan(
  duration: number,
  semantic: number[] = [],
  pauses: number[] = [],
): Omit<TalkPlan, 'fingerprint' | 'audioHash'> {
  const total = microseconds(duration)
  const choices = [
    { boundary: 'semantic', points: framePoints(semantic) },
    { boundary: 'pause', points: framePoints(pauses) },
  ] as const
  const segments: TalkPlanSegment[] = []
  for (let start = 0; start < total; ) {
    const { end, boundary } = nextCut(start)
    segments.push({ ...segment(segments.length, start, end), boundary })
    start = end
  }
  const forcedCuts = segments.filter(({ boundary }) => boundary === 'bounded').length
  // The keys keep this order: the plan's fingerprint is a digest of its text.
  return { version: 1, mode: 'semantic-audio-v1', ...figures(total, segments), forcedCuts, segments }

  function nextCut(start: number): { end: number; boundary: TalkPlanSegment['boundary'] } {
    const remaining = total - start
    if (remaining <= LONGEST) return { end: total, boundary: 'end' }
    const low = start + SHORTEST
    const high = Math.min(start + LONGEST, total - SHORTEST)
    const target = Math.min(start + 12 * SECOND, high)
    for (const { boundary, points } of choices) {
      const usable = points.filter(at => at >= low && at <= high)
      const end = nearest(usable.reverse(), target)
      if (end !== undefined) return { end, boundary }
    }
    return { end: clamp(onFrame(start + remaining / Math.ceil(remaining / LONGEST)), low, high), boundary: 'bounded' }
  }
}

/** The same from a duration alone: equal segments, moved by up to two seconds to the preferred boundaries. */
export function planHighQualityTalk(duration: number, { boundaries = [] as number[] } = {}): TalkCuts {
  const total = microseconds(duration)
  const count = Math.ceil(total / LONGEST)
  const points = boundaries
    .filter(Number.isFinite)
    .map(at => Math.round(at * SECOND))
    .sort((a, b) => a - b)
  const segments: TalkPlanSegment[] = []
  let start = 0
  for (let index = 0; index < count; index++) {
    const remaining = count - index - 1
    const ideal = Math.round((total * (index + 1)) / count)
    const low = Math.max(start + SHORTEST, total - remaining * LONGEST)
    const high = Math.min(start + LONGEST, total - remaining * SHORTEST)
    const usable = points.filter(at => at >= low && at <= high && Math.abs(at - ideal) <= 2 * SECOND)
    const end = remaining ? (nearest(usable, ideal) ?? clamp(onFrame(ideal), low, high)) : total
    segments.push(segment(index, start, end))
    start = end
  }
  return { version: 1, ...figures(total, segments), segments }
}

function microseconds(duration: number): number {
  if (!(duration >= 1 && duration <= MAX_DURATION)) throw new Error('口播配音请控制在1秒至5分钟')
  return Math.round(duration * SECOND)
}

function segment(index: number, start: number, end: number): TalkPlanSegment {
  const duration = (end - start) / SECOND
  const audioDuration = Math.max(2, duration)
  return {
    index,
    start: start / SECOND,
    end: end / SECOND,
    duration,
    audioDuration,
    generationDuration: Math.max(4, Math.ceil(audioDuration)),
    trimStart: 0,
    trimEnd: duration,
  }
}

const figures = (total: number, segments: TalkPlanSegment[]) => ({
  duration: total / SECOND,
  count: segments.length,
  generationSeconds: segments.reduce((sum, { generationDuration }) => sum + generationDuration, 0),
})

const onFrame = (time: number) => Math.round(time / FRAME) * FRAME

const framePoints = (seconds: number[]) =>
  [...new Set(seconds.filter(Number.isFinite).map(at => Math.round(at * FPS) * FRAME))].sort((a, b) => a - b)

const clamp = (value: number, low: number, high: number) => Math.min(high, Math.max(low, value))

/** Of equally near points the first. */
const nearest = (points: number[], target: number): number | undefined =>
  points.reduce<number | undefined>(
    (best, at) => (best === undefined || Math.abs(at - target) < Math.abs(best - target) ? at : best),
    undefined,
  )
