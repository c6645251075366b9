import type { CompositionPlan } from '../src/desktop/render/composition/composition-plan.ts'
import type { Head } from '../src/shared/face/head.ts'
import { colorThemeCatalog } from '../src/shared/video/color-themes.ts'
import type { MaterialInsert, StoryboardScene, VisualAsset } from '../src/shared/video/render-plan.ts'
import { fromCues } from '../src/shared/video/subtitle-track.ts'
import {
  normalizeVisualElements,
  type VisualElementSelection,
  visualElementGroups,
} from '../src/shared/video/visual-elements.ts'
import { resolveVisualTheme } from '../src/shared/video/visual-theme.ts'
import type { MATERIALS, Seated } from './look-media.ts'

export interface Look {
  name: string
  plan: CompositionPlan
  width: number
  height: number
  preset: string
  bright?: boolean
  seated?: Seated
  head?: Head
  materials?: (keyof typeof MATERIALS)[]
  times: number[]
}

const FRAMES = { portrait: [1080, 1920], square: [1080, 1080], landscape: [1920, 1080] } as const
type Frame = keyof typeof FRAMES
const frames = Object.keys(FRAMES) as Frame[]
const look = (frame: Frame) => ({ width: FRAMES[frame][0], height: FRAMES[frame][1], bright: frame === 'portrait' })
export const sized = { portrait: look('portrait'), square: look('square'), landscape: look('landscape') }

const sentences =
  '手冲咖啡，看起来很简单。|但是大多数人，都会犯这三个错误。|第一，水温太高。|第二，磨得太细。|第三，冲得太快。'
const narration = (seconds: number) =>
  Array.from({ length: Math.floor(seconds / 3) }, (_, i) => {
    const text = sentences.split('|')[i % 5]!
    return { start: i * 3, end: i * 3 + 2.9, text, sentenceIndex: i }
  })

function planOf(duration: number, change: Partial<CompositionPlan>): CompositionPlan {
  const cues = narration(duration)
  return {
    version: 1,
    renderer: '',
    rendererVersion: '',
    style: 'clean',
    title: '',
    emphasis: [],
    inserts: [],
    cues,
    duration,
    subtitleCues: fromCues(cues),
    ...change,
  }
}

// ---- the classic styles

function classic(): Look[] {
  const inserts: MaterialInsert[] = [
    { cueIndex: 1, materialId: 'a', kind: 'image', start: 3, end: 6, sourceStart: 0, layout: 'cover' },
    { cueIndex: 2, materialId: 'b', kind: 'image', start: 7, end: 10, sourceStart: 0, layout: 'pip' },
  ]
  const emphasis = [{ cueIndex: 3, keyword: '磨得太细', start: 9, end: 11.9 }]
  const plans: [CompositionPlan['style'], Partial<CompositionPlan>][] = [
    ['clean', { inserts }],
    ['title', { title: '手冲咖啡的三个误区 "<新手>" ☕️' }],
    ['highlight', { emphasis }],
    ['product', { title: '这只杯子值得买吗', inserts }],
  ]
  return plans.flatMap(([style, change]) =>
    frames.map(frame => ({
      name: `classic-${style}-${frame}`,
      plan: planOf(15, { style, ...change }),
      ...sized[frame],
      preset: style === 'clean' ? 'clean' : 'bold',
      materials: ['product' as const, 'photo' as const],
      times: [0.12, 1.5, 4.5, 9.5],
    })),
  )
}

// ---- scenes of the storyboard

const TEXTS: Record<string, [heading: string, ...items: string[]]> = {
  process: ['三步冲出好味道', '水温降到 92℃', '研磨调粗一格', '分三次注水'],
  features: ['为什么值得一试', '不用昂贵的器具', '每天只要三分钟', '味道自己说了算'],
  comparison: ['手冲和胶囊怎么选', '手冲：风味丰富，每杯 4 元', '胶囊：省时省力，每杯 6 元'],
  price: ['入门套装', '¥199', '滤杯和分享壶', '手摇磨豆机', '一百张滤纸'],
  statement: ['慢下来，才喝得到味道', '咖啡不是任务，是一段时间'],
  closing: ['山野咖啡', '关注我，明天讲怎么选豆子'],
  network: ['一杯咖啡的味道从哪来', '豆子产地', '烘焙程度', '水质', '手法'],
  timeline: ['第一个月的练习', '第1周 稳定水温', '第2周 调整研磨', '第3周 控制水流', '第4周 换新豆子'],
}

function scene(type: string, at: number, change: Partial<StoryboardScene> = {}): StoryboardScene {
  const [heading, ...items] = TEXTS[type] ?? TEXTS.features!
  return {
    id: `scene-${at}`,
    type,
    goal: '说明',
    heading,
    items,
    itemStarts: items.map((_, k) => at + 0.5 + k * 0.6),
    start: at,
    end: at + 5,
    semanticTimingVersion: 1,
    presenter: 'circle',
    layout: 'stack',
    animation: 'build',
    ...change,
  }
}

function elements(theme: string, duration: number, change: Partial<CompositionPlan>, choice: object = {}) {
  const visualElements: VisualElementSelection = normalizeVisualElements({
    presenterMode: 'smart',
    presenterChoices: ['full', 'circle'],
    materialsMode: 'smart',
    materialsChoices: ['full', 'card', 'split', 'topbottom', 'gallery', 'zoom'],
    motionMode: 'smart',
    motionChoices: ['slide', 'zoom', 'reveal', 'fade', 'wipe', 'pan', 'parallax', 'focus', 'frame'],
    informationMode: 'smart',
    information: ['subtitles'],
    theme,
    ...choice,
  })
  return planOf(duration, {
    style: 'elements',
    visualElements,
    visualTheme: resolveVisualTheme(visualElements),
    ...change,
  })
}

/** Every kind of scene in one video, 7 s apart, with the presenter in a round window and filling the frame. */
function scenes(): Look[] {
  const kinds = Object.keys(TEXTS)
  const themes: Record<Frame, string> = { portrait: 'sage', square: 'warm', landscape: 'tech' }
  return frames.flatMap(frame =>
    (['circle', 'full'] as const).map(presenter => ({
      name: `scenes-${presenter}-${frame}`,
      plan: elements(themes[frame], 60, { scenes: kinds.map((type, i) => scene(type, 2 + i * 7, { presenter })) }),
      ...sized[frame],
      preset: 'clean',
      times: kinds.map((_, i) => 2 + i * 7 + 4),
    })),
  )
}

// ---- materials, cards and single texts

export const ASSETS: Record<string, VisualAsset> = {
  product: { kind: '图片', name: '杯子', description: '白色背景上的一只绿色杯子', width: 1200, height: 1200 },
  screen: { kind: '图片', name: '数据', description: '软件的数据页面', width: 1600, height: 900 },
  photo: { kind: '图片', name: '山', description: '日落时的山', width: 900, height: 1400 },
}
const PICTURES = ['screen', 'product', 'photo'] as const

/** Scenes that show a picture, with notes and a detail pointed out. */
function materialScenes(): Look[] {
  return frames.flatMap(frame =>
    (['circle', 'full'] as const).map(presenter => {
      const shown = PICTURES.map((materialId, i) =>
        scene('features', 2 + i * 7, {
          type: 'material',
          presenter,
          materialId,
          kind: 'image',
          heading: ['每天的练习都看得见', 'iPhone 16 Pro超薄设计', '山里的早晨'][i]!,
          items: [['记录', '对比', '改进'], ['双层隔热', '一手握住'], ['清晨六点']][i]!,
          focus: i === 0 ? { x: 0.77, y: 0.26, width: 0.36, height: 0.38 } : undefined,
        }),
      )
      const inserts = shown.map(({ start, end, heading }, i): MaterialInsert => {
        return { materialId: PICTURES[i]!, kind: 'image', start, end, sourceStart: 0, layout: 'cover', heading }
      })
      return {
        name: `material-scenes-${presenter}-${frame}`,
        plan: elements('navy', 24, { scenes: shown, inserts, visualAssets: ASSETS }),
        ...sized[frame],
        preset: 'clean',
        materials: [...PICTURES],
        times: [6, 13, 20],
      }
    }),
  )
}

/** A plan without scenes: title, keywords, materials in every presentation, and cards. */
function singles(): Look[] {
  const styles = ['full', 'card', 'zoom', 'gallery']
  return frames.flatMap(frame =>
    (['circle', 'full'] as const).map(presenter => {
      const inserts = styles.map((_, i): MaterialInsert => {
        const start = 4 + i * 7
        return {
          cueIndex: i,
          materialId: PICTURES[i % 3]!,
          kind: 'image',
          start,
          end: start + 4.5,
          sourceStart: 0,
          layout: 'cover',
        }
      })
      const graphic = (kind: 'numbers' | 'steps' | 'comparison' | 'chapter', text: string, number = '') => ({
        kind,
        text,
        number,
      })
      const graphics = [
        graphic('numbers', '每天节省了35%的准备时间', '35%'),
        graphic('steps', '首先烧水，其次磨豆，最后慢慢注水'),
        graphic('comparison', '手冲更香，胶囊更快'),
        graphic('chapter', '接下来说说水温'),
      ].map((card, i) => ({ ...card, start: 33 + i * 6, end: 37 + i * 6, cueIndex: 0 }))
      const emphasis = [{ cueIndex: 0, keyword: '温度太高', start: 30, end: 33 }]
      const choice = {
        presenter,
        presenterMode: 'fixed',
        presenterChoices: [presenter],
        materialsMode: 'custom',
        materialsChoices: styles,
      }
      const plan = { title: '手冲咖啡的三个误区', emphasis, inserts, graphics, visualAssets: ASSETS }
      return {
        name: `singles-${presenter}-${frame}`,
        plan: elements('light', 60, plan, choice),
        ...sized[frame],
        preset: 'clean',
        materials: [...PICTURES, 'screen' as const],
        times: [1.5, 7, 14, 21, 27, 31.5, 35, 41, 47, 53],
      }
    }),
  )
}

/** Scenes one second apart and further: how one gives way to the next. */
function transitions(): Look[] {
  const planned = [scene('process', 2), scene('price', 8), scene('statement', 14, { presenter: 'full' })]
  const times = [
    1.9, 2.08, 2.24, 2.4, 2.6, 3.2, 6.6, 7.9, 8.1, 8.4, 12.2, 13.9, 14.1, 14.3, 14.5, 14.8, 15.6, 18.6, 18.8, 19.1,
  ]
  return (['sage', 'light'] as const).map(theme => {
    const plan = elements(theme, 24, { scenes: planned })
    return {
      name: `transitions-${theme}`,
      plan,
      ...sized.portrait,
      bright: theme === 'sage',
      preset: 'clean',
      times,
    }
  })
}

/** Presenters who sit low, near, at the side or far away. */
function seats(): Look[] {
  const planned = [
    scene('statement', 0.2, { presenter: 'full' }),
    scene('features', 9),
    scene('closing', 16, { presenter: 'full' }),
    scene('material', 23, { presenter: 'full', materialId: 'screen', kind: 'image', heading: '每天都看得见' }),
  ]
  const inserts: MaterialInsert[] = [{ ...cardInsert, start: 23, end: 28 }]
  const places: Record<string, Seated> = {
    near: { times: 1.7, x: 0.5, y: 0.5 },
    nearest: { times: 3, x: 0.5, y: 0.55 },
    low: { times: 1.1, x: 0.5, y: 0.64 },
    left: { times: 0.9, x: 0.26, y: 0.42 },
    right: { times: 0.9, x: 0.74, y: 0.42 },
    edge: { times: 1.4, x: 0.88, y: 0.5 },
    lowest: { times: 2, x: 0.5, y: 0.68 },
    far: { times: 0.45, x: 0.5, y: 0.5 },
  }
  return frames.flatMap(frame =>
    Object.entries(places).map(([name, seated]): Look => {
      const { times, x, y } = seated
      const size = frame === 'portrait' ? { width: 0.37, height: 0.29 } : { width: 0.21, height: 0.29 }
      return {
        name: `seat-${name}-${frame}`,
        plan: elements('navy', 28, { scenes: planned, inserts, visualAssets: ASSETS }),
        ...sized[frame],
        bright: true,
        preset: 'clean',
        seated,
        head: { x, y, width: size.width * times, height: size.height * times },
        materials: ['screen'],
        times: [0.7, 4, 7.5, 13, 20, 26],
      }
    }),
  )
}

const LONG = '这是一句特别长的说明文字，用来确认任何长度的内容都不会超出卡片的边界或者互相遮挡'

/** Texts as long as they may be, and characters that a page could take for its own. */
function longTexts(): Look[] {
  const kinds = ['process', 'features', 'comparison', 'price', 'network', 'timeline']
  return frames.flatMap(frame =>
    (['circle', 'full'] as const).map(presenter => {
      const scenes = kinds.map((type, i) => {
        const items = [
          LONG,
          `"<b>名字</b>" & 'O'Brien' 👨‍👩‍👧 ☕️`,
          'Supercalifragilisticexpialidocious-Antidisestablishment',
          LONG,
        ]
        return scene(type, 2 + i * 7, {
          presenter,
          heading: LONG,
          items,
          itemStarts: items.map((_, k) => 2.5 + i * 7 + k * 0.5),
        })
      })
      const plan = elements('plum', 48, { scenes })
      return {
        name: `long-${presenter}-${frame}`,
        plan,
        ...sized[frame],
        preset: 'bold',
        times: kinds.map((_, i) => 6 + i * 7),
      }
    }),
  )
}

/** One scene in each palette, every finish in turn. */
function palettes(): Look[] {
  return colorThemeCatalog
    .filter((_, i) => i % 4 === Math.floor(i / 4) % 4)
    .map(({ id }, i) => {
      const plan = elements(id, 12, { scenes: [scene(['features', 'timeline', 'price'][i % 3]!, 2)] })
      return { name: `palette-${id}`, plan, ...sized.portrait, preset: 'clean', times: [6.5] }
    })
}

/** Every motion on its own: on its way and at rest, for a material, a card and a caption. */
function motions(): Look[] {
  return visualElementGroups
    .find(({ key }) => key === 'motion')!
    .options.map(([motion]) => {
      const card = {
        kind: 'numbers' as const,
        text: '每天节省了35%的时间',
        number: '35%',
        start: 9,
        end: 13,
        cueIndex: 0,
      }
      const picture: MaterialInsert = { ...cardInsert, start: 2, end: 6.5 }
      const choice = {
        motion,
        motionMode: 'fixed',
        motionChoices: [motion],
        materials: 'card',
        materialsMode: 'fixed',
        materialsChoices: ['card'],
      }
      const plan = { title: '三个误区', inserts: [picture], graphics: [card], visualAssets: ASSETS }
      return {
        name: `motion-${motion}`,
        plan: elements('tech', 15, plan, choice),
        ...sized.portrait,
        preset: 'bold',
        materials: ['screen' as const],
        times: [0.2, 2.24, 4.5, 9.24, 11.5],
      }
    })
}
const cardInsert = { cueIndex: 0, materialId: 'screen', kind: 'image', sourceStart: 0, layout: 'cover' } as const

export const looks: Look[] = [
  ...motions(),
  ...palettes(),
  ...longTexts(),
  ...transitions(),
  ...seats(),
  ...classic(),
  ...scenes(),
  ...materialScenes(),
  ...singles(),
]
