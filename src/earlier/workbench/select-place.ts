/** Where an open list lies, in the window's coordinates. */

const EDGE = 12
const GAP = 6
const NARROWEST = 220
const HIGHEST = 320
const LEAST_ROOM = 40
const ENOUGH_BELOW = 180

interface Sides {
  left: number
  top: number
  bottom: number
  width: number
}

interface Window {
  width: number
  height: number
}

/** `contentHeight` tells how high the list is at a width. Undefined when its trigger is out of sight. */
export function selectPlace(trigger: Sides, window: Window, contentHeight: (width: number) => number) {
  if (!trigger.width || trigger.bottom < 0 || trigger.top > window.height) return undefined
  const width = Math.min(Math.max(trigger.width, NARROWEST), window.width - 2 * EDGE)
  const below = window.height - trigger.bottom - EDGE - GAP
  const above = trigger.top - EDGE - GAP
  const isDown = below >= ENOUGH_BELOW || below >= above
  const room = Math.max(LEAST_ROOM, isDown ? below : above)
  const maxHeight = Math.min(HIGHEST, room)
  const height = Math.min(contentHeight(width), maxHeight)
  const inside = (at: number, size: number, whole: number) => Math.max(EDGE, Math.min(at, whole - size - EDGE))
  return {
    width,
    maxHeight,
    left: inside(trigger.left, width, window.width),
    top: inside(isDown ? trigger.bottom + GAP : trigger.top - height - GAP, height, window.height),
  }
}
