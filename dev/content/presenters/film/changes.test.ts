import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createCanvas } from '@napi-rs/canvas'
import { areaIn, loadPresenter, presenterIds } from '../drawing/presenter.ts'
import { idle, score, speaking } from '../moving/pose.ts'
import { changes } from './changes.ts'

test('a film in which only changes are drawn shows the same as one drawn anew', () => {
  const width = 134
  const beats = [0.4, 1, 1.7, 2.4].map(at => ({ at, size: 1 }))
  const phrases = [{ start: 0.1, end: 3, mark: '。' }]
  for (const id of presenterIds) {
    const presenter = loadPresenter(id, width)
    const canvas = () => createCanvas(presenter.width, presenter.height).getContext('2d')
    const [kept, whole] = [canvas(), canvas()]
    const next = changes()
    const plan = { ...score(phrases, beats, id), gestures: [{ from: 0.4, to: 1.6 }] }
    for (let t = 0; t < 3; t += 0.04) {
      const { pose, areas } = next(speaking(idle(t, id), t, plan, 1))
      for (const area of areas.map(name => areaIn(name, width, '9:16'))) {
        kept.save()
        kept.beginPath()
        kept.rect(area.left, area.top, area.width, area.height)
        kept.clip()
        presenter.draw(kept, pose)
        kept.restore()
      }
      presenter.draw(whole, pose)
      const [seen, wanted] = [kept.canvas.data(), whole.canvas.data()]
      const most = seen.reduce((worst, value, i) => Math.max(worst, Math.abs(value - wanted[i]!)), 0)
      assert.ok(most < 16, `${id} at ${t.toFixed(2)}: ${most}`)
    }
  }
})
