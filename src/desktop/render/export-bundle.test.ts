import assert from 'node:assert/strict'
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { bundleName, exportBundle } from './export-bundle.ts'

test('a title becomes a name that every file system takes', () => {
  for (const [title, name] of [
    ['', '口播作品'],
    [' . .', '口播作品'],
    ['咖啡/茶: 哪个?', '咖啡_茶_ 哪个_'],
    [`${'a'.repeat(79)}. b`, 'a'.repeat(79)],
    ['长'.repeat(80), '长'.repeat(73)], // file systems count bytes
    ['...还有后来', '还有后来'], // a point in front hides a file
    ['Con', '_Con'],
    ['nul.txt', '_nul.txt'],
    ['console', 'console'],
  ] as const)
    assert.equal(bundleName(title), name)
})

test('a bundle is written whole under one free name, or not at all', async t => {
  const folder = mkdtempSync(join(tmpdir(), 'bundle-'))
  const target = mkdtempSync(join(tmpdir(), 'bundle-target-'))
  for (const path of [folder, target]) t.after(() => rmSync(path, { recursive: true }))
  const engine = {
    file(id?: string) {
      if (id === 'lost') throw new Error('本机媒体文件已失联，请重新导入')
      writeFileSync(join(folder, id!), id!)
      return join(folder, id!)
    },
  }
  const task = { outputId: 'video', artifacts: { cover: 'cover', srt: 'srt' } }

  writeFileSync(join(target, '作品.srt'), 'mine')
  assert.deepEqual(await exportBundle(engine, task, target, '作品'), ['作品 (1).mp4', '作品 (1).jpg', '作品 (1).srt'])
  assert.equal(readFileSync(join(target, '作品.srt'), 'utf8'), 'mine')
  await Promise.all([exportBundle(engine, task, target, '作品'), exportBundle(engine, task, target, '作品')])
  assert.equal(readdirSync(target).length, 1 + 3 * 3)

  const lost = { outputId: 'video', artifacts: { cover: 'lost' } }
  await assert.rejects(exportBundle(engine, lost, target, '别的'), { message: '本机媒体文件已失联，请重新导入' })
  assert.equal(readdirSync(target).length, 1 + 3 * 3)
})
