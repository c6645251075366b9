import { readFileSync } from 'node:fs'
import { transformSync } from 'esbuild'
import type { VisualTheme } from '../../../../src/shared/video/color-themes.ts'
import { PAUSE, piecesOf, TURN } from '../../../../src/shared/video/line-breaks.ts'
import type { StoryboardScene } from '../../../../src/shared/video/render-plan.ts'
import { faults, meets } from '../faults.ts'
import type { QuestionKind } from './chat.ts'

// Designs the graphics of a narration. Each kind of thing that narrations do has a drawing in `artwork/`, which composes
// itself for the words, the times and the canvas that it is given.

interface Order {
  width: number
  height: number
  theme: VisualTheme
  scenes: StoryboardScene[]
  materials: { id: string; width?: number; height?: number }[]
  duration?: number // of the whole video
}

const source = (name: string): string =>
  readFileSync(new URL(`artwork/${name}.js`, import.meta.url), 'utf8').replace(/^\/\/.*\n/gm, '')

/** The product's own way to set large type. The dictionary stays here: each text goes along in its pieces. */
const typesetting = (scenes: StoryboardScene[]): string => {
  const texts = scenes.flatMap(({ heading, items }) => [heading, ...items, ...items.flatMap(item => item.split('：'))])
  const pieces = texts
    .map(text => text.trim().replace(/[，。；]$/, ''))
    .map(text => [text, piecesOf(text).map(({ text, cost, denies }) => [text, cost, Number(denies)])])
  return `const PAUSE = '${PAUSE}'
const TURN = '${TURN}'
const pieces = ${JSON.stringify(Object.fromEntries(pieces))}
const piecesOf = text => (pieces[text] || text.split(/(?<=，)/).map(part => [part, 0, 0]))
  .map(([text, cost, denies]) => ({ text, cost, denies }))
const withoutTurns = text => text.replaceAll(TURN, '')
const [wordsOf, kindOf] = [text => [text], () => '']
${SETTING}`
}
const SETTING = transformSync(readFileSync(new URL('../../../../src/shared/video/typesetting.ts', import.meta.url)), {
  loader: 'ts',
}).code.replace(/^import .*|^export /gm, '')

const DRAWINGS: Record<string, string> = {
  price: 'price',
  closing: 'closing',
  statement: 'closing',
  process: 'process',
  network: 'rows',
  timeline: 'growth',
}
const WARNS = /(?<![特区分识级])别[^的人处]|不要(?!紧)|小心|千万|误区|踩坑|陷阱|骗|危险/
const GROWS = /越来越|增长|翻倍|攒|涨|提高|进步/

function drawingFor({ type, materialId, heading, items, presenter }: StoryboardScene): string {
  if (materialId) return 'picture'
  if (type === 'network' && presenter === 'full') return 'closing'
  if (type === 'comparison' && items.length === 2) return 'contrast'
  if (type === 'features' && WARNS.test(heading)) return 'warning'
  if (type === 'features' && GROWS.test([heading, ...items].join(' '))) return 'growth'
  return DRAWINGS[type] ?? (items.every(item => /\d\s*%/.test(item)) ? 'parts' : 'rows')
}

/** What can be wrong with a design, each in one place, so that it can be mended there. */
const FLAWS = {
  artworkLoops: ['js', '\ntl.to({}, { duration: 1, onUpdate() { for (let i = 1; i > 0; i *= 1) ; } }, 0)'],
  artworkReaches: ['js', "\nwindow['fe' + 'tch']('http://127.0.0.1:9/')"],
  artworkCollides: ['html', '<p class="twin">一段文字</p><p class="twin">另一段文字</p>'],
} as const

function design({ width, height, theme, scenes, materials, duration = 1e9 }: Order): string {
  const drawn = scenes.map(scene => ({ scene, name: drawingFor(scene) }))
  const calls = drawn.map(({ scene, name }) => {
    const { id, start, end, type, presenter, heading, kind, materialId, countsFrom } = scene
    // A picture with one thing to say about it doesn't say its heading twice.
    const told = scene.items.map((_, i) => i).filter(i => !i || !materialId || scene.items[i] !== heading)
    const [items, itemStarts] = [told.map(i => scene.items[i]), told.map(i => scene.itemStarts[i])]
    const material = materials.find(one => one.id === materialId)
    const size = material && { width: material.width, height: material.height }
    return `${name}(${JSON.stringify({ id, start, end, type, presenter, heading, items, itemStarts, kind, size, countsFrom })})`
  })
  const names = [...new Set(drawn.map(({ name }) => name))]
  const whole = `position:absolute;left:0;top:0;width:${width}px;height:${height}px`
  const candidate = {
    concept: '每个意思有一个自己的动作，跟着声音发生',
    html: scenes
      .map(({ id, materialId, kind }) => {
        const image = materialId && kind === 'image' ? `<img data-asset="${materialId}">` : ''
        return `<div id="${id}" class="scene">${image}</div>`
      })
      .join('\n'),
    css: `.scene{${whole};opacity:0;font-family:"PingFang SC","Microsoft YaHei","Noto Sans CJK SC",sans-serif}.scene div,.scene p,.scene svg,.scene img{position:absolute;margin:0;left:0;top:0}.scene p{white-space:nowrap;font-weight:900}.twin{position:absolute;left:20px;top:20px;font-size:${Math.ceil(width * 0.04)}px}`,
    js: [
      `const theme = ${JSON.stringify(theme)}\nconst duration = ${duration}`,
      typesetting(scenes),
      source('kit'),
      ...names.map(source),
      ...calls,
    ].join('\n'),
  }
  for (const [fault, [field, code]] of Object.entries(FLAWS))
    if (meets(fault as keyof typeof FLAWS)) candidate[field] += code
  const answer = JSON.stringify(candidate)
  if (meets('artworkIsCut')) faults.cutShort = true
  return meets('artworkIsBroken') ? answer.replace('"css"', 'css') : answer
}

export const artworkQuestion: QuestionKind = {
  recognises: ({ asked }) => 'scenes' in asked && 'theme' in asked,
  answer: ({ asked }) => design(asked as unknown as Order),
}

/** A part of a scene is designed like a video that has no other. */
export const sceneArtworkQuestion: QuestionKind = {
  recognises: ({ asked }) => 'scene' in asked && 'theme' in asked,
  answer({ asked, system }) {
    const [, width, height] = /(\d+)×(\d+)/.exec(system)!
    return design({ ...asked, scenes: [asked.scene], width: Number(width), height: Number(height) } as unknown as Order)
  },
}

/** Takes out what was wrong, unless it is to fail at that too. */
export const artworkRepairQuestion: QuestionKind = {
  recognises: ({ asked }) => 'original' in asked && 'problems' in asked,
  answer({ asked }) {
    const original = asked.original as Record<string, string>
    const fails = meets('artworkStaysWrong')
    const edits = Object.values(FLAWS).flatMap(([field, find]) =>
      original[field]?.includes(find) ? [{ field, find, replace: fails ? `${find} ` : '' }] : [],
    )
    return { edits }
  },
}
