import type { Area, Layer, Scene, Shape, State } from '../scene.ts'
import type { Span } from './stage.ts'

// Runs in the document's page. Reads it as layers, and refuses whatever could not be put together again exactly.

interface Reading extends Layer {
  element: HTMLElement
  css: CSSStyleDeclaration
  children: Reading[]
  known: Map<string, number | undefined> // which of its looks belongs to a key
  last?: string
  read?: number // the last frame at which it was looked at
}

/** Elements that nothing changes inside are one picture; of all others only their own box is, and what is in them. */
export function readLayers(): Scene {
  const { root, width, height, fps, frames, timed, screens, changed, seek } = window.stage
  const { clipOf, insideOf, pictureOf, refuse } = window.places
  const { stillOf, keyOf, reachOf, colourOf } = window.looks

  const artworks = [...document.querySelectorAll<HTMLElement>('iframe')]
  const alive = new Set<Element>(root.querySelectorAll('iframe, canvas')) // their pictures change unseen
  const branches = new Set<Element>([root])
  for (const element of [...changed, ...timed.keys(), ...screens, ...alive]) {
    if (element.closest('defs, linearGradient, radialGradient, clipPath, mask, pattern, filter, marker, symbol'))
      refuse(element, 'a definition changes')
    for (let up = element; up !== root && !branches.has((up = up.parentElement!)); ) branches.add(up)
  }

  const layers: Reading[] = []
  const unseen = new Set(['SCRIPT', 'STYLE', 'AUDIO', 'BR', 'DEFS', 'TITLE'])
  function add(element: HTMLElement, { first, end }: Span, parent?: number): Reading {
    const film = screens.indexOf(element as HTMLImageElement)
    const artwork = artworks.indexOf(element)
    const layer: Reading = {
      parent,
      first,
      end,
      film: film < 0 ? undefined : film,
      artwork: artwork < 0 ? undefined : artwork,
      looks: [],
      states: [],
      element,
      css: getComputedStyle(element),
      children: [],
      known: new Map(),
    }
    const index = layers.push(layer) - 1
    const inside = branches.has(element) ? [...element.children] : []
    for (const child of inside)
      if (!unseen.has(child.tagName.toUpperCase()))
        layer.children.push(add(child as HTMLElement, timed.get(child) ?? layer, index))
    return layer
  }
  const page = add(root, timed.get(root)!)

  const stacks = ({ position, zIndex, opacity, transform, clipPath }: CSSStyleDeclaration) =>
    (position !== 'static' && zIndex !== 'auto') || Number(opacity) < 1 || transform !== 'none' || clipPath !== 'none'
  function orderOf({ element, css }: Reading, parent?: Reading): number {
    const ranked = css.position !== 'static' || /flex|grid/.test(parent?.css.display ?? '')
    const rank = ranked ? Number(css.zIndex) || 0 : 0
    if (rank && parent !== page && !stacks(parent!.css)) refuse(element, 'a z-index that reaches beyond its parent')
    return rank ? 2 * rank : Number(css.position !== 'static' || stacks(css))
  }
  function check({ element, css, children, film }: Reading): void {
    if (!/^(none|matrix\([\d.]+, 0, 0, [\d.]+, \S+ \S+\))$/.test(css.transform))
      refuse(element, `transform ${css.transform}`)
    if (css.mixBlendMode !== 'normal' || css.backdropFilter !== 'none')
      refuse(element, 'it mixes with what lies beneath')
    if ((children.length || film !== undefined) && (css.filter !== 'none' || css.maskImage !== 'none'))
      refuse(element, 'a filter over several layers')
  }
  function lookOf({ element, looks, known }: Reading, box: Area, frame: number): number | undefined {
    const whole = !branches.has(element)
    const key = alive.has(element) ? String(frame) : keyOf(element, whole)
    if (!known.has(key)) {
      const reach = reachOf(element, whole, box)
      known.set(key, reach && looks.push({ reach, colour: colourOf(element, whole) }) - 1)
    }
    return known.get(key)
  }

  const RUSH = 8 // pixels from frame to frame
  function rushes([left, top, right, bottom]: Area, last: State | undefined, frame: number): true | undefined {
    if (last?.frame !== frame - 1) return undefined
    const [x, y, toX, toY] = [left - last.box[0], top - last.box[1], right - last.box[2], bottom - last.box[3]]
    const keepsSize = Math.abs(x - toX) < 0.01 && Math.abs(y - toY) < 0.01
    return (keepsSize && Math.hypot(x, y) >= RUSH) || undefined
  }
  const round = (value: number) => Math.round(value * 1000) / 1000
  function stateOf(layer: Reading, frame: number, parent?: Reading): Omit<State, 'frame'> {
    const { element, css, film, children, states } = layer
    if (Number(css.opacity) < 0.002 || css.display === 'none') return { opacity: 0, box: [0, 0, 0, 0], order: 0 }
    check(layer)
    const { left, top, right, bottom } = element.getBoundingClientRect()
    const box: Area = [left, top, right, bottom]
    const cuts = film !== undefined || (children.length > 0 && css.overflow !== 'visible')
    const seen = css.visibility === 'visible'
    return {
      opacity: round(Number(css.opacity)),
      box: box.map(round) as Area,
      rushes: rushes(box, states.at(-1), frame),
      order: orderOf(layer, parent),
      look: seen ? lookOf(layer, box, frame) : undefined,
      clip: alive.has(element) ? undefined : (clipOf(element, box)?.map(round) as Shape | undefined),
      inside: cuts ? (insideOf(element, box).map(round) as Shape) : undefined,
      film: seen && film !== undefined ? (pictureOf(element as HTMLImageElement, box).map(round) as Area) : undefined,
    }
  }
  function record(layer: Reading, frame: number, parent?: Reading): void {
    if (frame < layer.first || frame >= layer.end) return
    layer.read = frame
    const state = stateOf(layer, frame, parent)
    const text = JSON.stringify(state)
    if (text !== layer.last) layer.states.push({ frame, ...state })
    layer.last = text
    if (state.opacity) for (const child of layer.children) record(child, frame, layer)
  }
  const shows = ({ parent }: Reading): boolean =>
    parent === undefined || (!!layers[parent]!.states.at(-1)?.opacity && shows(layers[parent]!))

  // Most frames only move some layers: nothing but these and what is in them has to be looked at.
  const stills = new Map<Node, string>(layers.map(({ element }) => [element, stillOf(element)]))
  const onlyMoves = ({ target, attributeName }: MutationRecord): boolean => {
    if (attributeName !== 'style') return false
    const still = stillOf(target as HTMLElement)
    const isSame = stills.get(target) === still
    stills.set(target, still)
    return isSame
  }
  const begins = new Set(layers.map(({ first }) => first))
  const observer = new MutationObserver(() => {})
  observer.observe(root, { subtree: true, attributes: true, characterData: true, childList: true })
  let last: MutationRecord[] = []
  for (let frame = 0; frame < frames; frame++) {
    seek(frame)
    const changes = observer.takeRecords()
    // What moved last may have come to rest.
    const moved = new Set<Node>([...last, ...changes].map(({ target }) => target).concat(...alive))
    if (!changes.every(onlyMoves) || begins.has(frame)) record(page, frame)
    else
      for (const layer of layers)
        if (moved.has(layer.element) && layer.read !== frame && shows(layer))
          record(layer, frame, layers[layer.parent!])
    last = changes
  }
  observer.disconnect()

  for (const { element } of layers)
    element.dataset.layer = alive.has(element) ? 'alive' : branches.has(element) ? 'branch' : 'leaf'
  window.stage.layers = layers.map(({ element }) => element)
  const plain = layers.map(({ parent, first, end, film, artwork, looks, states }) => ({
    parent,
    first,
    end,
    film,
    artwork,
    looks,
    states,
  }))
  return { width, height, fps, frames, layers: plain }
}
