import assert from 'node:assert/strict'
import { test } from 'node:test'
import { fontName, fonts, presets, subtitleStyle, systemFont, systemFontName } from './subtitle-styles.ts'

test('a style is completed from its preset and checked', () => {
  const plain = subtitleStyle({})
  assert.deepEqual([plain.presetId, plain.size, plain.outline, plain.shadow, plain.glow], ['', 48, 2, 0, 0])
  assert.deepEqual(
    [subtitleStyle({ presetId: 'title', size: 96 }).y, subtitleStyle({ color: '#abcdef' }).color],
    [0.16, '#ABCDEF'],
  )
  for (const preset of presets) assert.equal(subtitleStyle(preset).color, preset.color)
  for (const fault of [{ size: 97 }, { color: '#abc' }, { x: 0.04 }, { bold: 1 }, { font: 'system:!' }, { glow: null }])
    assert.throws(() => subtitleStyle(fault), /字幕样式无效/)
})

test('a font of the machine is known by an id that only it can have', () => {
  const { id, css } = systemFont('霞鹜文楷 "GB"')
  assert.match(id, /^system:[\w-]+$/)
  assert.equal(css, '"霞鹜文楷 \\"GB\\"",sans-serif')
  assert.equal(systemFontName(id), '霞鹜文楷 "GB"')
  assert.equal(subtitleStyle({ font: id }).font, id)
  assert.equal(fontName(id, 'linux'), '霞鹜文楷 "GB"')
  // "QR" decodes to the same letter as "QQ", its canonical form.
  for (const forged of ['system:QR', 'system:Q', 'system:QSxC', 'system:', 'arial'])
    assert.equal(systemFontName(forged), undefined)
  for (const family of ['', ' A', 'A,B', 'A\n', 'a'.repeat(129)])
    assert.throws(() => systemFont(family), /本机字体名称无效/)
})

test('each platform has its own family', () => {
  assert.deepEqual(
    ['darwin', 'win32', 'linux'].map(platform => fontName('helvetica', platform)),
    ['Helvetica', 'Arial', 'Noto Sans CJK SC'],
  )
  assert.equal(fonts.length, 15)
})
