import type { PlanGraphic, StoryboardScene } from '../../../shared/video/render-plan.ts'
import * as motion from './block-motion.ts'
import { type Count, type Drawn, join } from './document.ts'
import type { Box } from './geometry.ts'
import * as cards from './graphic-cards.ts'
import { drawHeadline } from './headlines.ts'
import { element } from './markup.ts'
import * as panels from './material-panel.ts'
import { type BlockKind, chooseMotion } from './option-choice.ts'
import type { PlottedScene, Stage } from './scene-plot.ts'
import * as storyboard from './storyboard-composition.ts'
import { largestSize, rowCount, textWidth } from './typography.ts'

const NOTHING: Drawn = { blocks: [], steps: [] }

export function drawScene(scene: PlottedScene, stage: Stage): Drawn {
  const { entry } = scene
  switch (entry.kind) {
    case 'artwork':
      return NOTHING
    case 'story':
      return story(entry.scene, scene, stage)
    case 'graphic':
      return card(entry.graphic, scene, stage)
    case 'material':
      return join([backdrop(scene, stage), panel(scene, stage), texts(scene, stage)])
  }
}

/** The motion of a block over the time of its scene; what has no single letters can't bring them one by one. */
function entrance({ entry, until, position }: PlottedScene, { selection, frame, pace }: Stage, block: Moved) {
  const { id, kind, lettered } = block
  const focus = 'scene' in entry ? entry.scene?.focus : undefined
  const asked = chooseMotion(selection, position, kind, focus)
  const chosen = !lettered && (asked === 'typewriter' || asked === 'word') ? 'fade' : asked
  const steps = motion.animate({ id, start: entry.start, end: until, kind, motion: chosen, longest: pace, frame })
  return { chosen, steps }
}

interface Moved {
  id: string
  kind: BlockKind
  lettered?: boolean
}

/** A type that a model named freely, as one class. */
const named = (name: string) => `story-${name.trim().replace(/\s+/g, '-')}`

function story(planned: StoryboardScene, scene: PlottedScene, stage: Stage): Drawn {
  const { layout, position, until } = scene
  const { unit, selection } = stage
  const { type, layout: arrangement, start, items } = planned
  const id = `graphic-${position}`
  const { chosen, steps } = entrance(scene, stage, { id, kind: 'text' })
  const kind = `story-scene ${named(type)} ${named(arrangement)} motion-${chosen}`
  return {
    blocks: [
      {
        id,
        kind,
        track: 3,
        start,
        end: until,
        style: layout.room,
        attributes: { 'data-story-items': items.length },
        content: storyboard.content(planned, layout.room, unit),
      },
    ],
    steps: [...steps, ...(selection.motionMode === 'fixed' ? [] : storyboard.animate(planned, id, layout.room, unit))],
  }
}

function card(graphic: PlanGraphic, scene: PlottedScene, stage: Stage): Drawn {
  const { layout, position, until } = scene
  const id = `graphic-${position}`
  const { chosen, steps } = entrance(scene, stage, { id, kind: 'text', lettered: true })
  const content = cards.content(graphic, layout.room, stage.unit, chosen)
  const { start, kind } = graphic
  const block = {
    id,
    kind: `graphic motion-${chosen} graphic-${kind}`,
    track: 3,
    start,
    end: until,
    style: layout.room,
    content,
  }
  return { blocks: [block], steps, counts: counting(graphic, id, stage) }
}

/** A figure rises to its value where that motion is among the choices. */
function counting({ number, start, end }: PlanGraphic, id: string, { selection }: Stage): Count[] {
  const [, digits, unit] = /^(\d+(?:\.\d+)?)(.*)$/.exec(number) ?? []
  const motions = selection.motionMode === 'fixed' ? [selection.motion] : selection.motionChoices
  if (!digits || !motions.includes('number')) return []
  const decimals = digits.split('.')[1]?.length ?? 0
  const duration = Math.min(1, end - start)
  return [{ target: `#${id} .figure`, value: Number(digits), decimals, unit: unit!, at: start, duration }]
}

/** What hides the talk, or stands behind a picture that is white itself. */
function backdrop({ layout, position, entry, until }: PlottedScene, { theme }: Stage): Drawn {
  if (!layout.covers && !layout.light) return NOTHING
  const id = `backdrop-${position}`
  const style = { background: layout.light ? '#FFFFFF' : theme.background, zIndex: layout.covers ? 2 : 1 }
  const { start } = entry
  return {
    blocks: [{ id, kind: 'scene-backdrop', track: 1, start, end: until, style }],
    steps: [
      { target: `#${id}`, from: { opacity: 0 }, to: { opacity: 1 }, at: start, duration: 0.3 },
      { target: `#${id}`, to: { opacity: 0 }, at: until - 0.3, duration: 0.3 },
    ],
  }
}

function panel(scene: PlottedScene, stage: Stage): Drawn {
  const { entry, layout, style, asset, until } = scene
  if (entry.kind !== 'material') return NOTHING
  const { plan } = stage
  const insert = plan.inserts[entry.insert]!
  const id = `insert-${entry.insert}`
  const { chosen, steps } = entrance(scene, stage, { id, kind: 'material' })
  const gallery =
    plan.gallerySources ?? plan.inserts.flatMap(({ kind }, i) => (kind === 'image' ? [`insert-${i}.png`] : []))
  const shown: panels.Panel = {
    id,
    insert: { ...insert, start: entry.start, end: entry.end },
    position: entry.insert,
    end: until,
    box: layout.room,
    style,
    motion: chosen,
    asset,
    detail: entry.scene?.focus,
    gallery,
  }
  const bare = style === 'full' || style === 'zoom'
  return {
    blocks: [
      {
        id,
        kind: `panel motion-${chosen} material-${style}${bare ? ' bare' : ''}`,
        track: 2,
        start: entry.start,
        end: until,
        style: layout.room,
        content: panels.content(shown),
      },
    ],
    steps: [...steps, ...panels.animate(shown)],
  }
}

/** The headline over a material and the short notes beneath it. */
function texts(scene: PlottedScene, stage: Stage): Drawn {
  const { entry, layout, position, until: end, heading: text } = scene
  if (entry.kind !== 'material') return NOTHING
  const id = `${entry.scene ? 'story-material-title' : 'scene-headline'}-${position}`
  const kind = layout.light ? 'scene-headline on-white' : 'scene-headline'
  const box = layout.headline!
  return join([
    text ? drawHeadline(stage, { id, kind, text, box, start: entry.start, end, delay: 0.08 }) : NOTHING,
    entry.scene && layout.notes ? notes(entry.scene, scene, layout.notes, stage.unit) : NOTHING,
  ])
}

function notes({ items, start }: StoryboardScene, { position, until }: PlottedScene, box: Box, unit: number): Drawn {
  const id = `story-annotations-${position}`
  const widths = items.map(text => textWidth(text) + 2)
  const fits = (size: number) => rowCount(widths, box.width / size) * 2.6 * size <= box.height
  return {
    blocks: [
      {
        id,
        kind: 'story-annotations',
        track: 3,
        start,
        end: until,
        style: { ...box, fontSize: largestSize(3.6 * unit, 2 * unit, fits) },
        content: items.map(text => element('span', {}, text)),
      },
    ],
    steps: [
      {
        target: `#${id} span`,
        from: { opacity: 0, y: 1.1 * unit },
        to: { opacity: 1, y: 0 },
        at: start + 0.5,
        duration: 0.4,
        stagger: 0.3,
      },
      { target: `#${id}`, to: { opacity: 0 }, at: until - 0.3, duration: 0.3 },
    ],
  }
}

export const css = `
.scene-backdrop{position:absolute;inset:0}
.story-annotations{position:absolute;display:flex;flex-wrap:wrap;align-content:flex-start;justify-content:center;gap:.6em;line-height:1.4;z-index:4}
.story-annotations span{padding:.3em .8em;background:var(--panel);border-radius:calc(.7*var(--radius))}`
