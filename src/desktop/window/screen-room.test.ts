import assert from 'node:assert/strict'
import { test } from 'node:test'
import { grown, movedInside, SIZE } from './screen-room.ts'

test('the window keeps to the room that its screen has, whatever it would like', () => {
  const laptop = { left: 0, top: 0, width: 1280, height: 680 }
  assert.deepEqual(movedInside({ left: 10, top: 10, ...SIZE }, laptop), laptop)
  const second = { left: 1920, top: 40, width: 1600, height: 1000 }
  assert.equal(movedInside({ left: 1950, top: 60, ...SIZE }, second), undefined)
  assert.deepEqual(movedInside({ left: 2500, top: 900, ...SIZE }, second), { left: 2080, top: 100, ...SIZE })

  assert.deepEqual(grown({ width: 500, height: 700 }, laptop), { width: 960, height: 700 })
  assert.equal(grown({ width: 1280, height: 655 }, laptop), undefined)
  assert.deepEqual(grown({ width: 1280, height: 400 }, laptop), { width: 1280, height: 640 })
})
