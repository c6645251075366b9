const KEYS = {
  vertical: ['ArrowUp', 'ArrowDown'],
  horizontal: ['ArrowLeft', 'ArrowRight'],
}

/** Where a key takes the focus in a list of `count` items, round its ends; `at` is -1 while no item has it. */
export function nextItem(
  key: string,
  at: number,
  count: number,
  direction: keyof typeof KEYS = 'vertical',
): number | undefined {
  const [back, on] = KEYS[direction]
  if (!count) return undefined
  if (key === 'Home') return 0
  if (key === 'End') return count - 1
  if (key === on) return (at + 1) % count
  if (key === back) return (at <= 0 ? count : at) - 1
  return undefined
}

const PAUSE = 650

/** Finds an item by its first characters; a pause in typing begins a new search. */
export function typeAhead() {
  let search = ''
  let last = Number.NEGATIVE_INFINITY
  return (character: string, texts: string[], at: number, now = performance.now()): number | undefined => {
    search = (now - last <= PAUSE ? search : '') + character.toLowerCase()
    last = now
    const order = texts.map((_, index) => (at + 1 + index) % texts.length)
    return order.find(index => texts[index]!.trim().toLowerCase().startsWith(search))
  }
}
