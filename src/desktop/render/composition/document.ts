import { createRequire } from 'node:module'

import type { SoundEffectEvent } from '../../../shared/video/render-plan.ts'
import { shipped } from '../../base/resources.ts'

import { type Content, type Element, element, toHTML } from './markup.ts'

// A composition is data: blocks with a time and a place, and the steps that move them. Everything that shows it,
// renderer, previews and checks, seeks the one document that is written here.

/** Properties of style sheets, also in camel case; plain numbers are pixels where a length is meant. */
export type Style = Record<string, string | number>

export interface Block {
  id?: string
  kind: string // its classes
  track: number // 1 backdrops, 2 material, 3 texts and graphics, 4 captions
  start: number
  end: number
  style?: Style
  attributes?: Element['attributes']
  tag?: 'div' | 'img' | 'video'
  content?: Content
}

export type Ease = 'none' | `power${1 | 2 | 3 | 4}.${'in' | 'out' | 'inOut'}`

/** A move from given (or from the present) values. What it starts from holds until then; no duration: at once. */
export interface Step {
  target: string
  from?: Style
  to: Style
  at: number
  duration?: number
  ease?: Ease
  stagger?: number // seconds between the elements of the target
  spread?: number // seconds over which all of them come
}

/** A figure that rises from nothing to its value. */
export interface Count {
  target: string
  value: number
  from?: number
  decimals: number
  unit: string
  at: number
  duration: number
}

/** What a document plays by, under its composition's id. */
interface Timeline {
  time(): number
  time(seconds: number): unknown
  seek(seconds: number, quiet?: boolean): unknown
}

declare global {
  interface Window {
    __timelines?: Record<string, Timeline>
  }
}

/** Blocks with the steps that move them. */
export interface Drawn {
  blocks: Block[]
  steps: Step[]
  counts?: Count[]
}

export const join = (parts: Drawn[]): Required<Drawn> => ({
  blocks: parts.flatMap(({ blocks }) => blocks),
  steps: parts.flatMap(({ steps }) => steps),
  counts: parts.flatMap(({ counts = [] }) => counts),
})

/** Frames with pages of their own, over everything that a composition draws, and the script that plays them. */
export interface Layer {
  elements: Element[]
  script: string
}

export interface Composition extends Drawn {
  width: number
  height: number
  duration: number
  font: string // a family list
  variables: { background: string; text: string } & Record<string, string> // of the style sheet
  css: string
  presenter?: Style // how the talk stands before anything moves it
  musicVolume: number
  soundEffects?: SoundEffectEvent[]
  layer?: Layer
}

const libraryName = 'gsap.min.js'
const posterName = 'poster.ttf'

/** The script that plays the timeline; it lies beside every document. */
export const animationLibrary = {
  name: libraryName,
  file: createRequire(import.meta.url).resolve(`gsap/dist/${libraryName}`),
  url: `/vendor/${libraryName}`,
}

/** The face of all large type; it lies beside every document too. */
export const posterFont = {
  name: posterName,
  file: shipped('fonts', posterName),
  url: `/vendor/${posterName}`,
  family: "Poster,'Noto Sans CJK SC','PingFang SC','Microsoft YaHei',sans-serif",
  /** By its own measures it stands low: a g would hang out of its line, and so out of the ground behind that. */
  face: (url: string): string =>
    `@font-face{font-family:Poster;font-weight:900;ascent-override:107%;descent-override:38%;src:url(${url})}`,
}

const UNITLESS = new Set(['opacity', 'zIndex', 'fontWeight', 'lineHeight'])
const rounded = (value: number) => Math.round(value * 1000) / 1000

export const inlineStyle = (style: Style): string =>
  Object.entries(style)
    .map(([name, value]) => {
      const property = name.replace(/[A-Z]/g, letter => `-${letter.toLowerCase()}`)
      if (typeof value === 'string') return `${property}:${value}`
      return `${property}:${rounded(value)}${UNITLESS.has(name) || !value ? '' : 'px'}`
    })
    .join(';')

export const timing = (start: number, end: number, track: number) => ({
  'data-start': rounded(start),
  'data-duration': rounded(end - start),
  'data-track-index': track,
})

/** A video without its sound; the narration is a track of its own. */
export const silentVideo = (file: string, sourceStart = 0): Element['attributes'] => ({
  src: file,
  muted: '',
  playsinline: '',
  'data-has-audio': 'false',
  'data-volume': 0,
  'data-media-start': sourceStart || undefined,
})

function blockElement({ id, kind, track, start, end, style, attributes, tag = 'div', content }: Block): Element {
  return element(
    tag,
    { id, class: `clip ${kind}`, style: style && inlineStyle(style), ...attributes, ...timing(start, end, track) },
    content,
  )
}

function sounds({ duration, musicVolume, soundEffects = [] }: Composition): { base: Element[]; effects: Element[] } {
  const sound = (id: string, file: string, track: number, start: number, length: number, volume: number, fades = {}) =>
    element('audio', {
      id,
      src: file,
      ...timing(start, start + length, track),
      'data-volume': rounded(volume),
      ...fades,
    })
  const music = sound('music', 'music.mp3', 7, 0, duration, musicVolume, { 'data-fade-in': 0.4, 'data-fade-out': 0.5 })
  return {
    base: [sound('voice', 'voice.wav', 6, 0, duration, 1), ...(musicVolume > 0 ? [music] : [])],
    effects: soundEffects.map(({ start, duration: length, volume }, n) =>
      sound(`effect-${n}`, `effect-${n}.mp3`, 8 + n, start, length, volume, { 'data-fade-out': '.025' }),
    ),
  }
}

/** Data for a script element: no text in it can end that element. */
export const literal = (value: unknown): string =>
  JSON.stringify(value, (_, member) => (typeof member === 'number' ? rounded(member) : member))
    .replaceAll('<', '\\u003c')
    .replaceAll('\u2028', '\\u2028')
    .replaceAll('\u2029', '\\u2029')

const COUNTING = `for(const{target,value,from=0,decimals,unit,at,duration}of COUNTS){
const figures=document.querySelectorAll(target),shown={set value(now){for(const figure of figures)figure.textContent=now.toFixed(decimals)+unit},get value(){return from}};
tl.fromTo(shown,{value:from},{value,duration,ease:'power1.out'},at)}
`

/** The timeline makes its first steps at once: one that rests at its beginning has made none. */
function timelineScript({ steps, counts = [], duration }: Composition): string {
  const moves = steps.map(({ target, from, to, at, duration = 0, ease, stagger, spread }) => [
    target,
    from ?? 0,
    {
      ...to,
      duration,
      ...(ease && { ease }),
      ...(stagger && { stagger }),
      ...(spread && { stagger: { amount: spread } }),
    },
    at,
  ])
  return `window.__timelines=window.__timelines||{};
const tl=gsap.timeline({paused:true});
for(const[target,from,to,at]of ${literal(moves)})from?tl.fromTo(target,from,to,at):tl.to(target,to,at);
${counts.length ? COUNTING.replace('COUNTS', () => literal(counts)) : ''}tl.set({},{},${rounded(duration)});
tl.time(.001).time(0);
window.__timelines.main=tl;`
}

export function writeDocument(composition: Composition): string {
  const { width, height, duration, font, variables, css, presenter, blocks, layer } = composition
  const values = Object.entries(variables).map(([name, value]) => `--${name}:${value};`)
  const sheet = `${posterFont.face(posterName)}
:root{--u:${rounded(Math.min(width, height) / 100)}px;${values.join('')}}
*{box-sizing:border-box;margin:0;padding:0}
html,body,#root{width:${width}px;height:${height}px;overflow:hidden;background:var(--background);color:var(--text);font-family:${font}}
#root{position:relative;word-break:keep-all;overflow-wrap:anywhere}
#main-video{position:absolute;left:0;top:0;width:100%;height:100%;object-fit:contain;z-index:1}
${css}`
  const { base, effects } = sounds(composition)
  const talk = element('video', {
    id: 'main-video',
    class: 'clip',
    style: presenter && inlineStyle(presenter),
    ...silentVideo('main.mp4'),
    ...timing(0, duration, 0),
  })
  const root = {
    id: 'root',
    'data-composition-id': 'main',
    'data-start': 0,
    'data-duration': rounded(duration),
    'data-width': width,
    'data-height': height,
    'data-fps': 25,
  }
  // Its frames write their own pages and can't go to any other.
  const policy = layer ? '<meta http-equiv="Content-Security-Policy" content="frame-src \'none\'">' : ''
  return `<!doctype html><html lang="zh-CN"><head><meta charset="utf-8">${policy}<script src="${libraryName}"></script><style>
${sheet.replaceAll('</', '<\\/')}</style></head><body>
${toHTML(element('div', root, talk, base, blocks.map(blockElement), effects, layer?.elements))}<script>${timelineScript(composition)}</script>${layer ? `<script>${layer.script}</script>` : ''}</body></html>`
}
