// Every presenter with every mouth shape, turned, blinking and with a raised hand: tsx dev/content/presenters/sheet.ts out.jpg
import { writeFile } from 'node:fs/promises'
import { createCanvas } from '@napi-rs/canvas'
import { loadPresenter, type Pose, presenterIds } from './drawing/presenter.ts'
import { mouthShapes } from './moving/mouth.ts'

const poses: Partial<Pose>[] = [
  ...Object.values(mouthShapes).map(mouth => ({ mouth, smile: 0.4 })),
  { blink: 1, smile: 0.9 },
  { blink: 0.5 },
  { turn: 1, tilt: 0.5, smile: 0.9 },
  { turn: -1, nod: 1, brows: 1 },
]
const small = { width: 180, height: 210 }
const tall = { width: 236, height: small.height * 2 }
const across = poses.length / 2

const sheet = createCanvas(tall.width + small.width * across, tall.height * presenterIds.length)
const ctx = sheet.getContext('2d')
ctx.imageSmoothingQuality = 'high'
for (const [row, id] of presenterIds.entries()) {
  const presenter = loadPresenter(id)
  const one = createCanvas(presenter.width, presenter.height)
  const top = row * tall.height
  presenter.draw(one.getContext('2d'), { hand: 1, smile: 0.9 })
  ctx.drawImage(one, 0, top, tall.width, tall.height)
  for (const [i, pose] of poses.entries()) {
    presenter.draw(one.getContext('2d'), pose)
    const [x, y] = [tall.width + (i % across) * small.width, top + Math.floor(i / across) * small.height]
    ctx.drawImage(one, 300, 520, 480, 560, x, y, small.width, small.height)
  }
}
await writeFile(process.argv[2] ?? 'sheet.jpg', sheet.toBuffer('image/jpeg', 80))
