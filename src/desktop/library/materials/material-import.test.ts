import assert from 'node:assert/strict'
import { mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { createCanvas } from '@napi-rs/canvas'
import { openWorkshop } from '../../../../dev/stand-ins/account/workshop.ts'
import { until } from '../../../../test/until.ts'
import { command, ffmpeg, readStreams } from '../../base/media.ts'
import { Engine } from '../../tasks/engine.ts'
import { TaskRecovery } from '../../tasks/task-recovery.ts'
import { mediaFile } from '../media-file.ts'
import { confirmMaterialImport } from './import-estimate.ts'
import { analyzeMaterial } from './material-analysis.ts'
import { importMaterials, removeMaterial, updateMaterial } from './material-import.ts'

test('materials are described together and paid for once, also when one fails at first', async t => {
  const { engine, folder, fault, insight } = await openWorkshop(t)
  const picture = (name: string, colour: string) => {
    const canvas = createCanvas(40, 30)
    const ctx = canvas.getContext('2d')
    ctx.fillStyle = colour
    ctx.fillRect(0, 0, 40, 30)
    writeFileSync(join(folder, name), canvas.toBuffer('image/png'))
    return join(folder, name)
  }
  const files = [picture('one.png', 'red'), picture('two.png', 'blue')]
  const { state } = engine
  const isOpen = () => state.materials.some(({ analysisStatus }) => /pending|running/.test(analysisStatus!))
  const idle = () => until('all are looked at', () => !isOpen() && !engine.inflight.size)
  await fault({ endpoint: '/api/vocaret/transport', how: { status: 500 } })
  assert.deepEqual((await importMaterials(engine, [...files, files[0]!], 'p')).imported, 2)
  const statuses = () => state.materials.map(({ analysisStatus }) => analysisStatus)
  await until('one is looked at', () => statuses().includes('running'))
  assert.deepEqual(new TaskRecovery(engine).tick(), [], 'nothing is settled that is still at work')
  await idle()
  assert.deepEqual(statuses(), ['failed', 'success'])
  await analyzeMaterial(engine, state.materials[0]!.id)
  assert.deepEqual(statuses(), ['success', 'success'])

  // Known pictures cost nothing in another project, and the user isn't even asked.
  const ask = () => Promise.reject(new Error('asked'))
  assert.equal(await confirmMaterialImport(engine, { ask }, files, 'q'), true)
  await importMaterials(engine, files, 'q')
  await idle()
  assert.deepEqual(state.materials.at(-1)?.tags, state.materials[1]?.tags)
  const { ledger } = await insight()
  assert.deepEqual(
    ledger.flatMap(({ kind, delta }) => (kind === 'TASK_DEBIT' ? delta : [])),
    [-2],
  )
})

test('trouble with the disk is told as such, and not taken for a file that is of no use', async t => {
  const { engine, folder } = await openWorkshop(t)
  const file = join(folder, 'one.png')
  writeFileSync(file, createCanvas(40, 30).toBuffer('image/png'))
  const { save } = engine
  Object.assign(engine, { save: () => Promise.reject(new Error('ENOSPC: no space left on device, write')) })
  await assert.rejects(importMaterials(engine, [file], 'p'), /ENOSPC/)
  assert.deepEqual(engine.state.materials, [])
  Object.assign(engine, { save })
  const materials = join(engine.root, 'materials')
  rmSync(materials, { recursive: true })
  writeFileSync(materials, 'no folder can be made here')
  await assert.rejects(importMaterials(engine, [file], 'p'), { message: '素材目录无法写入，请检查磁盘和权限后重试' })
  rmSync(materials)
  mkdirSync(materials)
})

test('corrections are kept within their limits; shipped sounds stay', async t => {
  const { engine } = await openWorkshop(t)
  engine.state.materials.push({ id: 'm', projectId: 'p', kind: '图片', videoId: 'm' })
  const tags = Array.from({ length: 10 }, () => '长'.repeat(40))
  const edited = await updateMaterial(engine, 'm', { title: '题'.repeat(300), tags, name: 1 as never })
  assert.deepEqual(
    [edited?.title?.length, edited?.tags?.length, edited?.tags?.[0]?.length, edited?.name],
    [200, 8, 30, undefined],
  )
  assert.equal(await updateMaterial(engine, 'unknown', {}), null)
  await assert.rejects(removeMaterial(engine, 'sfx-1'), { message: '内置音效不可删除' })
  assert.equal(await removeMaterial(engine, 'unknown'), true)
})

test('a clip that no page can play is shown as a copy, made once', async t => {
  const { engine, folder } = await openWorkshop(t)
  const film = async (name: string, format: string) => {
    const file = join(folder, name)
    const source = ['-f', 'lavfi', '-i', 'testsrc2=s=96x160:d=1']
    await command(ffmpeg, ['-v', 'error', ...source, '-c:v', 'libx264', '-pix_fmt', format, file])
    return file
  }
  await importMaterials(engine, [await film('plain.mp4', 'yuv420p'), await film('ten-bit.mov', 'yuv420p10le')], 'p')
  const [plain, other] = engine.state.materials
  assert.equal(await mediaFile(engine, plain!.videoId), engine.file(plain!.videoId))
  const [copy, again] = await Promise.all([other, other].map(one => mediaFile(engine, one!.videoId)))
  assert.equal(copy, again)
  assert.notEqual(copy, engine.file(other!.videoId))
  assert.equal((await readStreams(copy!)).picture!.pix_fmt, 'yuv420p')
  assert.equal(await mediaFile(new Engine(engine.root), other!.videoId), copy, 'also after a restart')
})
