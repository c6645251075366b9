import { parentPort, workerData } from 'node:worker_threads'
import { type Canvas, createCanvas } from '@napi-rs/canvas'
import { type AreaName, areaIn, areaNames, loadPresenter, type Pose } from '../drawing/presenter.ts'
import type { Subject } from './painter.ts'

// Draws areas of the poses it is sent and leaves them, as the encoder wants them, in shared memory.

const { id, ratio, width, slots } = workerData as Subject & { slots: Uint8Array[] }
const presenter = loadPresenter(id, width, ratio)

function easel(name: AreaName) {
  const area = areaIn(name, width, ratio)
  const canvas = createCanvas(Math.max(1, area.width), Math.max(1, area.height))
  const ctx = canvas.getContext('2d')
  ctx.translate(-area.left, -area.top)
  return { area, canvas, ctx }
}
const easels = new Map(areaNames.map(name => [name, easel(name)]))

parentPort!.on('message', ({ slot, pose, areas }: { slot: number; pose: Partial<Pose>; areas: AreaName[] }) => {
  for (const name of areas) {
    const { area, canvas, ctx } = easels.get(name)!
    if (!area.width || !area.height) continue
    presenter.draw(ctx, pose)
    toYuv(canvas, area.left, area.top, slots[slot]!)
  }
  parentPort!.postMessage(slot)
})
const { canvas: stage, ctx } = easels.get('stage')!
presenter.draw(ctx, { hand: 1 }) // what is painted once is painted when it is first seen
stage.data()
parentPort!.postMessage('ready')

/** Writes a canvas into a frame at its place: planar 4:2:0, BT.709, studio range; all sides are even. */
function toYuv(canvas: Canvas, left: number, top: number, out: Uint8Array) {
  const { width: w, height: h } = canvas
  const rgba = canvas.data()
  const pixels = new Uint32Array(rgba.buffer, rgba.byteOffset, w * h)
  const W = presenter.width
  const size = W * presenter.height
  for (let y = 0; y < h; y += 2) {
    let i = y * w
    let o = (top + y) * W + left
    let u = size + ((top + y) >> 1) * (W >> 1) + (left >> 1)
    let v = u + (size >> 2)
    for (const end = i + w; i < end; i += 2, o += 2) {
      const a = pixels[i]!
      const b = pixels[i + 1]!
      const c = pixels[i + w]!
      const d = pixels[i + w + 1]!
      out[o] = luma(a)
      out[o + 1] = luma(b)
      out[o + W] = luma(c)
      out[o + W + 1] = luma(d)
      const red = (a & 255) + (b & 255) + (c & 255) + (d & 255)
      const green = ((a >> 8) & 255) + ((b >> 8) & 255) + ((c >> 8) & 255) + ((d >> 8) & 255)
      const blue = ((a >> 16) & 255) + ((b >> 16) & 255) + ((c >> 16) & 255) + ((d >> 16) & 255)
      out[u++] = (-6596 * red - 22189 * green + 28784 * blue + 33685504) >> 18
      out[v++] = (28784 * red - 26145 * green - 2639 * blue + 33685504) >> 18
    }
  }
}

function luma(pixel: number): number {
  return (11966 * (pixel & 255) + 40254 * ((pixel >> 8) & 255) + 4064 * ((pixel >> 16) & 255) + 1081344) >> 16
}
