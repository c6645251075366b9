import { wordsOf } from '../../../shared/video/dictionary.ts'
import { TURN, withoutTurns } from '../../../shared/video/line-breaks.ts'
import type { RenderPlan, StoryboardScene } from '../../../shared/video/render-plan.ts'
import { kindOf } from '../../../shared/video/scene-kinds.ts'

// What a language model writes carelessly, put right where that is certain.

const EMPTY = /^(?:终极|独家|超|最|全|万能|懒人|保姆级)*(?:秘诀|秘籍|攻略|指南|干货|大全)$/
const LEAST = 4 // characters that tell what a video is about

/** The last line of a title is its largest: none is spent on 终极秘诀. */
export function withoutEmptyWords(title: string): string {
  const parts = title.split(TURN)
  const told = parts
    .slice(0, -1)
    .join(TURN)
    .replace(/[的，]$/, '')
  return EMPTY.test(parts.at(-1)!) && withoutTurns(told).length >= LEAST ? told : title
}

const lettersOnly = (text: string): string[] => wordsOf(withoutTurns(text)).filter(word => /[\p{L}\p{N}]/u.test(word))

/** Does one text have all words of another, in their order? */
function tells(text: string, said: string): boolean {
  const words = lettersOnly(text)
  let from = 0
  return lettersOnly(said).every(word => (from = words.indexOf(word, from) + 1))
}

/** Nobody reads 45分钟 below 每次45分钟: what the heading of a list has said is none of its rows. */
export function withoutRepeats(scene: StoryboardScene): StoryboardScene {
  const { type, heading, items, itemStarts, materialId } = scene
  const { drawn, numbered } = kindOf(type)
  const isNew = items.map(item => !tells(heading, item))
  if (materialId || drawn !== 'rows' || numbered || !isNew.includes(true)) return scene
  const fresh = <T>(list: T[]) => list.filter((_, i) => isNew[i])
  const left = fresh(items)
  const isClaim = left.length === 1 && items.length > 1 // its heading says the most of it
  return { ...scene, type: isClaim ? 'statement' : type, items: left, itemStarts: fresh(itemStarts) }
}

const NUMERALS = '一二三四五六七八九十'
/** 第三， at the head of a clause, and 三， or 3. at that of a sentence. */
const COUNTS =
  /(?<![^\s，。！？；：、])第([一二三四五六七八九十]|[1-9]\d?)(?:步|[条点个招件]?[，、：,])|(?<![^\s。！？；：])([一二三四五六七八九十]|[1-9]\d?)(?:[，、]|[.．](?!\d))/g
const BRINK = 0.5 // seconds: what ends or begins so near to a cut belongs to the other side

/** Whoever hears 第三 reads no 1: steps go on counting where the narration does, or have no numbers. */
export function countedAsSaid(scene: StoryboardScene, cues: RenderPlan['cues']): StoryboardScene {
  const { type, items, start, end } = scene
  if (!kindOf(type).numbered) return scene
  const text = cues.map(cue => cue.text).join('')
  const times = cues.flatMap(cue => {
    const each = (cue.end - cue.start) / cue.text.length
    return Array.from(cue.text.split(''), (_, i) => cue.start + i * each)
  })
  const numbers = [...text.matchAll(COUNTS)]
  const said = numbers.flatMap(({ index, 1: nth, 2: number = nth! }, k) => {
    const counted = text.slice(index, numbers[k + 1]?.index).search(/[。！？；\n]|.$/)
    const isHere = times[index + counted]! > start + BRINK && times[index]! < end - BRINK
    return isHere ? Number(number) || NUMERALS.indexOf(number) + 1 : []
  })
  const [countsFrom = 1] = said
  const isFirstUnsaid = countsFrom === 2 && said.length === items.length - 1 // 先洗手，第二步吃饭
  const isOnlyFirst = said.length === 1 && items.length > 1 // what 第一 says, and no 第二
  if ((countsFrom === 1 && !isOnlyFirst) || isFirstUnsaid) return scene
  const isEach = said.length === items.length && said.every((number, k) => number === countsFrom + k)
  return isEach ? { ...scene, countsFrom } : { ...scene, type: 'features' }
}
