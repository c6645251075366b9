import type { ArtworkSample } from '../../../shared/video/generated-artwork.ts'
import { withoutTurns } from '../../../shared/video/line-breaks.ts'
import type { Size } from '../composition/geometry.ts'
import { FILLED, inPercent, leadingText, SAID, type SceneWindow, USED, windowAt } from './zones.ts'

// Is a drawing better than what the storyboard's own components make of the same scenes? Those fill the frame with what is
// said; a drawing has to be as easy to read on a phone.

const distinct = (texts: string[], most: number): string => withoutTurns([...new Set(texts)].slice(0, most).join(' / '))

const SLIDES = 0.45 // seconds

/** Texts beyond the edge that stay there: what slides in or out only passes it. */
function cutOff(samples: ArtworkSample[]): string[] {
  const inTurn = [...samples].sort((a, b) => a.time - b.time)
  return inTurn.flatMap(({ time, overflow }, i) => {
    const next = inTurn.slice(i + 1).find(later => later.time >= time + SLIDES)
    return overflow.filter(text => next?.overflow.includes(text))
  })
}

/** What is wrong in what was seen, in the words that the model gets to mend it. */
function problemsOf(samples: ArtworkSample[]): string[] {
  const collisions = new Map<string, string>()
  for (const { time, collisions: found } of samples)
    for (const { kind, text, other } of found)
      collisions.set(JSON.stringify([kind, text, other]), `${time.toFixed(2)}秒 ${text} 与 ${other}`)
  const { top, bottom, end } = inPercent
  const lists: [problem: string, found: string][] = [
    [
      `文字进入人物保护区，全屏时限顶部0至${top}%或下部${bottom}至${end}%，圆形小窗须避开右下角，底部留给字幕`,
      distinct(
        samples.flatMap(({ unsafeText }) => unsafeText),
        6,
      ),
    ],
    [
      '辅助文字太小，字号至少为画布宽度的3.5%',
      distinct(
        samples.flatMap(({ smallText }) => smallText),
        8,
      ),
    ],
    ['文字越出画面边界', distinct(cutOff(samples), 3)],
    ['文字或图标遮挡', distinct([...collisions.values()], 8)],
  ]
  return lists.flatMap(([problem, found]) => (found ? [`${problem} ${found}`] : []))
}

const SETTLES = 0.7 // seconds in which a scene comes or goes

/** What is reached nine tenths of the time. */
const usual = (values: number[]): number => values.sort((a, b) => a - b)[Math.floor(values.length / 10)]!

/** Small type, or a sheet that stays empty. Over the talk only the heading counts: little has room below it. */
function isPoor(samples: ArtworkSample[], { start, end, presenter }: SceneWindow, size: Size): boolean {
  const settled = samples.filter(({ time }) => time >= start + SETTLES && time <= end - SETTLES)
  if (!settled.length) return false
  const reached = (measure: 'largest' | 'said' | 'filled', least: number) => {
    const values = settled.flatMap(sample => sample[measure] ?? [])
    return !values.length || usual(values) >= least
  }
  if (!reached('largest', leadingText(size)) || !reached('filled', FILLED[presenter])) return true
  if (presenter === 'full') return false
  const used = usual(settled.map(({ empty = 0 }) => 1 - empty))
  return !reached('said', SAID * leadingText(size)) || used < USED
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
  const seen = windows.flatMap(window => {
    const own = samples.filter(({ time }) => windowAt(windows, time) === window)
    return own.length ? [{ id: window.id, poor: isPoor(own, window, size), faulty: !!problemsOf(own).length }] : []
  })
  const idsOf = (scenes: typeof seen) => scenes.map(({ id }) => id)
  const poor = seen.filter(one => one.poor)
  const left = isLast ? seen.filter(one => one.poor || one.faulty) : poor
  const isSound = isLast || seen.every(one => one.poor || !one.faulty)
  if (isSound && left.length < seen.length) return { problems: [], left: idsOf(left) }
  const tooLittle = `场景 ${idsOf(poor).join('、')} 文字太小或画面太空：每一刻正在说的那句至少 ${leadingText(size)} px，人物全屏时有色块衬底，文字和图形撑满可用画面，还没说到的先用色块占位`
  return { problems: [...problemsOf(samples), ...(poor.length ? [tooLittle] : [])], left: [] }
}
