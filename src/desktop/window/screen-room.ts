// Sizes of the main window. On a usual laptop the screen has less room than the page would like.

export interface Room {
  left: number
  top: number
  width: number
  height: number
}

export const SIZE = { width: 1440, height: 940 }
const SMALLEST = { width: 960, height: 680 }
const TITLE_BAR = 40 // which some systems put above a window without counting it

/** Where a window stands that leaves the room of its screen; undefined when it doesn't. */
export function movedInside(window: Room, room: Room): Room | undefined {
  const width = Math.min(window.width, room.width)
  const height = Math.min(window.height, room.height)
  const left = Math.max(room.left, Math.min(window.left, room.left + room.width - width))
  const top = Math.max(room.top, Math.min(window.top, room.top + room.height - height))
  const isInside = left === window.left && top === window.top && width === window.width && height === window.height
  return isInside ? undefined : { left, top, width, height }
}

/** The least size in which everything can be reached, as far as the screen has it; undefined for a window that has it. */
export function grown(window: Pick<Room, 'width' | 'height'>, room: Room) {
  const width = Math.max(window.width, Math.min(SMALLEST.width, room.width))
  const height = Math.max(window.height, Math.min(SMALLEST.height, room.height - TITLE_BAR))
  return width === window.width && height === window.height ? undefined : { width, height }
}
