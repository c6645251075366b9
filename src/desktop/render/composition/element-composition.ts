import { colorThemes, type Texture, type VisualTheme } from '../../../shared/video/color-themes.ts'
import { type Message, READ } from '../../../shared/video/message.ts'
import { fontFamily } from '../../../shared/video/subtitle-styles.ts'
import type { Motion } from '../../../shared/video/visual-elements.ts'
import { contrast } from '../../../shared/video/visual-theme.ts'
import * as arrivals from './arrivals.ts'

import { CAPTION_CSS, captionBlock, displayCues, subtitlesAtFoot } from './captions.ts'
import * as cells from './cells.ts'
import type { CompositionRequest } from './composition-plan.ts'
import { type Composition, type Drawn, join, posterFont, type Step } from './document.ts'
import * as figures from './figure.ts'
import { unitOf } from './geometry.ts'
import { gridOf } from './grid.ts'
import * as panels from './material-panel.ts'
import * as materials from './material-scenes.ts'
import { chooseMotion } from './option-choice.ts'
import * as presenter from './presenter-moves.ts'
import { CLOSING, mayLeave, type PlottedScene, plotScenes, usualPresenter } from './scene-plot.ts'
import type { Stage } from './stage.ts'
import * as stages from './stage-scenes.ts'
import * as strips from './strips.ts'
import { drawOpening, drawTalkScene } from './talk-scenes.ts'

// The look that is chosen element by element. Every sentence is a poster, and whoever says it stays in the picture.

const PACE = { calm: 1, balanced: 0.75, brisk: 0.5 }

export function elementComposition({
  plan,
  width,
  height,
  preset,
  head,
  musicVolume = 0,
}: CompositionRequest): Composition {
  const selection = plan.visualElements!
  const theme = plan.visualTheme ?? colorThemes.sage!
  const frame = { width, height }
  const unit = unitOf(frame)
  const stage: Stage = {
    plan,
    selection,
    theme,
    frame,
    unit,
    grid: gridOf(frame, subtitlesAtFoot(plan, { ...frame, preset }), head, mayLeave(selection)),
    pace: PACE[selection.pace],
    preset,
    captions: preset && selection.information.includes('subtitles') ? displayCues(plan) : [],
  }
  const scenes = plotScenes(stage)
  const { blocks, steps, counts } = join([
    presenter.movePresenter(scenes, stage),
    ...scenes.map(scene => drawScene(scene, stage)),
    openingTitle(stage, scenes),
    keywords(stage, scenes),
    closingTitle(stage, scenes),
    captions(stage),
  ])
  return {
    width,
    height,
    duration: plan.duration,
    font: fontFamily(preset?.font ?? 'modern'),
    variables: coloursOf(theme, unit),
    css: [
      CSS,
      CAPTION_CSS,
      arrivals.css,
      strips.css,
      cells.css,
      stages.css,
      figures.css,
      panels.css,
      materials.css,
      presenter.css,
      TEXTURES[theme.texture],
    ].join(''),
    presenter: presenter.basePresenter(scenes, stage),
    musicVolume,
    soundEffects: plan.soundEffects,
    blocks,
    steps,
    counts,
  }
}

const LIGHTER = 1.2 // on a strong colour light letters are clearer than their contrast tells

function coloursOf(theme: VisualTheme, unit: number) {
  const { background, panel, text, accent, radius } = theme
  const isLight = (ink: string) => contrast(ink, '#000000') > 10
  const clarity = (ink: string) => contrast(ink, accent) * (isLight(ink) ? LIGHTER : 1)
  const onAccent = [background, panel, text].reduce((a, b) => (clarity(b) > clarity(a) ? b : a))
  return {
    background,
    panel,
    text,
    accent,
    'on-accent': onAccent,
    'accent-faint': `${accent}24`,
    radius: `${(100 * radius * unit).toFixed(2)}px`,
    side: `${(6 * unit).toFixed(2)}px`,
  }
}

/** A text's motion comes first among those in play, so that one video keeps one manner. */
const motionOf = ({ selection }: Stage, { position, entry }: PlottedScene, kind: 'text' | 'material'): Motion =>
  chooseMotion(selection, position, kind, 'scene' in entry ? entry.scene?.focus : undefined)

function drawScene(scene: PlottedScene, whole: Stage): Drawn {
  const { entry, standing } = scene
  if (entry.kind === 'artwork') return drawReturns(scene, whole)
  const { grid } = whole
  const stage = standing === 'beside' ? { ...whole, grid: { ...grid, window: grid.beside! } } : whole
  const motion = motionOf(stage, scene, 'text')
  if (entry.kind === 'material')
    return materials.drawMaterialScene(scene, stage, motionOf(stage, scene, 'material'), motion)
  const { selection } = stage
  const counts = (selection.motionMode === 'fixed' ? [selection.motion] : selection.motionChoices).includes('number')
  const draw = standing === 'full' ? drawTalkScene : standing === 'opening' ? drawOpening : stages.drawStageScene
  return join([
    draw(entry.message, scene, stage, motion, counts),
    drawReturns(scene, whole),
    ...scene.asides.flatMap((aside, n) => {
      if (!('shows' in aside)) return []
      const { start, end, shows } = aside
      const span = {
        entry: { ...entry, start, end, atOnce: true as const },
        comes: false,
        leaves: undefined,
        until: end,
      }
      return stages.drawStageScene(shows, { ...scene, ...span, id: `${scene.id}-aside-${n}` }, stage, motion, false)
    }),
  ])
}

/** What is said while the talk is back within a scene. */
function drawReturns(scene: PlottedScene, stage: Stage): Drawn {
  const said = scene.asides.flatMap(aside =>
    'says' in aside ? aside.says.map((one, n) => ({ ...one, n, aside })) : [],
  )
  return join(
    said.map(({ text: heading, start, end, n, aside }) => {
      const message: Message = { kind: 'words', heading, items: [] }
      const entry = { kind: 'message', message, start, end } as const
      const leaves = end === aside.end ? end - 0.35 * stage.pace : undefined
      const span = { entry, comes: !n, follows: n > 0, leaves, until: end, standing: 'full' as const }
      const id = `${scene.id}-talk-${Math.round(1000 * start)}`
      return drawTalkScene(message, { ...scene, ...span, id }, stage, motionOf(stage, scene, 'text'), false)
    }),
  )
}

/** The title makes room for whatever comes next. */
function openingTitle(stage: Stage, scenes: PlottedScene[]): Drawn {
  const { plan, grid, selection } = stage
  const { title: text, duration } = plan
  const first = scenes[0]?.entry.start ?? duration
  const early = first < READ
  const place = early ? grid.heading : grid.cover
  if (!text || !place || usualPresenter(selection) === 'circle') return { blocks: [], steps: [] }
  const end = Math.min(3, duration, early ? duration : first)
  const motion = chooseMotion(selection, 0, 'text')
  return strips.drawStrips(stage, {
    id: 'opening',
    kind: 'opening',
    text,
    place,
    most: early ? 17 : undefined,
    start: 0,
    end,
    motion,
    opens: selection.motionMode === 'smart', // a motion of the user's own choice is shown from the start
    top: early,
  })
}

/** What a video is about stands there once more when nobody would say anything at its end. */
function closingTitle(stage: Stage, scenes: PlottedScene[]): Drawn {
  const { plan, grid, selection } = stage
  const { duration, title } = plan
  const last = Math.max(0, ...scenes.map(({ until }) => until), ...plan.emphasis.map(({ end }) => end))
  const start = Math.max(last + 0.5, duration - CLOSING)
  if (!title || usualPresenter(selection) === 'circle' || duration - start < READ || start < CLOSING)
    return { blocks: [], steps: [] }
  const motion = chooseMotion(selection, 0, 'text')
  return strips.drawStrips(stage, {
    id: 'ending',
    kind: 'opening',
    text: title,
    place: grid.words,
    start,
    end: duration,
    motion,
    stays: true,
  })
}

/** Keywords stand alone: not beside a scene that says more. */
function keywords(stage: Stage, scenes: PlottedScene[]): Drawn {
  const { plan, grid, selection } = stage
  if (usualPresenter(selection) === 'circle') return { blocks: [], steps: [] }
  const shown = plan.emphasis.flatMap(({ keyword: text, start, end: last }, n): Drawn[] => {
    const next = Math.min(plan.duration, plan.emphasis[n + 1]?.start ?? plan.duration)
    const end = Math.min(Math.max(last, start + READ), start + 3, next)
    if (
      end - start < READ ||
      scenes.some(({ entry, until }) => start < until && end > entry.start) ||
      (plan.title && start < 3)
    )
      return []
    const motion = chooseMotion(selection, n + 1, 'text')
    return [
      strips.drawTape(stage, { id: `emphasis-${n}`, kind: 'emphasis', text, place: grid.words, start, end, motion }),
    ]
  })
  return join(shown)
}

/** Subtitles are simply there. Only a motion that the user has chosen brings them in. */
function captions({ captions, frame, preset, selection, pace }: Stage): Drawn {
  const still = selection.motionMode === 'smart'
  const motions = captions.map((_, n) => chooseMotion(selection, n, 'caption'))
  return {
    blocks: captions.map((cue, n) =>
      captionBlock(cue, n, { ...frame, preset }, line => arrivals.lettered(line, still ? 'fade' : motions[n]!)),
    ),
    steps: still
      ? []
      : captions.map(({ start, end }, n): Step => {
          const target = `#caption-content-${n}`
          const duration = Math.min(0.3 * pace, (end - start) / 4)
          const motion = motions[n]!
          if (arrivals.spells(motion))
            return arrivals.spell({ target, at: start, duration: 0.45 * (end - start), frame }, motion)
          if (['fade', 'zoom', 'reveal', 'wipe', 'iris'].includes(motion))
            return arrivals.arrive({ target, at: start, duration, frame }, motion)
          const from = { opacity: 0, y: 0.02 * frame.height }
          return { target, from, to: { opacity: 1, y: 0 }, at: start, duration, ease: 'power3.out' }
        }),
  }
}

/** A ground and the ink on it always come together. */
const CSS = `
.loud{--ground:var(--accent);--ink:var(--on-accent)}
.calm{--ground:var(--panel);--ink:var(--text)}
.deep{--ground:var(--background);--ink:var(--text)}
:is(.strips,.cells,.tape){font:900 10px/1.18 ${posterFont.family}}`

const GRID = `background-image:linear-gradient(var(--accent-faint) calc(.3*var(--u)),#0000 0),linear-gradient(90deg,var(--accent-faint) calc(.3*var(--u)),#0000 0);background-size:calc(6*var(--u)) calc(6*var(--u))`
const TORN = `url("data:image/svg+xml,%3Csvg xmlns='http://www.w3.org/2000/svg' viewBox='0 0 16 120' preserveAspectRatio='none'%3E%3Cpath d='M0 0h9l3 7-4 8 5 6-2 9 5 8-6 7 3 10-4 6 6 9-3 8 4 7-6 9 3 8-4 9 5 9H0Z'/%3E%3C/svg%3E")`

/** The theme's finish shows on what is quiet, and where a strip ends. */
const TEXTURES: Record<Texture, string> = {
  solid: '',
  line: `
.strips>.deep{border-bottom:calc(.5*var(--u)) solid var(--accent)}
.cells{--edge:var(--accent)}`,
  grid: `
:is(.strips>.deep,.ground.calm,.ground.deep,.measure.calm,.whole){${GRID}}`,
  paper: `
.strips>.line{border-radius:0}
.strips.left:not(.spelled)>.line{-webkit-mask:linear-gradient(#000 0 0) 0 0/calc(100% - 1.6*var(--u) + 1px) 100% no-repeat,${TORN} 100% 0/calc(1.6*var(--u)) calc(12*var(--u)) repeat-y}`,
}
