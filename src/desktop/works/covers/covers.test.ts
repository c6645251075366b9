import assert from 'node:assert/strict'
import { copyFileSync, existsSync, mkdirSync, readdirSync, renameSync, utimesSync } from 'node:fs'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { temporary } from '../../../../test/works/open.ts'
import { command, ffmpeg } from '../../base/media.ts'
import { probe } from '../media.ts'
import { croppedPixels } from './cover-picture.ts'
import { type CoverRecords, PublishCovers } from './publish-covers.ts'

async function open(t: TestContext) {
  const base = temporary(t)
  const folder = join(base, 'covers')
  mkdirSync(folder)
  const file = join(base, 'work.mp4')
  // Each picture is brighter than the one before: 5 in a second, the last one shown from 0.8 s on. Its upper rim is white.
  const steps = "color=black:s=180x320:r=5:d=1,format=gray,geq=lum='if(lt(Y,16),255,40+40*N)',format=yuv420p"
  await command(ffmpeg, ['-v', 'error', '-f', 'lavfi', '-i', steps, file])
  const pending = new Set<string>()
  const session = { owner: 'me', used: '' }
  const records: CoverRecords = {
    folder,
    owner: () => session.owner,
    guard(message) {
      const { owner } = session
      return () => assert.equal(session.owner, owner, new Error(message))
    },
    workFile: () => file,
    coverFile: id => join(folder, `${id}.jpg`),
    register: id => pending.add(id),
    isPending: id => pending.has(id),
    isUsed: id => session.used === id,
    forget: id => pending.delete(id),
  }
  const sizeOf = async (id: string) => {
    const { width, height } = await probe(records.coverFile(id))
    return [width, height]
  }
  return { base, folder, file, session, records, sizeOf, covers: new PublishCovers(records) }
}

test('a cover shows what the video shows at that time', async t => {
  const { covers, records, sizeOf, file, folder, session } = await open(t)
  const light = async (id: string, part = 'iw:ih') => {
    const args = [
      '-v',
      'error',
      '-i',
      records.coverFile(id),
      '-vf',
      `crop=${part},scale=1:1`,
      '-f',
      'rawvideo',
      '-pix_fmt',
      'gray',
      '-',
    ]
    return (await command(ffmpeg, args)).charCodeAt(0)
  }
  const seen: number[] = []
  for (const time of [0, 0.19, 0.2, 0.5, 0.99]) seen.push(await light(await covers.captureCover('w', time)))
  const [first, same, second, third, last] = seen as [number, number, number, number, number]
  assert.equal(first, same)
  assert.ok(first < second && second < third && third < last, seen.join())
  for (const aspect of ['portrait', 'landscape'] as const) {
    const cover = await covers.captureCover('w', 0, aspect)
    assert.deepEqual(await sizeOf(cover), aspect === 'portrait' ? [900, 1200] : [1200, 900])
    assert.ok((await light(cover, '400:30:(iw-400)/2:0')) > 200, `its rim is cut off: ${aspect}`)
  }
  await assert.rejects(covers.captureCover('w', 1), { message: '请选择视频时长内的封面画面' })

  const made = readdirSync(folder).length
  const out = covers.captureCover('w', 0)
  session.owner = 'you'
  await assert.rejects(out, { message: '账号已退出或变化，封面处理已停止' })
  const changed = covers.captureCover('w', 0)
  utimesSync(file, 5, 5)
  await assert.rejects(changed, { message: '作品已变化，封面处理已停止' })
  assert.equal(readdirSync(folder).length, made, 'neither covers nor folders are left')
})

test("the user's own pictures are checked, cut and thrown away again", async t => {
  const { base, folder, covers, records, session, sizeOf } = await open(t)
  const picture = join(base, 'large.png')
  await command(ffmpeg, ['-v', 'error', '-f', 'lavfi', '-i', 'testsrc=s=4000x3000', '-frames:v', '1', picture])
  const id = await covers.importCover('w', picture)
  assert.deepEqual(await sizeOf(id), [2400, 1800])
  assert.deepEqual(await sizeOf(await covers.importCover('w', picture, 'portrait')), [900, 1200])
  await assert.rejects(covers.importBytes('w', Buffer.alloc(11)), { message: '请选择 20 MB 以内的封面图片' })
  await assert.rejects(covers.importBytes('w', Buffer.alloc(5000)), { message: '封面或视频不可读取，请重新选择' })

  const area = { x: 0.25, y: 0, width: 0.5625, height: 1 }
  assert.deepEqual(await sizeOf(await covers.cropCover('w', id, 'portrait', area)), [900, 1200])
  const cropping = assert.rejects(covers.cropCover('w', id, 'portrait', area), { message: '封面处理已取消' })
  assert.deepEqual(await covers.discardCover('w', id), { removed: true })
  await cropping
  assert.equal(existsSync(records.coverFile(id)), false)

  session.used = await covers.importCover('w', picture)
  assert.deepEqual(await covers.discardCover('w', session.used), { removed: false })
  const other = await covers.importCover('w', picture)
  assert.deepEqual(await new PublishCovers(records).discardCover('w', other), { removed: false }, 'from another run')
  copyFileSync(picture, join(base, 'copy'))
  renameSync(join(base, 'copy'), records.coverFile(other))
  await assert.rejects(covers.discardCover('w', other), { message: '封面文件已变化，已保留文件，请重新选择' })
  assert.ok(readdirSync(folder).every(name => name.endsWith('.jpg')))
})

test('what is cut out has the shape of a cover', () => {
  const picture = { width: 1000, height: 1000 }
  const cut = (width: number, x = 0) => croppedPixels(picture, 'portrait', { x, y: 0, width, height: 1 })
  assert.deepEqual(cut(0.75, 0.25000005), { x: 250, y: 0, width: 750, height: 1000 })
  assert.throws(() => cut(0.76), { message: '裁剪区域太小或比例不符，请重新调整' })
  assert.throws(() => cut(0.75, 0.3), { message: '裁剪范围无效，请重新调整' })
})
