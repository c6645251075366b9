import { captionStyle } from '../../../shared/video/subtitle-track.ts'
import { contrast } from '../../../shared/video/visual-theme.ts'
import type { Step } from './document.ts'
import { type PlottedScene, type Stage, usualPresenter } from './scene-plot.ts'

const WHITE_INK = '#18211C'
const BRIEF = 0.4

/** Captions change to a dark or light ink while what lies behind them would swallow their own colour. */
export function captionInk(scenes: PlottedScene[], stage: Stage): Step[] {
  const { captions, preset, theme, pace, frame, selection } = stage
  const alone = usualPresenter(selection) === 'circle' ? theme.background : undefined
  const hidden = (scene?: PlottedScene) => scene?.presenter === 'circle' || !!scene?.layout.covers
  const stages = scenes.flatMap((scene, i) => {
    if (!hidden(scene)) return []
    const [before, after] = [scenes[i - 1], scenes[i + 1]]
    // While the talk shrinks and grows, it still lies behind the captions.
    const turn = alone ? 0 : pace / 2
    const from = scene.entry.start + (hidden(before) && !before!.returns ? 0 : turn)
    const to = scene.until + (scene.returns ? -turn : hidden(after) ? 0 : turn)
    return [{ from, to, behind: scene.layout.light ? '#FFFFFF' : theme.background }]
  })
  const behindAt = (time: number) => stages.find(({ from, to }) => time >= from && time < to)?.behind ?? alone
  const edges = stages.flatMap(({ from, to }) => [from, to])

  return captions.flatMap((cue, n) => {
    const { 'font-family': _, ...own } = captionStyle(cue, preset, frame.width, frame.height)
    // A change so close to a caption's begin or end would only flicker.
    const changes = edges.filter(time => time > cue.start + BRIEF && time < cue.end - BRIEF)
    const times = [cue.start, ...changes.toSorted((a, b) => a - b), cue.end]
    let shown: string | undefined
    return times.slice(0, -1).flatMap((at, i): Step[] => {
      const behind = behindAt((at + times[i + 1]!) / 2)
      const swallowed = behind && contrast(own.color!, behind) < 3
      const ink = swallowed ? (behind === '#FFFFFF' ? WHITE_INK : theme.text) : undefined
      if (ink === shown) return []
      shown = ink
      const plain = { color: ink!, '-webkit-text-stroke': '0px transparent', 'text-shadow': 'none' }
      return [{ target: `#caption-${n}`, to: ink ? plain : own, at }]
    })
  })
}
