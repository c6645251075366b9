import { inMilliseconds } from '../../../shared/seconds.ts'
import { largeSentences, SENTENCE, sentencesAreLarge } from '../../../shared/video/large-texts.ts'
import { PAUSE as GAP } from '../../../shared/video/line-breaks.ts'
import { type Message, messageOfGraphic, messageOfScene, OPENING } from '../../../shared/video/message.ts'
import { clausesOf, isSaidWithin } from '../../../shared/video/pauses.ts'
import type { StoryboardScene, VisualAsset } from '../../../shared/video/render-plan.ts'

import {
  type MaterialStyle,
  type Presenter,
  selectedVisualOptions,
  type VisualElementSelection,
} from '../../../shared/video/visual-elements.ts'
import type { CompositionPlan } from './composition-plan.ts'
import { chooseMaterialStyle, choosePresenter } from './option-choice.ts'
import { type Aside, asidesOf, postersOf, returnsIn, withOpening, withoutRest } from './rhythm.ts'
import type { Stage } from './stage.ts'

// What is shown when: the plan's scenes, materials and cards in their order, and where the presenter is meanwhile.

interface Span {
  start: number
  end: number
}

/** Something that is said in large type. */
export interface Telling extends Span {
  kind: 'message'
  message: Message
  scene?: StoryboardScene
  standing?: Standing // instead of the scene's
  atOnce?: true // without a move
}

/** A picture or video of the user's own. */
export interface Showing extends Span {
  kind: 'material'
  insert: number
  scene?: StoryboardScene
  cueIndex?: number
  heading?: string
}

export type Entry = Telling | Showing | (Span & { kind: 'artwork'; scene: StoryboardScene })

/**
 * The talk fills the frame, closes to a round window or a large one beside the texts of a wide frame, opens the video in
 * one, or shares the frame with a material.
 */
export type Standing = Presenter | 'beside' | 'opening' | 'right' | 'below'

const isWindow = (standing: Standing): boolean => standing === 'circle' || standing === 'beside'

export interface PlottedScene {
  id: string
  entry: Entry
  position: number
  standing: Standing
  moves: boolean // the presenter makes room for it
  comes: boolean // and is on the way at its start
  follows: boolean // upon other words over the talk, in their place
  returns: boolean // and is back in the usual place at its end
  asides: Aside[]
  leaves?: number // when its texts go; without it the next scene closes over them
  until: number // when it is gone
  style: MaterialStyle
  asset?: VisualAsset
  heading: string // of a material
}

/** What is said, as a class of its own: a model may have named it freely. */
export const classOf = ({ entry }: PlottedScene, { kind }: Message): string =>
  entry.kind === 'message' && entry.scene ? entry.scene.type.trim().replace(/\s+/g, '-') : kind

/** May a presenter who fills the frame do anything else? */
export const mayLeave = (selection: VisualElementSelection): boolean =>
  usualPresenter(selection) === 'full' && selectedVisualOptions(selection, 'presenter').includes('circle')

/** After a shorter pause than this the presenter waits where they are, and the scene stays, until the next. */
export const PAUSE = 2.2
const A_FRAME = 0.05
export const CLOSING = 4 // nobody ends a video alone: what was said last stays

/** When a scene is really over: it stays through a short pause. `next`: when another one follows. */
export function lastsUntil({ end }: Pick<Span, 'end'>, next: number | undefined, duration: number): number {
  const until = next ?? duration
  return inMilliseconds(until - end) < (next === undefined ? CLOSING : PAUSE) ? until : end
}

/** What is said where no scene has anything to show. */
export const isSentence = ({ type }: StoryboardScene): boolean => type === 'presenter'

export const usualPresenter = ({ presenter, presenterMode }: VisualElementSelection): Presenter =>
  presenterMode === 'fixed' ? presenter : 'full'

function entriesOf({ scenes = [], artworkLayer, artworkSceneIds, inserts, graphics = [] }: CompositionPlan): Entry[] {
  if (!scenes.length)
    return [
      ...inserts.map((insert, i): Entry => ({ ...insert, kind: 'material', insert: i })),
      ...graphics.map((graphic): Entry => {
        return { start: graphic.start, end: graphic.end, kind: 'message', message: messageOfGraphic(graphic) }
      }),
    ]
  return scenes.flatMap((scene): Entry[] => {
    const { start, end, materialId } = scene
    if (artworkLayer && (artworkSceneIds?.includes(scene.id) ?? true)) return [{ start, end, kind: 'artwork', scene }]
    if (!materialId) return [{ start, end, kind: 'message', message: messageOfScene(scene), scene }]
    const insert = inserts.findIndex(one => one.materialId === materialId && one.start === start)
    return insert < 0 ? [] : [{ start, end, kind: 'material', insert, scene }]
  })
}

/** Entries in time; what would begin before the last one is over is left out. */
function inTurn(entries: Entry[]): Entry[] {
  const kept: Entry[] = []
  for (const entry of entries.toSorted((a, b) => a.start - b.start))
    if (entry.start >= (kept.at(-1)?.end ?? 0)) kept.push(entry)
  return kept
}

/** Beside a presenter who never fills the frame, whatever is said fills it. */
function withWords(entries: Entry[], { plan }: Stage): Entry[] {
  const said = largeSentences(plan).flatMap((cue): Entry[] => {
    const start = Math.max(cue.start, ...entries.flatMap(entry => (entry.start <= cue.start ? [entry.end] : [])))
    const end = Math.min(cue.end, ...entries.flatMap(entry => (entry.start > cue.start ? [entry.start] : [])))
    // The scene that takes over has a heading for the rest.
    const clauses = clausesOf(cue).filter(clause => isSaidWithin(clause, { start, end }))
    if (end - start < SENTENCE || !clauses.length) return []
    const heading = clauses.map(({ text }) => text).join(GAP)
    return [{ start, end, kind: 'message', message: { kind: 'words', heading, items: [] } }]
  })
  return [...entries, ...said].toSorted((a, b) => a.start - b.start)
}

export function plotScenes(stage: Stage): PlottedScene[] {
  const { plan, selection } = stage
  const usual = usualPresenter(selection)
  const planned = inTurn(entriesOf(plan)).map((entry, i, all) => {
    const last = i === all.length - 1 && entry.kind === 'message'
    return last ? { ...entry, end: lastsUntil(entry, undefined, plan.duration) } : entry
  })
  const beside = sentencesAreLarge(plan) ? withWords(planned, stage) : planned
  const entries = usual === 'full' ? inRhythm(planned, stage) : beside
  // Covers are taken from the first second: what begins in it is there from the start.
  const [first] = entries
  if (
    first &&
    first.start < OPENING &&
    (usual === 'circle' || first.kind === 'material' || first.scene?.presenter === 'circle')
  )
    first.start = 0
  const isCard = (entry: Entry) => entry.kind === 'message' && !entry.scene
  const moves = (entry: Entry) => !isCard(entry) || selection.presenterMode !== 'smart'
  const scenes = entries.map((entry, position) => {
    const turn = Math.max(
      0,
      planned.findLastIndex(({ start }) => start <= entry.start),
    )
    const asset = entry.kind === 'material' ? plan.visualAssets?.[plan.inserts[entry.insert]!.materialId] : undefined
    const style = entry.kind === 'material' ? styleOf(entry, turn, stage, asset) : 'card'
    const standing = standingOf(entry, turn, stage, style)
    const id = `graphic-${position}`
    return { id, entry, position, style, asset, standing, moves: moves(entry), heading: headingOf(entry, plan) }
  })
  return scenes.map((scene, position) => {
    const { entry, standing } = scene
    const next = scenes.slice(position + 1).find(({ moves }) => moves)
    const last = scenes.slice(0, position).findLast(({ moves }) => moves)
    const stood = last && !timingOf(last, scene, stage).returns ? last.standing : usual
    return {
      ...scene,
      follows: meet(scenes[position - 1], scene),
      comes: scene.moves && entry.start > 0 && stood !== standing,
      asides: asidesIn(entry, standing, stage),
      ...timingOf(scene, next, stage),
    }
  })
}

/** What is seen while a scene beside the window waits for its next item. An artwork makes room for the talk alone. */
function asidesIn(entry: Entry, standing: Standing, stage: Stage): Aside[] {
  if (!isWindow(standing) || entry.kind === 'material' || !entry.scene) return []
  if (entry.kind === 'message') return (usualPresenter(stage.selection) === 'full' ? asidesOf : postersOf)(entry, stage)
  return returnsIn(entry.scene, stage)
}

/** Scenes that would stand still for long go on over the talk. */
function inRhythm(entries: Entry[], stage: Stage): Entry[] {
  const { grid, selection } = stage
  return entries.flatMap((entry, i): Entry[] => {
    const end = lastsUntil(entry, entries[i + 1]?.start ?? entry.end, stage.plan.duration)
    if (entry.kind === 'material') return [withoutRest(entry, end, stage)]
    if (entry.kind !== 'message' || entry.scene?.presenter !== 'full') return [entry]
    // Where the head would leave the first title small, the video opens with the talk in a large window.
    const opens = grid.opening && !i && entry.start < OPENING && mayLeave(selection)
    return opens ? withOpening(entry, end, stage) : [entry]
  })
}

/** Do the words of one scene over the talk make way for those of the next? */
const meet = (one: Shown | undefined, next: Shown | undefined): boolean =>
  !!one &&
  !!next &&
  [one, next].every(({ entry, standing }) => entry.kind === 'message' && standing === 'full') &&
  next.entry.start - one.entry.end < A_FRAME

export const comesAtOnce = (entry: Entry): boolean => entry.kind === 'message' && !!entry.atOnce

type Shown = Pick<PlottedScene, 'entry' | 'standing'>

function timingOf(
  { entry, standing }: Shown,
  next: Shown | undefined,
  { plan, selection, pace }: Stage,
): Pick<PlottedScene, 'returns' | 'leaves' | 'until'> {
  const { end } = entry
  const round = usualPresenter(selection) === 'circle'
  const closes = !next && end === plan.duration
  // An artwork is gone at its end: nothing would stand behind a presenter who comes back only then.
  const bares = entry.kind === 'artwork' && standing === 'circle' && next?.standing === 'full'
  // The large window opens the video and no more: the talk that goes on after it fills the frame as soon as it can.
  const pause = standing === 'opening' && next?.standing === 'full' ? pace : PAUSE
  const returns = !round && !closes && (!next || bares || inMilliseconds(next.entry.start - end) >= pause)
  if (closes) return { returns, until: end }
  const follows = next?.entry.start ?? plan.duration
  const going = (standing === 'full' ? 0.35 : 0.85) * pace
  // Texts beside a window stay: the presenter comes back over them, the next scene closes over them.
  const covered = entry.kind === 'message' && isWindow(standing)
  // What is said last can be read until its sentence is over.
  if (returns) {
    const leaves = entry.kind === 'message' && entry.scene ? end : end - going
    return { returns, ...(!covered && { leaves }), until: leaves + going }
  }
  if (meet({ entry, standing }, next)) return { returns, until: follows }
  if (standing === 'full') {
    const until = 'scene' in entry && entry.scene && isSentence(entry.scene) ? Math.min(end, follows) : follows
    return { returns, leaves: until - going, until }
  }
  // Its strips lie above all that could close over them, and its ground shows below artwork, which closes at once.
  if (standing === 'opening') {
    const closes = next?.entry.kind === 'artwork' ? 0 : 0.55 * pace
    return { returns, until: follows + closes, leaves: follows - (closes ? 0 : 0.35 * pace) }
  }
  return {
    returns,
    until: Math.min(plan.duration, follows + pace),
    ...(!covered && next && next.standing !== standing && { leaves: follows + 0.15 * pace }),
  }
}

function headingOf(entry: Entry, { emphasis, cues }: CompositionPlan): string {
  if (entry.kind !== 'material') return ''
  if (entry.scene) return entry.scene.heading
  const { heading, cueIndex = -1 } = entry
  return heading ?? emphasis.find(mark => mark.cueIndex === cueIndex)?.keyword ?? cues[cueIndex]?.text ?? ''
}

/** A material that shares the frame does so with the presenter, unless the presenter never leaves the window. */
function standingOf(entry: Entry, position: number, { selection, grid, plan }: Stage, style: MaterialStyle): Standing {
  if (entry.kind === 'message' && entry.standing) return entry.standing
  const presenter = presenterOf(entry, position, selection)
  if (entry.kind === 'message' && presenter === 'circle' && grid.beside && !plan.artworkLayer) return 'beside'
  if (entry.kind !== 'material' || usualPresenter(selection) === 'circle') return presenter
  if (style === 'split') return 'right'
  if (style === 'topbottom') return 'below'
  // Whoever speaks stays in the picture: what fills the frame leaves them the window.
  return style === 'card' ? presenter : 'circle'
}

function presenterOf(entry: Entry, position: number, selection: VisualElementSelection): Presenter {
  if ('scene' in entry && entry.scene) return entry.scene.presenter
  if (selection.presenterMode !== 'smart') return choosePresenter(selection, position)
  const round = entry.kind === 'material' && selectedVisualOptions(selection, 'presenter').includes('circle')
  return round ? 'circle' : 'full'
}

function styleOf(
  { cueIndex }: { cueIndex?: number },
  position: number,
  { plan, selection }: Stage,
  asset?: VisualAsset,
): MaterialStyle {
  const text = cueIndex === undefined ? '' : plan.cues[cueIndex]?.text
  return chooseMaterialStyle(selection, position, { text, asset })
}
