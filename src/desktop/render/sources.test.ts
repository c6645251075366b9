import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { RenderPlan } from '../../shared/video/render-plan.ts'
import { withoutLost } from './sources.ts'

test('a scene keeps its words when its picture has gone from the library', () => {
  const words = { id: 'a', heading: '剪根要斜着剪', items: ['切口大'], start: 1, end: 5 }
  const shown = { ...words, materialId: 'picture', kind: 'image', sourceStart: 0 }
  const plan = { inserts: [{ materialId: 'picture', start: 1, end: 5 }], scenes: [shown] } as unknown as RenderPlan
  assert.deepEqual(withoutLost(plan, [{ id: 'picture' }]), plan)
  assert.deepEqual(withoutLost(plan, []), { inserts: [], scenes: [words] })
})
