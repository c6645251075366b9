/*
 * Turns short wishes, made of a subject or script, a frame, choices and materials, into looks
 * ready to be photographed. The script is split into timed cues, the cues become segments,
 * storyboardQuestion answers with a storyboard for them, and planOf makes the plan from that
 * answer. No audio is involved: the timing is estimated from character counts, and cues, segments,
 * duration and picture times all follow that one clock.
 */
import { planOf } from '../src/desktop/render/planning/planning.ts'
import type { Material } from '../src/shared/library/library.ts'
import { motionIsGenerated } from '../src/shared/video/generated-motion.ts'
import type { PlanCue } from '../src/shared/video/render-plan.ts'
import { fromCues } from '../src/shared/video/subtitle-track.ts'
import { createDefaultVisualElements, normalizeVisualElements } from '../src/shared/video/visual-elements.ts'
import { withArtwork } from './look-artwork.ts'
import { MATERIALS } from './look-media.ts'
import { ASSETS, type Look, sized } from './look-samples.ts'
import { writeScript } from './stand-ins/models/language/script.ts'
import { storyboardQuestion } from './stand-ins/models/language/storyboard.ts'

// Whole videos as a user gets them: a script, the storyboard of it, and one picture every half second.

const PACE = 4.6 // characters a second

/**
 * Estimates when each clause is spoken from its length alone. "iPhone 17 Pro 值不值得买？" has 16
 * characters without spaces and punctuation, so it runs from 0.1 to about 3.58 s, and the next
 * clause starts 0.35 s later, at about 3.93 s. The script must hold at least one clause, because
 * match returns null otherwise.
 */
function narrated(script: string): PlanCue[] {
  let time = 0.1
  return script.match(/[^，。！？；]+[，。！？；]*/g)!.map((text, sentenceIndex) => {
    const start = time
    const end = start + text.replace(/[\p{P}\s]/gu, '').length / PACE
    time = end + (/[。！？]$/.test(text) ? 0.35 : 0.1)
    return { start, end, text, sentenceIndex }
  })
}

interface Wish {
  subject: string
  script?: string // instead of one that the demonstration writes on the subject
  frame: keyof typeof sized
  choice?: object
  materials?: (keyof typeof ASSETS)[]
  preset?: string
  seconds?: number
}

export function video({
  subject,
  script = '',
  frame,
  choice = {},
  materials = [],
  preset = 'classic-white',
  seconds = 25,
}: Wish): Look {
  // For 25 s this asks for 100 to 110 characters, punctuation included. At 4.6 a second they take
  // at most 23.9 s, which leaves time for the pauses.
  script ||= writeScript({ direction: subject, min: 4 * seconds, max: 4.4 * seconds })
  const cues = narrated(script)
  const duration = cues.at(-1)!.end + 0.4
  const segments = fromCues(cues, script)
  const own = materials.map(id => ({ id, duration: 5, ...ASSETS[id]! }) as unknown as Material)
  const visualElements = normalizeVisualElements({ ...createDefaultVisualElements(), ...choice })
  // The storyboard looks segments up by index, so index has to equal the position in this list.
  const asked = { script, duration, segments: segments.map((one, index) => ({ ...one, index })), materials: own }
  const reply = storyboardQuestion.answer({ asked: { ...asked, selection: visualElements } } as never) as object
  const config = { style: 'elements', visualElements, disabledEffects: [] } as never
  const storyboard = planOf(
    reply as Record<string, unknown>,
    config,
    { cues, script, duration, materials: own },
    segments,
  )
  const images = Object.fromEntries(materials.map(id => [id, MATERIALS[id as keyof typeof MATERIALS]]))
  const plan = motionIsGenerated(visualElements)
    ? { ...withArtwork(storyboard, sized[frame], own), generatedAssets: images }
    : storyboard
  // dev/looks.ts names the picture file after the look, so two wishes with the same subject and
  // frame would overwrite each other.
  return {
    name: `video-${subject}-${frame}`,
    plan,
    ...sized[frame],
    preset,
    materials: plan.inserts.map(({ materialId }) => materialId as 'screen'),
    times: Array.from({ length: Math.floor(duration * 2) }, (_, i) => i / 2),
  }
}

const OWN =
  'iPhone 17 Pro 值不值得买？我用了三周，说三点。第一，A19 芯片跑分提升 20%，日常感觉不到。第二，Type-C 接口支持 USB 3，' +
  '拷贝 10GB 视频只要 25 秒。第三，价格 8999 元起，比上一代贵 1000 元。拍视频的人值得买，聊天刷剧的人，再等 2-3 年。'

/**
 * fixed('presenter', 'circle') gives presenter 'circle', presenterMode 'fixed' and
 * presenterChoices ['circle'].
 */
const fixed = (key: string, value: string) => ({ [key]: value, [`${key}Mode`]: 'fixed', [`${key}Choices`]: [value] })

/**
 * A function, so that importing the module writes no scripts and makes no plans until it is
 * called.
 */
export const videos = (): Look[] =>
  (
    [
      { subject: '手冲咖啡的三个误区', frame: 'portrait' },
      { subject: '自己的文案', script: OWN, frame: 'portrait' },
      { subject: '出租屋改造', frame: 'portrait', choice: { pace: 'brisk', theme: 'indigo' } },
      { subject: '阳台种菜', frame: 'portrait', choice: { pace: 'calm', theme: 'mint-paper' } },
      { subject: '存钱的方法', frame: 'landscape', choice: { theme: 'obsidian-line' } },
      { subject: '怎么背单词', frame: 'square', choice: { theme: 'sky-grid' } },
      { subject: '跑步膝盖疼', frame: 'portrait', choice: { ...fixed('presenter', 'circle'), theme: 'coral' } },
      { subject: '给孩子讲道理', frame: 'portrait', choice: { ...fixed('presenter', 'full'), theme: 'peach' } },
      { subject: '第一次坐飞机', frame: 'landscape', choice: { pace: 'brisk', theme: 'ice' } },
      { subject: '水龙头漏水', frame: 'portrait', materials: ['photo', 'screen'], choice: { theme: 'tech' } },
      { subject: '开会太多', frame: 'square', materials: ['screen'], choice: { pace: 'brisk', theme: 'burgundy' } },
      {
        subject: '番茄炒蛋',
        frame: 'portrait',
        materials: ['product'],
        choice: { ...fixed('materials', 'split'), theme: 'warm' },
      },
      {
        subject: '选一把好椅子',
        frame: 'landscape',
        materials: ['photo'],
        choice: { ...fixed('materials', 'topbottom'), theme: 'forest' },
      },
    ] satisfies Wish[]
  ).map(video)
