/*
 * Checks the list of templates as a whole, then the lookup by id, which must throw for 'free' and
 * for an empty id.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { speechGroups, videoTemplate } from './template-catalog.ts'

test('every template has its own id, four stages and texts that fit their cards', () => {
  const templates = speechGroups.flatMap(({ children }) => children)
  // Counts distinct ids, so adding a template with a new id means raising this number.
  assert.equal(new Set(templates.map(({ id }) => id)).size, 48)
  for (const { id, structure, visuals } of templates) {
    const [stages, pictures] = [structure.split(' → '), visuals.split('、')]
    // `every(Boolean)` turns away an empty stage, such as a trailing arrow leaves.
    assert.ok(stages.length === 4 && stages.every(Boolean) && structure.length <= 31, id)
    assert.ok(pictures.length >= 2 && pictures.length <= 4 && visuals.length <= 16, id)
  }
})

test('a template is found with the name of its group', () => {
  const { name, category, version } = videoTemplate('local-visit')
  assert.deepEqual([name, category, version], ['探店体验', '探店型', 1])
  for (const id of ['free', '']) assert.throws(() => videoTemplate(id), { message: '请先选择视频模板' })
})
