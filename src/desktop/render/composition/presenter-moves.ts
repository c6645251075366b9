import type { Presenter } from '../../../shared/video/visual-elements.ts'
import { inlineStyle, type Step, type Style } from './document.ts'
import { type Box, largeWindow, presenterStyle } from './geometry.ts'
import { type PlottedScene, type Stage, usualPresenter } from './scene-plot.ts'

// The talk fills the frame and makes room in a round window while a scene needs it.

const UNDER = 1
const OVER = 3

interface Place {
  presenter: Presenter
  window: Box
}

/** Where the presenter is while nothing else is shown. */
const usualPlace = ({ selection, frame }: Stage): Place => ({
  presenter: usualPresenter(selection),
  window: largeWindow(frame),
})

export const basePresenter = (stage: Stage): Style => {
  const { presenter, window } = usualPlace(stage)
  const { clipPath, ...place } = presenterStyle(presenter, stage.frame, window)
  const transform = `translate(${place.x}px,${place.y}px) scale(${place.scale})`
  return { transform, transformOrigin: '0 0', clipPath: clipPath!, zIndex: presenter === 'full' ? UNDER : OVER }
}

export function presenterMoves(scenes: PlottedScene[], stage: Stage): Step[] {
  const { frame, pace } = stage
  const steps: Step[] = []
  const usual = usualPlace(stage)
  const target = '#main-video'
  let now = usual
  const same = (a: Place, b: Place) =>
    a.presenter === b.presenter && (a.presenter === 'full' || inlineStyle(a.window) === inlineStyle(b.window))
  const move = (to: Place, at: number, duration: number, home: boolean) => {
    if (same(to, now)) return
    // A window lies over the scene, and so does the talk while it grows back over all of it.
    const over = to.presenter === 'circle' || home
    steps.push(
      { target, to: { zIndex: over ? OVER : UNDER }, at },
      { target, to: presenterStyle(to.presenter, frame, to.window), at, duration, ease: 'power2.inOut' },
    )
    if (over && to.presenter === 'full') steps.push({ target, to: { zIndex: UNDER }, at: at + duration })
    now = to
  }
  for (const { entry, presenter, layout, moves, returns } of scenes) {
    if (!moves) continue
    const { start, end } = entry
    const duration = Math.min(pace, (end - start) / 2)
    move({ presenter, window: layout.window }, start, duration, false)
    if (returns) move(usual, end - duration, duration, true)
  }
  return steps
}
