import assert from 'node:assert/strict'
import { test } from 'node:test'
import { artworkQuestion } from './artwork.ts'
import type { ChatQuestion } from './chat.ts'

test('a list is drawn as a warning when its heading warns, whatever it says to do instead', () => {
  const lists: [drawing: string, heading: string, ...items: string[]][] = [
    ['warning', '千万别混着用', '会冒有毒气体', '开窗再用'],
    ['rows', '出门前喂什么', '前4小时别喂东西', '水可以喝'],
    ['rows', '这几样特别好用', '一块抹布', '一瓶白醋'],
  ]
  for (const [drawing, heading, ...items] of lists) {
    const scene = { id: 'a', type: 'features', presenter: 'circle', heading, items, itemStarts: [0, 1] }
    const asked = { width: 1080, height: 1920, theme: {}, scenes: [scene], materials: [] }
    const { js } = JSON.parse(artworkQuestion.answer({ asked } as unknown as ChatQuestion) as string)
    assert.match(js, new RegExp(`\\n${drawing}\\(\\{"id":"a"`), heading)
  }
})
