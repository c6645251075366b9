import { createCanvas, loadImage } from '@napi-rs/canvas'
import type { QuestionKind } from './chat.ts'

// Describes pictures by what can be measured in them: their tone, their light, and where there is much or little to see.

const COLUMNS = ['左侧', '中央', '右侧']
const ROWS = ['上方', '中部', '下方']
const SIZE = 48

interface Look {
  tone: string
  light: string
  busiest: string
  calmest: string
}

async function look(url: string): Promise<Look> {
  const picture = await loadImage(url)
  const ctx = createCanvas(SIZE, SIZE).getContext('2d')
  ctx.drawImage(picture, 0, 0, SIZE, SIZE)
  const { data } = ctx.getImageData(0, 0, SIZE, SIZE)
  const at = (x: number, y: number) => [...data.subarray((y * SIZE + x) * 4, (y * SIZE + x) * 4 + 3)]
  const areas = Array.from({ length: 9 }, (_, area) => ({ place: placeName(area), detail: 0 }))
  const sum = [0, 0, 0]
  for (let y = 1; y < SIZE; y++)
    for (let x = 1; x < SIZE; x++) {
      const here = at(x, y)
      for (const [channel, value] of here.entries()) {
        sum[channel]! += value / SIZE ** 2
        const change = Math.abs(value - at(x - 1, y)[channel]!) + Math.abs(value - at(x, y - 1)[channel]!)
        areas[Math.floor((y * 3) / SIZE) * 3 + Math.floor((x * 3) / SIZE)]!.detail += change
      }
    }
  areas.sort((one, other) => one.detail - other.detail)
  const [red, green, blue] = sum as [number, number, number]
  const brightness = (red + green + blue) / 3
  return {
    tone: toneName(red, green, blue),
    light: brightness > 170 ? '明亮' : brightness > 85 ? '柔和' : '沉静',
    busiest: areas.at(-1)!.place,
    calmest: areas[0]!.place,
  }
}

const placeName = (area: number) => (area === 4 ? '画面中央' : COLUMNS[area % 3]! + ROWS[Math.floor(area / 3)]!)

function toneName(red: number, green: number, blue: number): string {
  if (Math.max(red, green, blue) - Math.min(red, green, blue) < 14) return '中性灰'
  if (green >= red && green >= blue) return '清新绿'
  return red > blue ? '温暖米棕' : '沉稳蓝'
}

const describe = ({ tone, light, busiest, calmest }: Look) =>
  `画面以${tone}色调为主，光线${light}；主体与细节集中在${busiest}，${calmest}留有较干净的空间。`

/** Materials of a project: pictures, or moments of a clip. */
export const materialQuestion: QuestionKind = {
  recognises: ({ images, text }) => images.length > 0 && text.includes('suggestedUses'),
  async answer({ images, text }) {
    const looks = await Promise.all(images.map(look))
    const [first] = looks as [Look]
    const [, length, moments = ''] = /全长([\d.]+)秒，各帧位于([\d.、]+)秒/.exec(text) ?? []
    const step = Number(length) / looks.length
    return {
      description: describe(first),
      tags: [first.tone, `${first.light}光线`, length ? '视频素材' : '图片素材'],
      suggestedUses: [`需要${first.light}氛围的讲解`, '开场或转场画面'],
      subjectPosition: first.busiest,
      textSafeArea: first.calmest,
      segments: moments
        .split('、')
        .slice(0, length ? looks.length : 0)
        .map((_, i) => ({ start: i * step, end: (i + 1) * step, description: describe(looks[i]!) })),
    }
  },
}

/** A presenter, seen in a few frames of a video. */
export const presenterQuestion: QuestionKind = {
  recognises: ({ images, text }) => images.length > 0 && text.includes('suitableContent'),
  async answer({ images }) {
    const { tone, light, busiest, calmest } = await look(images[Math.floor(images.length / 2)]!)
    return {
      description:
        `一位出镜者正面面向镜头，半身构图，姿态端正自然。整体以${tone}色调为主，光线${light}，` +
        `人物与细节集中在${busiest}，${calmest}较为干净，便于放置字幕或素材。画面稳定，气质亲切，适合面对面地讲解。`,
      clothing: `${tone}色系的上装`,
      scene: `光线${light}的室内环境`,
      suitableContent: ['知识讲解', '经验分享', '产品介绍'],
    }
  },
}

/** A finished work of which nothing else is known. */
export const workQuestion: QuestionKind = {
  recognises: ({ images, text }) => images.length > 0 && text.includes('视频关键帧'),
  async answer({ images }) {
    const looks = await Promise.all(images.map(look))
    const { tone, light } = looks[0]!
    return {
      title: `${light}的${tone}时刻`,
      description: `这条作品从头到尾共看了 ${images.length} 帧。${describe(looks[0]!)}${describe(looks.at(-1)!)}`,
      category: '生活记录',
      tags: [tone, `${light}光线`],
    }
  },
}
