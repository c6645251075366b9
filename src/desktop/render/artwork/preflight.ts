import type { ArtworkSample, PreflightReport } from '../../../shared/video/generated-artwork.ts'
import { RenderHost, type RenderPage } from '../render-host.ts'
import { CHECKS } from './in-frame/checks.ts'
import { type Bounds, measureArtwork } from './in-frame/measure.ts'
import { judge } from './judge.ts'
import { withinWork } from './within-work.ts'
import { END, FACE, type SceneWindow, WINDOW, windowAt } from './zones.ts'

// Plays a candidate where nobody sees it, and judges what it shows.

export interface Span {
  start: number
  end: number
}

const OPENED_WITHIN = 12 // seconds of its own work
const SHOWN_WITHIN = 8
/** With more elements, a frame of the video takes seconds. */
const BOUNDS: Bounds = { elements: 6000, face: FACE, round: WINDOW, end: END }
const NEAR = [-0.4, -0.2, 0.2, 0.4] // seconds
const LONGER = 0.75 // seconds that a timeline may run on after the video

const spread = (start: number, length: number, most: number): number[] => {
  const count = Math.min(most, Math.ceil(2 * length))
  return Array.from({ length: count }, (_, i) => start + (length * i) / Math.max(1, count))
}

/** The moments that are looked at: of the whole video, or only around a part of it. */
export function sampleTimes(duration: number, scenes: Span[], range?: Span): number[] {
  if (range) {
    const { start, end } = range
    const around = [Math.max(0, start - 0.01), start + 0.15, (start + end) / 2, end - 0.15]
    return [...new Set([...around, Math.min(duration, end + 0.01), ...spread(start, end - start, 40)])]
  }
  const marks = [0, Math.min(2, duration / 2), ...[1, 2, 3, 4, 5].map(sixth => (duration * sixth) / 6)]
  const inScenes = scenes.flatMap(({ start, end }) => [start + 0.15, (start + end) / 2, end - 0.15])
  return [...new Set([...marks, ...inScenes, ...spread(0, duration, 600), Math.max(0, duration - 0.1)])]
}

/** A candidate that was played and refused. */
export class Refused extends Error {
  readonly report: PreflightReport

  constructor(report: PreflightReport) {
    super(report.problems!.join('；'))
    this.report = report
  }
}

export interface Judged extends SceneWindow {
  heading: string
}

export interface Candidate {
  file: string
  width: number
  height: number
  duration: number
  windows: Judged[]
  range?: Span
  isLast?: boolean // it won't be mended any more
}

export async function preflight(candidate: Candidate): Promise<PreflightReport> {
  const host = await RenderHost.start()
  const worked = () => host.worked()
  try {
    const page = await withinWork(OPENED_WITHIN, host.open(candidate.file), worked)
    await page.resize(64, 64) // nobody looks: only what the artwork says of itself counts
    const samples = await look(page, candidate, worked)
    if (!samples.some(({ visible }) => visible)) throw new Error('专属画面没有可见内容')
    const { problems, left } = judge(samples, candidate.windows, candidate, candidate.isLast)
    if (problems.length) throw new Refused({ passed: false, problems, samples })
    return { passed: true, left, samples }
  } finally {
    await host.end()
  }
}

async function look(page: RenderPage, candidate: Candidate, worked: RenderHost['worked']): Promise<ArtworkSample[]> {
  const { width, height, duration, windows, range } = candidate
  const samples: ArtworkSample[] = []
  let frame: RenderPage['run'] | undefined
  const sampleAt = async (time: number) => {
    const { duration: lasts, error } = await page.run(show, time)
    if (error) throw new Error(error)
    const shown = windowAt(windows, time)
    if (!shown) return
    if (lasts > duration + LONGER) throw new Error('动画超出成片时长')
    frame ??= await page.frame(0, CHECKS)
    const { fault, ...measured } = await frame(measureArtwork, width, height, shown, BOUNDS)
    if (fault) throw new Error(fault)
    samples.push({ time, ...measured })
  }
  const lookAt = (time: number) => withinWork(SHOWN_WITHIN, sampleAt(time), worked)
  for (const time of sampleTimes(duration, windows, range)) await lookAt(time)
  // Does a block wait for its text, or was it seen in the moment in which that came?
  for (const { time, waits } of [...samples]) if (waits?.length) for (const by of NEAR) await lookAt(time + by)
  return samples
}

async function show(time: number): Promise<{ duration: number; error?: string }> {
  window.__timelines!.main!.time(time)
  const answer = window.__vocaretPaint!() as Promise<{ duration: number }>
  return answer.catch(({ message }: Error) => ({ duration: 0, error: message }))
}
