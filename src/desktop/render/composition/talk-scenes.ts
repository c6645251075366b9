import {
  aloneUntil,
  fromTheStart,
  inTurn,
  leadingOn,
  type Message,
  type MessageKind,
  OPENING,
} from '../../../shared/video/message.ts'
import type { Motion } from '../../../shared/video/visual-elements.ts'
import { type Drawn, join } from './document.ts'
import { countsOf } from './figure.ts'
import { divide } from './geometry.ts'
import { type Place, toFoot } from './grid.ts'
import { surroundings } from './presenter-moves.ts'
import { classOf, type PlottedScene } from './scene-plot.ts'
import type { Stage } from './stage.ts'
import { drawStrips, largestIn, type Strips } from './strips.ts'

// What is said while the presenter fills the frame: a heading, and one thing at a time below the face.

/** The same above the large window in which the video of a near head opens. */
export const drawOpening: typeof drawTalkScene = (message, scene, stage, motion, counts) => {
  const above = { ...stage, grid: { ...stage.grid, ...stage.grid.opening } }
  return join([
    { blocks: [surroundings('opening-ground', scene.until)], steps: [] },
    drawTalkScene(message, scene, above, motion, counts),
  ])
}

const FOR_BOTH = 20 // hundredths of the shorter side: in a lower place a claim and what adds to it come in turn

export function drawTalkScene(
  message: Message,
  scene: PlottedScene,
  stage: Stage,
  motion: Motion,
  counts: boolean,
): Drawn {
  const { grid, pace, captions, unit } = stage
  const { id, entry, comes, leaves } = scene
  const end = leaves === undefined ? scene.until : leaves + 0.35 * pace
  const { heading, figure } = message
  const stays = leaves === undefined
  const opens = entry.start < OPENING
  // The first picture of a video is complete; later on the presenter has to be back first.
  const start = opens ? 0 : entry.start + (comes ? 0.75 * pace : 0)
  // Only after the talk alone does a text run in, and only before it does one leave: no words are torn between two.
  const strip = (name: string, text: string, place: Place, more: Partial<Strips> = {}) =>
    drawStrips(stage, {
      id: name,
      kind: `story-${classOf(scene, message)}`,
      text,
      place,
      start,
      end,
      motion,
      stays,
      atOnce: scene.follows || (more.start ?? start) > start,
      ...more,
    })
  const free = (place: Place, from: number, to: number) =>
    scene.standing === 'opening' || captions.some(cue => cue.start < to && cue.end > from) ? place : toFoot(place, grid)
  const told = aloneUntil(message, start, end)
  const lead = opens ? grid.cover : grid.lead
  const title = free(lead, start, told)
  if (told === end) return strip(`${id}-lead`, heading, title, { opens })
  const items = fromTheStart(message.items, told)
  // A very large face leaves no room for a heading: it is said first, in the place of all that follows.
  const unsaid = heading && told === start && !grid.heading ? [{ text: leadingOn(heading, '：'), at: start }] : []
  const above = [
    ...(told > start ? [strip(`${id}-lead`, heading, title, { opens, end: told, stays: true })] : []),
    ...(heading && grid.heading
      ? [strip(`${id}-heading`, heading, grid.heading, { start: told, top: true, most: 11 })]
      : []),
  ]
  const each = (said: Message['items'], name: string, place: Place, more: Partial<Strips> = {}) =>
    inTurn(said, end).map((item, k, all) => {
      const last = k === all.length - 1
      const span = { start: item.start, end: last ? end : item.end, stays: stays || !last }
      return strip(
        k ? `${name}-${k}` : name,
        item.text,
        place === grid.words ? free(place, span.start, span.end) : place,
        { ...span, ...more },
      )
    })
  const inParts = (place: Place, shares: number[]) => divide(place, shares).map(box => ({ ...place, ...box }))
  const beneath = { top: true, quiet: true }
  const list = () => join([...above, ...each([...unsaid, ...items], id, grid.words)])
  const drawings: Record<MessageKind, () => Drawn> = {
    rows: list,
    sides: list,
    words: list,
    claim() {
      const place = free(lead, start, end)
      const asks = /[？?]$/.test(heading) // what is added is the answer then
      if (!heading || asks || place.height < FOR_BOTH * unit) return list()
      const [upper, lower] = inParts(place, [2.2, 1])
      const most = 0.7 * largestIn(upper!, stage, heading)
      return join([strip(id, heading, upper!, { opens }), ...each(items, `${id}-adds`, lower!, { ...beneath, most })])
    },
    figure() {
      const about = [...unsaid, ...items.slice(1)]
      const [upper, lower] = inParts(grid.words, about.length ? [1.5, 1] : [1, 0])
      const at = told + 0.3 * pace
      return join([
        ...above,
        ...each(about, `${id}-about`, lower!, { ...beneath, most: 13 }),
        strip(id, figure!, upper!, { start: told, most: 40 }), // above what comes with it
        { blocks: [], steps: [], counts: counts ? countsOf(message, `#${id}>.line`, at, Math.min(1, end - at)) : [] },
      ])
    },
  }
  return drawings[message.kind]()
}
