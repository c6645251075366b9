import type { ArtworkSample } from '../../../shared/video/generated-artwork.ts'
import { withoutTurns } from '../../../shared/video/line-breaks.ts'
import type { Size } from '../composition/geometry.ts'
import {
  BARE,
  FILLED,
  inPercent,
  leadingText,
  percent,
  SAID,
  type SceneWindow,
  smallestText,
  windowAt,
} from './zones.ts'

// Is a drawing better than what the storyboard's own components make of the same scenes? Those fill the frame with what is
// said; a drawing has to be as easy to read on a phone.

interface Seen {
  window: SceneWindow
  samples: ArtworkSample[] // in time
}

const SLIDES = 0.45 // seconds

/** Texts out of place that stay there: what slides in or out only passes. */
const staying = (samples: ArtworkSample[], of: (sample: ArtworkSample) => string[]): string[] => {
  const nameOf = (found: string) => found.replace(/ \[.*/, '') // without where it was
  return samples.flatMap((sample, i) => {
    const next = samples.slice(i + 1).find(({ time }) => time >= sample.time + SLIDES)
    const still = next && of(next).map(nameOf)
    return of(sample).filter(found => still?.includes(nameOf(found)))
  })
}

/** Texts that meet at any time, and those on which a drawing or a sheet stays: one that moves may pass over them. */
function collisionsIn(samples: ArtworkSample[]): string[] {
  const pairOf = ({ text, other }: ArtworkSample['collisions'][number]) => `${text} 与 ${other}`
  const struck = staying(samples, ({ collisions }) => collisions.filter(({ kind }) => kind !== 'text').map(pairOf))
  const met = samples.flatMap(({ time, collisions }) =>
    collisions
      .filter(one => one.kind === 'text' || struck.includes(pairOf(one)))
      .map(one => [pairOf(one), time] as const),
  )
  return [...new Map(met)].map(([pair, time]) => `${time.toFixed(2)}秒 ${pair}`)
}

/** What is wrong in what was seen of some scenes, in the words that the model gets to mend it. */
function problemsOf(scenes: Seen[], { width }: Size): string[] {
  const { top, bottom, end } = inPercent
  const kinds: [problem: string, most: number, find: (samples: ArtworkSample[]) => string[]][] = [
    [
      `文字进入人物保护区，全屏时限顶部0至${top}%或下部${bottom}至${end}%，圆形小窗须避开右下角，底部留给字幕`,
      6,
      samples => staying(samples, ({ unsafeText }) => unsafeText),
    ],
    [
      `辅助文字太小，字号至少为画布宽度的3.5%，即 ${smallestText(width)} px`,
      8,
      samples => samples.flatMap(({ smallText }) => smallText),
    ],
    ['文字越出画面边界', 3, samples => staying(samples, ({ overflow }) => overflow)],
    ['文字或图标遮挡', 8, collisionsIn],
  ]
  return kinds.flatMap(([problem, most, find]) => {
    const found = scenes.flatMap(({ window, samples }) => [...new Set(find(samples))].map(one => `${window.id} ${one}`))
    return found.length ? [withoutTurns(`${problem} ${found.slice(0, most).join(' / ')}`)] : []
  })
}

const [MOMENT, LONG] = [1.1, 3.2] // seconds

interface Lack {
  limits: [lasts: number, limit: number][] // for how many seconds nobody misses how much
  find(sample: ArtworkSample, limit: number, size: Size): string | false
}

function tooSmall(text: string | undefined, is: number | undefined, part: number, size: Size): string | false {
  const least = Math.ceil(part * leadingText(size))
  if (is === undefined || is >= least) return false
  return text ? `最大的「${text}」只有 ${is} px，至少 ${least} px` : '没有看得清的文字'
}

const tooLittle: Lack['find'] = ({ filled = 1 }, least) =>
  filled < least && `文字和图形只占画面的 ${percent(filled)}%，至少 ${percent(least)}%`

/** What somebody misses in a picture on a phone. */
const LACKS: Lack[] = [
  {
    limits: [[MOMENT, 1]],
    find: ({ largest, largestText }, part, size) => tooSmall(largestText, largest, part, size),
  },
  {
    limits: [[MOMENT, SAID]],
    find: ({ said, saidText }, part, size) => tooSmall(saidText, said, part, size),
  },
  {
    limits: [
      [LONG, FILLED.least],
      [MOMENT, FILLED.briefly],
    ],
    find: tooLittle,
  },
  {
    limits: [
      [LONG, BARE.most],
      [MOMENT, BARE.briefly],
    ],
    find: ({ empty = 0 }, most) => empty > most && `空白连成画面高度的 ${percent(empty)}%，最多 ${percent(most)}%`,
  },
  {
    limits: [[0.6, 0]],
    find: ({ waits = [] }, most) => waits.length > most && `色块空着等「${waits[0]}」，文字要和它的色块同时出现`,
  },
]

/** What a scene lacks, and from when on. A look stands for the time until halfway to the next one. */
const lacksIn = ({ window: { start, end }, samples }: Seen, size: Size): string[] =>
  LACKS.flatMap(({ limits, find }) => {
    for (const [lasts, limit] of limits) {
      let since = start
      for (const [i, sample] of samples.entries()) {
        const next = samples[i + 1]
        const until = next ? (sample.time + next.time) / 2 : end
        const lack = find(sample, limit, size)
        if (!lack) since = until
        else if (until - since >= lasts) return [withoutTurns(`${since.toFixed(1)}秒起${lack}`)]
      }
    }
    return []
  })

/** Nobody waits for a text that has been read already, though its block goes on without it. */
function withoutRead(samples: ArtworkSample[]): ArtworkSample[] {
  const read = new Set<string | undefined>()
  return samples.map(sample => {
    read.add(sample.largestText)
    return { ...sample, waits: sample.waits?.filter(text => !read.has(text)) }
  })
}

/**
 * What the model has to mend, or else which scenes are left to the storyboard: the poor ones, and in the last look those with
 * faults, too. Nothing is asked for the sake of some poor scenes alone.
 */
export function judge(
  samples: ArtworkSample[],
  windows: SceneWindow[],
  size: Size,
  isLast = false,
): { problems: string[]; left: string[] } {
  const inTime = samples.toSorted((a, b) => a.time - b.time)
  const seen = windows.flatMap(window => {
    const own = { window, samples: withoutRead(inTime.filter(({ time }) => windowAt(windows, time) === window)) }
    if (!own.samples.length) return []
    const forgotten = window.forgets ? [`没有选中的图片，用 <img data-asset="${window.forgets}"> 放进来`] : []
    return [{ ...own, lacks: [...forgotten, ...lacksIn(own, size)], isFaulty: !!problemsOf([own], size).length }]
  })
  const poor = seen.filter(({ lacks }) => lacks.length)
  const left = isLast ? seen.filter(({ lacks, isFaulty }) => lacks.length || isFaulty) : poor
  const isSound = isLast || seen.every(({ lacks, isFaulty }) => lacks.length || !isFaulty)
  if (isSound && left.length < seen.length) return { problems: [], left: left.map(({ window }) => window.id) }
  const unread = poor.map(({ window, lacks }) => `${window.id} 手机上看不清：${lacks.join('，')}`)
  return { problems: [...problemsOf(seen, size), ...unread], left: [] }
}
