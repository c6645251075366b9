import { fromTheStart, headedUntil, itemsOf } from '../../../shared/video/message.ts'
import type { Motion } from '../../../shared/video/visual-elements.ts'
import { arrive, leave } from './arrivals.ts'
import { drawCells } from './cells.ts'
import { type Drawn, join } from './document.ts'
import * as panels from './material-panel.ts'
import { placeMaterial, scrollOf } from './material-place.ts'
import { roomBeside } from './presenter-moves.ts'
import type { PlottedScene } from './scene-plot.ts'
import type { Stage } from './stage.ts'
import { drawStrips } from './strips.ts'

// A picture or video of the user's own, with its heading and the notes that belong to it.

export function drawMaterialScene(scene: PlottedScene, stage: Stage, motion: Motion, textMotion: Motion): Drawn {
  const { entry, standing, style, asset, heading, position, leaves, until } = scene
  if (entry.kind !== 'material') return { blocks: [], steps: [] }
  const { plan, grid, pace, frame } = stage
  const shares = standing === 'right' || standing === 'below'
  const start = entry.start && entry.start + (standing === 'circle' && scene.comes ? 0.4 * pace : 0)
  const notes = entry.scene ? fromTheStart(itemsOf(entry.scene), start) : []
  const texts = { heading, notes, start }
  const place = placeMaterial(style, standing, shares ? roomBeside(standing, stage) : undefined, asset, texts, grid)
  const over = standing === 'circle' ? '' : ' over'

  const id = `insert-${entry.insert}`
  const insert = plan.inserts[entry.insert]!
  const gallery =
    plan.gallerySources ?? plan.inserts.flatMap(({ kind }, i) => (kind === 'image' ? [`insert-${i}.png`] : []))
  const detail = entry.scene?.focus
  const isFramed = !!detail && motion === 'focus'
  const scrolls = place.crop && !isFramed ? scrollOf(place.room, asset, grid, detail) : 0
  const shown: panels.Panel = {
    id,
    insert: { ...insert, start, end: entry.end },
    position: entry.insert,
    end: until,
    box: place.room,
    style,
    motion,
    crop: place.crop && style !== 'gallery',
    scrolls,
    asset,
    detail,
    gallery,
  }
  const target = `#${id}`
  const edge = standing === 'circle' || standing === 'full' ? ('right' as const) : ('left' as const)
  const moved = { target, frame, edge }
  const steps = [arrive({ ...moved, at: start, duration: Math.min(0.55 * pace, (until - start) / 3) }, motion)]
  if (leaves !== undefined) steps.push(leave({ ...moved, at: leaves, duration: 0.35 * pace }))
  const panel: Drawn = {
    blocks: [
      {
        id,
        kind: `insert panel motion-${motion} material-${style}${over}${shown.crop ? ' crop' : ''}${scrolls ? ' scrolls' : ''}`,
        track: 2,
        start,
        end: until,
        style: place.room,
        content: panels.content(shown),
      },
    ],
    steps: [...steps, ...panels.animate(shown)],
  }
  const common = { start, motion: textMotion }
  // The heading lies above all that could close over it: it is gone when another scene begins.
  const alone = until > entry.end ? until - pace : until
  const gone = Math.min(alone, leaves === undefined ? until : leaves + 0.4 * pace)
  return join([
    ...(place.cells.length
      ? [
          drawCells(stage, {
            ...common,
            id: `story-annotations-${position}`,
            kind: `story-annotations${over}`,
            cells: place.cells,
            leaves,
            until,
          }),
        ]
      : []),
    panel,
    ...(place.words && heading
      ? [
          drawStrips(stage, {
            ...common,
            id: `scene-headline-${position}`,
            kind: 'scene-headline',
            text: heading,
            place: place.words,
            most: style === 'card' ? 17 : 24,
            top: style === 'card',
            start: start + 0.08,
            end: place.crop ? headedUntil({ ...insert, end: gone }) : gone,
          }),
        ]
      : []),
  ])
}

export const css = `
.over{z-index:4}`
