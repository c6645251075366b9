import assert from 'node:assert/strict'
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { test } from 'node:test'
import { presets } from '../../shared/video/subtitle-styles.ts'
import { openPreferences } from './preferences.ts'

test('settings are checked before they are kept, part by part', t => {
  const folder = mkdtempSync(join(tmpdir(), 'preferences-'))
  t.after(() => rmSync(folder, { recursive: true }))
  const file = join(folder, 'preferences.json')
  const { id: presetId, name: _, ...look } = presets[0]!
  const template = { ...look, presetId, id: 'custom-a1', name: ' 我的 ' }
  const library = { favoriteVoices: ['a', 'b', 'a'], defaultVoice: 'a', captionTemplates: [template] }
  const store = openPreferences(folder)
  assert.equal(existsSync(file), false)

  const saved = store.saveLibrary(library).library
  assert.deepEqual(saved.favoriteVoices, ['a', 'b'])
  assert.equal(saved.captionTemplates[0]?.name, '我的')
  store.saveStorage({ root: '/data/../videos/' })
  assert.equal(openPreferences(folder).get().storage.root, resolve('/videos'))

  for (const [captionTemplates, message] of [
    [[{ ...template, id: 'custom-A' }], '字幕模板名称无效'],
    [[{ ...template, name: ` ${'长'.repeat(40)}` }], '字幕模板名称无效'],
    [[template, template], '字幕模板重复'],
  ] as const)
    assert.throws(() => store.saveLibrary({ ...library, captionTemplates }), { message })
  assert.throws(() => store.saveStorage({ root: 'videos' }), { message: '存储目录无效' })
  assert.throws(() => store.saveCreation({ resolution: '720p', more: 1 }), { message: '新创作默认分辨率无效' })

  const stored = JSON.parse(readFileSync(file, 'utf8'))
  writeFileSync(file, JSON.stringify({ ...stored, library: { favoriteVoices: 1 } }))
  const reread = openPreferences(folder)
  assert.equal(reread.get().storage.root, resolve('/videos'))
  reread.save('local')
  assert.match(readFileSync(`${file}.damaged`, 'utf8'), /"favoriteVoices":1/)

  const captionTemplates = [
    { ...template, size: 9 },
    { ...template, id: 'custom-b' },
  ]
  writeFileSync(file, JSON.stringify({ ...stored, library: { ...library, captionTemplates } }))
  const { favoriteVoices, captionTemplates: kept } = openPreferences(folder).get().library
  assert.deepEqual([favoriteVoices, kept.map(({ id }) => id)], [['a', 'b'], ['custom-b']], 'one bad template goes')
})
