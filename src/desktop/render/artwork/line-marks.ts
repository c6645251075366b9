import type { Artwork } from '../../../shared/video/generated-artwork.ts'
import { piecesOf, TURN, withoutTurns } from '../../../shared/video/line-breaks.ts'
import type { StoryboardScene } from '../../../shared/video/render-plan.ts'

// A browser breaks Chinese anywhere. In a drawing lines end where the storyboard, or else the words, let them.

const WORDS = /[^<>{}'"`$;\\\n]*\p{Script=Han}[^<>{}'"`$;\\\n]*/gu
const LONGEST = 60 // characters: beyond them it is no text of a picture
const GOOD = 2.2 // a line ends only where it reads well

const broken = (text: string): string =>
  piecesOf(text, GOOD)
    .map(piece => piece.text)
    .join(TURN)

/** The texts of a drawing, each with the places where its lines may end. */
export function linesOf({ html, js }: Artwork, scenes: StoryboardScene[]): Record<string, string> {
  const planned = scenes.flatMap(({ heading, items }) =>
    [heading, ...items].flatMap(text => [text, ...text.split('：')]),
  )
  const marked = new Map(planned.map(text => [withoutTurns(text), text]))
  const written = [...`${html}\n${js}`.matchAll(WORDS)].map(([text]) => text.trim())
  const texts = written.filter(text => text.length <= LONGEST)
  return Object.fromEntries(texts.map(text => [text, broken(marked.get(text) ?? text)]))
}
