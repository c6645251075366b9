import type { SceneType } from './library.ts'

export interface Segment {
  index: number
  text: string
  start: number
  end: number
}

/** What a picture adds when certain words of a segment are said. */
export interface Point {
  text: string
  segment: number
  words?: string
}

/** What a picture says, and the segments with which it is shown. */
export interface Picture {
  heading: string
  type: SceneType
  points: Point[]
  first: number
  last: number
}

export const spoken = (text: string) => text.replace(/[\p{P}\p{S}\s]/gu, '')

/** The longest stretch that two texts have in common. */
export function shared(one: string, other: string): string {
  let longest = ''
  for (let at = 0; at < one.length; at++)
    while (at + longest.length < one.length && other.includes(one.slice(at, at + longest.length + 1)))
      longest = one.slice(at, at + longest.length + 1)
  return longest
}
