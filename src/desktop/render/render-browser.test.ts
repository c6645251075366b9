import assert from 'node:assert/strict'
import { test } from 'node:test'
import { policy } from './render-browser.ts'

test('a render takes a second page and the graphics card only where there is room', () => {
  const GiB = 1024 ** 3
  const machine = { platform: 'win32', total: 16 * GiB, free: 4 * GiB, cores: 4 }
  assert.deepEqual(policy(machine), { gpu: 'auto', workers: 2 })
  for (const less of [{ total: 16 * GiB - 1 }, { free: 4 * GiB - 1 }, { cores: 3 }])
    assert.deepEqual(policy({ ...machine, ...less }), { gpu: 'auto', workers: 1 })
  assert.deepEqual(policy({ ...machine, platform: 'darwin' }), { gpu: 'software', workers: 1 })
})
