/*
 * Checks what counts as filled in, on one work whose file name could pass for a title.
 */
import '../../../test/page/connect.ts'
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Work } from '../../page/state/types.ts'
import { hasContent, missingCovers, needsFill } from './completion.ts'

test('a work needs filling until it has words and both covers', () => {
  const work = { id: 'w', output_path: '/作品/春季上新.mp4' } as Work
  const covers = { portrait: '', landscape: 'l' }
  // The title is just the file name without its extension, so it doesn't count as written; a
  // single tag is enough.
  assert.equal(hasContent(work, { title: '春季上新' }), false)
  assert.equal(hasContent(work, { title: '春季上新', tags: ['花'] }), true)
  assert.equal(hasContent(work, { generatedAt: 1 }), true)
  assert.deepEqual(missingCovers({ coverId: 'p' }), ['landscape'])
  assert.equal(needsFill(work, { generatedAt: 1, coverId: 'p', coverIds: covers }), false)
  assert.equal(needsFill(work, { generatedAt: 1, coverIds: covers }), true)
})
