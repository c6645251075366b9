import { colorThemes, type Texture } from '../../../shared/video/color-themes.ts'
import { fontFamily } from '../../../shared/video/subtitle-styles.ts'
import * as motion from './block-motion.ts'
import { captionInk } from './caption-ink.ts'
import { CAPTION_CSS, captionBlock, displayCues } from './captions.ts'
import type { CompositionRequest } from './composition-plan.ts'
import { type Composition, type Drawn, join } from './document.ts'
import { part, unitOf } from './geometry.ts'
import * as cards from './graphic-cards.ts'
import { drawHeadline, css as headlineCSS } from './headlines.ts'
import { element } from './markup.ts'
import * as panels from './material-panel.ts'
import { chooseMotion } from './option-choice.ts'
import { basePresenter, presenterMoves } from './presenter-moves.ts'
import { drawScene, css as sceneCSS } from './scene-blocks.ts'
import { type PlottedScene, plotScenes, type Stage } from './scene-plot.ts'
import * as storyboard from './storyboard-composition.ts'

// The look that is chosen element by element: scenes, materials and cards around a presenter who makes room for them.

const PACE = { calm: 1, balanced: 0.75, brisk: 0.5 }

export function elementComposition({ plan, width, height, preset, musicVolume = 0 }: CompositionRequest): Composition {
  const selection = plan.visualElements!
  const theme = plan.visualTheme ?? colorThemes.sage!
  const frame = { width, height }
  const shown = preset && selection.information.includes('subtitles') ? displayCues(plan) : []
  const stage: Stage = {
    plan,
    selection,
    theme,
    frame,
    unit: unitOf(frame),
    pace: PACE[selection.pace],
    preset,
    captions: shown,
  }
  const scenes = plotScenes(stage)
  const { blocks, steps, counts } = join([
    captionBlocks(stage),
    openingTitle(stage),
    keywords(stage, scenes),
    ...scenes.map(scene => drawScene(scene, stage)),
  ])
  return {
    width,
    height,
    duration: plan.duration,
    font: fontFamily(preset?.font ?? 'modern'),
    variables: {
      background: theme.background,
      panel: theme.panel,
      text: theme.text,
      accent: theme.accent,
      'accent-soft': `${theme.accent}55`,
      'accent-faint': `${theme.accent}16`,
      radius: `${(100 * theme.radius * stage.unit).toFixed(2)}px`,
    },
    css: [
      CAPTION_CSS,
      headlineCSS,
      motion.css,
      panels.css,
      cards.css,
      storyboard.css,
      sceneCSS,
      TEXTURES[theme.texture],
    ].join(''),
    presenter: basePresenter(stage),
    musicVolume,
    soundEffects: plan.soundEffects,
    blocks,
    steps: [...steps, ...captionInk(scenes, stage), ...presenterMoves(scenes, stage)],
    counts,
  }
}

function captionBlocks({ captions, frame, preset, selection, pace }: Stage): Drawn {
  const smart = selection.motionMode === 'smart'
  return {
    blocks: captions.map((cue, n) => {
      const chosen = chooseMotion(selection, n, 'caption')
      return captionBlock(cue, n, { ...frame, preset }, motion.lettered(cue.text, chosen, 'caption'))
    }),
    steps: captions.flatMap(({ start, end }, n) => {
      const chosen = chooseMotion(selection, n, 'caption')
      const id = `caption-content-${n}`
      return motion.animate({ id, start, end, kind: 'caption', motion: chosen, longest: pace, frame, smart })
    }),
  }
}

function openingTitle(stage: Stage): Drawn {
  const { title: text, duration } = stage.plan
  if (!text) return { blocks: [], steps: [] }
  const box = part(stage.frame, 7, 5, 86, 12)
  return drawHeadline(stage, {
    id: 'opening',
    kind: 'opening',
    text,
    box,
    start: 0,
    end: Math.min(3, duration),
    delay: 0.05,
  })
}

/** Keywords stand alone: not beside a scene that says more. */
function keywords(stage: Stage, scenes: PlottedScene[]): Drawn {
  const box = part(stage.frame, 7, 8, 86, 10)
  const above = element('i', { class: 'emphasis-rule' })
  const shown = stage.plan.emphasis.flatMap(({ keyword: text, start, end: last }, n): Drawn[] => {
    const end = Math.min(last, start + 3)
    if (scenes.some(({ entry, until }) => start < until && end > entry.start)) return []
    return [drawHeadline(stage, { id: `emphasis-${n}`, kind: 'emphasis', text, box, start, end, turn: n + 1, above })]
  })
  return join(shown)
}

/** What a finish adds to every card. */
const TEXTURES: Record<Texture, string> = {
  solid: '',
  line: `
:is(.story-card,.graphic-card){border-top:calc(.4*var(--u)) solid var(--accent)}`,
  grid: `
:is(.story-card,.graphic-card){background-image:linear-gradient(var(--accent-faint) 4%,transparent 4%),linear-gradient(90deg,var(--accent-faint) 4%,transparent 4%);background-size:calc(6*var(--u)) calc(6*var(--u))}`,
  paper: `
:is(.story-card,.graphic-card){box-shadow:inset 0 0 0 calc(.2*var(--u)) var(--accent-soft)}`,
}
