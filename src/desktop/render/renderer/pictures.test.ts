import assert from 'node:assert/strict'
import { test } from 'node:test'
import { planPictures } from './pictures.ts'
import type { Area, Layer, Scene, State } from './scene.ts'

const state = (frame: number, box: Area, more: Partial<State> = {}): State => ({
  frame,
  opacity: 1,
  order: 0,
  look: 0,
  box,
  ...more,
})
const scene = (states: State[], more: Partial<Layer> = {}): Scene => ({
  width: 100,
  height: 200,
  fps: 25,
  frames: 100,
  layers: [{ first: 0, end: 100, looks: [{ reach: [2, 2, 2, 2] }], states, ...more }],
})
const taken = (scene: Scene) => planPictures(scene).pictures.map(({ frame, area }) => ({ frame, area }))

test('a picture is taken where its layer rests, and a larger one for what grows beyond that', () => {
  const entrance = [state(0, [20, 30, 60, 50]), state(1, [20, 25, 60, 45]), state(2, [20, 20, 60, 40])]
  assert.deepEqual(taken(scene(entrance)), [{ frame: 2, area: [18, 18, 62, 42] }])

  const pulse = [state(0, [20, 20, 60, 40]), state(50, [10, 15, 70, 45]), state(51, [20, 20, 60, 40])]
  assert.deepEqual(taken(scene(pulse)), [
    { frame: 0, area: [18, 18, 62, 42] },
    { frame: 50, area: [8, 12, 72, 48] },
  ])

  const zoom = Array.from({ length: 100 }, (_, i) => state(i, [20, 20, 60 + i / 10, 40 + i / 20]))
  assert.deepEqual(taken(scene(zoom)), [{ frame: 99, area: [18, 18, 72, 48] }])
})

test('only what comes to lie in the frame is taken, and nothing that never shows', () => {
  assert.deepEqual(taken(scene([state(0, [-500, 20, 500, 40])])), [{ frame: 0, area: [0, 18, 100, 42] }])
  assert.deepEqual(taken(scene([state(0, [120, 20, 160, 40])])), [])
  assert.deepEqual(taken(scene([state(0, [20, 20, 60, 40], { opacity: 0 })])), [])
  const passing = [state(0, [-60, 20, -20, 40]), state(1, [30, 20, 70, 40]), state(2, [120, 20, 160, 40])]
  const [picture, ...others] = planPictures(scene(passing)).pictures
  assert.deepEqual([picture!.first, picture!.end, others.length], [0, 100, 0])
})

test('what lies beneath a video that fills the frame is taken only for the time before and after it', () => {
  const frame: Area = [0, 0, 100, 200]
  const page = scene([state(0, frame)])
  const video = (first: number, end: number, place: Area): Layer => {
    const film = { film: place, inside: [...place, 0, 0] as State['inside'], look: undefined }
    return { parent: 0, film: 0, first, end, looks: [], states: [state(first, place, film)] }
  }
  const ground = (...layers: Layer[]) => {
    const { pictures } = planPictures({ ...page, layers: [...page.layers, ...layers] })
    return pictures.map(({ first, end }) => [first, end])
  }
  assert.deepEqual(ground(video(0, 100, frame)), [])
  assert.deepEqual(ground(video(0, 100, [0, 0, 100, 198])), [[0, 100]])
  assert.deepEqual(ground(video(0, 40, frame), video(60, 100, frame)), [[40, 60]])
})
