import { parentPort, workerData } from 'node:worker_threads'
import { type Canvas, createCanvas } from '@napi-rs/canvas'
import { loadPresenter, type Pose } from '../drawing/presenter.ts'
import type { Subject } from './painter.ts'

// Draws the poses it is sent and leaves each frame, as the encoder wants it, in shared memory.

const { id, ratio, width, slots } = workerData as Subject & { slots: Uint8Array[] }
const presenter = loadPresenter(id, width, ratio)
const { room, stage } = presenter
// Only the part where somebody moves is drawn again; the room around it stays in the slot.
const canvas = createCanvas(stage.width, stage.height)
const ctx = canvas.getContext('2d')
ctx.translate(-stage.left, -stage.top)
const furnished = new Set<number>()

parentPort!.on('message', ({ slot, pose }: { slot: number; pose: Partial<Pose> }) => {
  if (!furnished.has(slot)) toYuv(room, 0, 0, slots[slot]!)
  furnished.add(slot)
  presenter.draw(ctx, pose)
  toYuv(canvas, stage.left, stage.top, slots[slot]!)
  parentPort!.postMessage(slot)
})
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
