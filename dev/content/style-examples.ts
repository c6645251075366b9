import { cp, mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { chromium } from 'playwright-core'
import { ffmpeg, ffprobe } from '../../src/desktop/base/media.ts'
import { findBrowser } from '../../src/desktop/browser/find-browser.ts'
import { animationLibrary, posterFont } from '../../src/desktop/render/composition/document.ts'
import { compositionHTML } from '../../src/desktop/render/composition/render-composition.ts'
import { render } from '../../src/desktop/render/run-renderer.ts'
import { stageFile } from '../../src/desktop/render/stage-file.ts'
import { colorThemes } from '../../src/shared/video/color-themes.ts'
import { applyElementPace } from '../../src/shared/video/element-pace.ts'
import type { MaterialInsert, PlanGraphic, RenderPlan } from '../../src/shared/video/render-plan.ts'
import { presets } from '../../src/shared/video/subtitle-styles.ts'
import { fromCues } from '../../src/shared/video/subtitle-track.ts'
import {
  normalizeVisualElements,
  type VisualElementGroup,
  visualElementGroups,
} from '../../src/shared/video/visual-elements.ts'
import { emptyFolder, inResources } from './files.ts'
import { talk } from './presenters/film/talk.ts'
import { run } from './presenters/run.ts'
import { type Speech, speak } from './presenters/voice/speech.ts'
import { wav } from './presenters/voice/wav.ts'

// Every option of a look in eight seconds: a plan made by hand, composed and rendered like any video of a user.

const SECONDS = 8
const FRAME = { width: 540, height: 960 }
const SENTENCES = ['花瓶里的水，放三分之一就够。', '每天换一次，花能多开一个星期。']

/** Large enough to be read in a small picture. */
const preset = presets.find(({ id }) => id === 'bold')

/** Drawings that stand for the user's pictures, and how far down each is cut, in percent. */
const PICTURES = { vase: 59, fruit: 68, bouquet: 43, trim: 71 }
const PICTURE = { width: 720, height: 720 }

type Key = VisualElementGroup['key']
type Parts = Partial<Pick<RenderPlan, 'title' | 'emphasis' | 'inserts' | 'graphics'>>

const picture = (place: number, start: number, end: number): MaterialInsert => ({
  cueIndex: start < 3 ? 0 : 1,
  materialId: `picture-${place}`,
  kind: 'image',
  start,
  end,
  sourceStart: 0,
  layout: 'cover',
})
const graphic = (kind: PlanGraphic['kind'], text: string, number = ''): Parts => ({
  graphics: [{ kind, text, number, start: 1, end: 7.4, cueIndex: 0 }],
})
const keyword = (keyword: string, start: number) => ({ cueIndex: 0, keyword, start, end: start + 3 })

const onePicture = { inserts: [picture(0, 1.2, 7.2)] }
const twoPictures = { inserts: [picture(0, 0.8, 4.1), picture(1, 4.3, 7.6)] }
const manyPictures = { inserts: [0, 1, 2, 3].map(n => picture(n, 0.6 + 1.8 * n, 2.1 + 1.8 * n)) }
const largeWords = { title: '水放三分之一', emphasis: [keyword('每天换水', 4.2)] }
const figure = graphic('numbers', '水位只要瓶高的三成', '30%')

/** What is shown beside the talk, so that an option is seen at work. */
const PARTS: Record<string, Parts> = {
  presenter: onePicture,
  materials: onePicture,
  'materials-none': {},
  motion: twoPictures,
  'motion-typewriter': largeWords,
  'motion-word': largeWords,
  'motion-line': largeWords,
  'motion-number': figure,
  pace: manyPictures,
  'information-subtitles': {},
  'information-title': { title: '一束花怎么养得久' },
  'information-keywords': { emphasis: [keyword('三分之一', 1), keyword('每天换水', 4.6)] },
  'information-chapter': graphic('chapter', '第二步，给花换水'),
  'information-numbers': figure,
  'information-steps': graphic('steps', '斜着剪根，加水三分之一，每天换水'),
  'information-comparison': graphic('comparison', '水太满容易烂根；三分之一刚刚好'),
}
const TRANSITIONS = ['fade', 'push', 'wipe', 'iris']

function planOf(key: Key, option: string, speech: Speech): RenderPlan {
  const selection = normalizeVisualElements({
    presenter: 'full',
    materials: TRANSITIONS.includes(option) ? 'full' : 'card',
    motion: 'slide',
    pace: 'balanced',
    theme: 'sage',
    [key]: option,
    information: ['subtitles'],
  })
  const script = SENTENCES.join('')
  let next = 0
  const cues = SENTENCES.map((text, sentenceIndex) => {
    const said = speech.characters.slice(next, (next += text.length))
    return { start: said[0]!.start, end: said.at(-1)!.start, text, sentenceIndex }
  })
  const plan: RenderPlan = {
    version: 1,
    renderer: 'lanyin',
    rendererVersion: '1',
    style: 'elements',
    title: '',
    emphasis: [],
    inserts: [],
    duration: SECONDS,
    cues,
    subtitleCues: fromCues(cues, script),
    visualElements: selection,
    visualTheme: colorThemes.sage,
    visualAssets: Object.fromEntries(
      Object.keys(PICTURES).map((name, n) => [`picture-${n}`, { kind: '图片', name, description: '', ...PICTURE }]),
    ),
    gallerySources: Object.keys(PICTURES)
      .slice(0, 3)
      .map((_, n) => `insert-${n}.png`),
    ...(PARTS[`${key}-${option}`] ?? PARTS[key]),
  }
  return key === 'pace' ? { ...applyElementPace(plan, selection), graphics: [] } : plan
}

/** Puts everything into a folder that the documents speak of. */
async function stage(folder: string): Promise<Speech> {
  const file = (name: string) => join(folder, name)
  const speech = await speak(SENTENCES.join(''), { voice: 'wenrou' })
  const sound = file('voice.wav')
  await writeFile(sound, wav(speech.pcm))
  await talk({ id: 'ruoxi', heard: speech, sound, seconds: SECONDS, width: FRAME.width, out: file('main.mp4') })
  for (const { file: from, name } of [animationLibrary, posterFont]) await stageFile(from, file(name))

  const drawings = new URL('../../test/page/pictures.svg', import.meta.url)
  const browser = await chromium.launch({ executablePath: findBrowser(), args: ['--no-sandbox'] })
  const page = await browser.newPage({ viewport: PICTURE })
  for (const [n, [name, down]] of Object.entries(PICTURES).entries()) {
    await writeFile(
      file('picture.html'),
      `<body style="margin:0"><img src="${drawings}#${name}" style="display:block;width:100vw;height:100vh;object-fit:cover;object-position:50% ${down}%">`,
    )
    await page.goto(`file://${file('picture.html')}`)
    await page.screenshot({ path: file(`insert-${n}.png`) })
  }
  await browser.close()
  return speech
}

/** Small files without sound; the still is taken when everything has come in. */
const FILM = '-an -c:v libx264 -preset veryslow -crf 30 -pix_fmt yuv420p -movflags +faststart'.split(' ')
const STILL = ['-frames:v', '1', '-vf', 'scale=270:-1,split[a][b];[a]palettegen=96[p];[b][p]paletteuse=dither=none']

export async function makeStyleExamples(): Promise<void> {
  const folder = await mkdtemp(join(tmpdir(), 'lanyin-examples-'))
  const video = join(folder, 'video.mp4')
  try {
    const speech = await stage(folder)
    const made = join(folder, 'made')
    await mkdir(made)
    for (const { key, options } of visualElementGroups.filter(({ key }) => key !== 'theme'))
      for (const [option] of options) {
        const html = await compositionHTML({ plan: planOf(key, option, speech), ...FRAME, preset })
        await writeFile(join(folder, 'index.html'), html)
        await render({ projectDir: folder, output: video, ffmpeg, ffprobe })
        const out = (kind: string) => join(made, `${key}-${option}.${kind}`)
        await run(ffmpeg, ['-v', 'error', '-y', '-i', video, ...FILM, out('mp4')])
        await run(ffmpeg, ['-v', 'error', '-y', '-ss', '2', '-i', video, ...STILL, out('png')])
      }
    // All of them or none.
    emptyFolder('style-demos')
    await cp(made, inResources('style-demos'), { recursive: true })
  } finally {
    await rm(folder, { recursive: true })
  }
}
