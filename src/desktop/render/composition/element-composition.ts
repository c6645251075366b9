import { colorThemes, type Texture } from '../../../shared/color-themes.ts'
import { fontFamily } from '../../../shared/subtitle-styles.ts'
import * as motion from './block-motion.ts'
import { captionInk } from './caption-ink.ts'
import { CAPTION_CSS, captionBlock, displayCues } from './captions.ts'
import type { CompositionRequest } from './composition-plan.ts'
import type { Composition } from './document.ts'
import { part, unitOf } from './geometry.ts'
import * as cards from './graphic-cards.ts'
import * as headlines from './headlines.ts'
import { element } from './markup.ts'
import * as panels from './material-panel.ts'
import { chooseMotion } from './option-choice.ts'
import { basePresenter, presenterMoves } from './presenter-moves.ts'
import { type Drawn, drawScene, css as sceneCSS } from './scene-blocks.ts'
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
  const drawn = [
    captionBlocks(stage),
    openingTitle(stage),
    keywords(stage, scenes),
    ...scenes.map(scene => drawScene(scene, stage)),
  ]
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
      headlines.css,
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
    blocks: drawn.flatMap(({ blocks }) => blocks),
    steps: [...drawn.flatMap(({ steps }) => steps), ...captionInk(scenes, stage), ...presenterMoves(scenes, stage)],
    counts: drawn.flatMap(({ counts = [] }) => counts),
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

function openingTitle({ plan, frame, unit, selection, pace }: Stage): Drawn {
  const { title, duration } = plan
  if (!title) return { blocks: [], steps: [] }
  const end = Math.min(3, duration)
  const chosen = chooseMotion(selection, 0, 'text')
  const style = headlines.headlineStyle(title, part(frame, 7, 5, 86, 12), 8, unit)
  return {
    blocks: [
      {
        id: 'opening',
        kind: `opening headline motion-${chosen}`,
        track: 3,
        start: 0,
        end,
        style,
        content: headlines.headline(title, chosen),
      },
    ],
    steps: motion.animate({ id: 'opening', start: 0.05, end, kind: 'text', motion: chosen, longest: pace, frame }),
  }
}

/** Keywords stand alone: not beside a scene that says more. */
function keywords({ plan, frame, unit, selection, pace }: Stage, scenes: PlottedScene[]): Drawn {
  const free = plan.emphasis
    .map((mark, n) => ({ ...mark, n, end: Math.min(mark.end, mark.start + 3) }))
    .filter(({ start, end }) => !scenes.some(({ entry, until }) => start < until && end > entry.start))
  return {
    blocks: free.map(({ n, keyword, start, end }) => {
      const chosen = chooseMotion(selection, n + 1, 'text')
      const style = headlines.headlineStyle(keyword, part(frame, 7, 8, 86, 10), 8, unit)
      const content = [element('i', { class: 'emphasis-rule' }), headlines.headline(keyword, chosen)]
      return {
        id: `emphasis-${n}`,
        kind: `emphasis headline motion-${chosen}`,
        track: 3,
        start,
        end,
        style,
        content,
      }
    }),
    steps: free.flatMap(({ n, start, end }) => {
      const chosen = chooseMotion(selection, n + 1, 'text')
      return motion.animate({ id: `emphasis-${n}`, start, end, kind: 'text', motion: chosen, longest: pace, frame })
    }),
  }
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
