import assert from 'node:assert/strict'
import { copyFileSync, mkdtempSync, readdirSync, readFileSync, rmSync, truncateSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import type { ProgressEvent } from '../../../shared/contract.ts'
import { command, ffmpeg, probe } from '../../base/media.ts'
import { Engine } from '../../tasks/engine.ts'
import { characters, importCharacters, importInto } from './presenter-import.ts'
import { openPresenter } from './presenter-video.ts'

const folder = mkdtempSync(join(tmpdir(), 'presenters-'))
after(() => rmSync(folder, { recursive: true, force: true }))

let libraries = 0
function open() {
  const events: ProgressEvent[] = []
  const engine = new Engine(join(folder, `library-${libraries++}`), { emit: event => events.push(event) })
  return { engine, events }
}

async function film(name: string, seconds: number, source = 'testsrc2=s=96x160:r=25'): Promise<string> {
  const file = join(folder, name)
  await command(ffmpeg, ['-y', '-v', 'error', '-f', 'lavfi', '-i', source, '-t', String(seconds), '-f', 'mp4', file])
  return file
}

test('a video is imported once, whatever its name, with a poster and a gentle voice', async () => {
  const { engine, events } = open()
  const file = await film('Anna.MOV', 2)
  const copy = join(folder, 'other.mp4')
  copyFileSync(file, copy)
  const [anna, ...others] = await importCharacters(engine, [join(folder, 'notes.mkv'), file, copy])
  assert.equal(others.length, 0)
  assert.deepEqual([anna!.name, anna!.fileName, anna!.voiceId], ['Anna', 'Anna.MOV', 'wenrou'])
  const { width, height } = await probe(engine.file(anna!.posterId))
  assert.deepEqual([width, height], [96, 160])
  assert.deepEqual(
    events.map(event => ('fileName' in event ? `${event.stage} ${event.fileName}` : '')),
    ['reading Anna.MOV', 'poster Anna.MOV', 'reading other.mp4'],
  )
  assert.deepEqual(new Engine(engine.root).state.characters, engine.state.characters)
})

test('what phones, cameras and browsers write is shown as it was filmed', async () => {
  const { engine } = open()
  const write = async (name: string, source: string, ...settings: string[]) => {
    const file = join(folder, name)
    await command(ffmpeg, ['-y', '-v', 'error', '-f', 'lavfi', '-i', source, '-t', '1.5', ...settings, file])
    return file
  }
  // The numbers of a forehead that is 184, 114, 93 in usual colours.
  const hlg = 'color=0x8D6953:s=96x160,scale=out_color_matrix=bt2020,format=yuv420p10le'
  const marks = ['-color_primaries', 'bt2020', '-color_trc', 'arib-std-b67', '-colorspace', 'bt2020nc']
  const wide = 'color=0xB8725D:s=120x90,scale=out_color_matrix=bt709,setsar=4/3,format=yuv420p'
  const files = {
    phone: await write('phone.MOV', hlg, ...marks),
    camera: await write('camera.mp4', wide, '-colorspace', 'bt709'),
    browser: await write('browser.webm', 'color=0xB8725D:s=96x160', '-live', '1'),
  }
  for (const [name, file] of Object.entries(files)) {
    const picked = await openPresenter(file)
    assert.match(picked.copy!, /^data:video.mp4;base64,.{1000}/)
    const [id] = await importInto(engine, [file], 'p')
    const { width, height, duration } = engine.state.characters.find(one => one.id === id)!
    assert.deepEqual([width, height], name === 'camera' ? [160, 90] : [96, 160])
    assert.ok(Math.abs(duration - 1.5) < 0.1 && Math.abs(picked.duration - 1.5) < 0.1)
    const pixel = ['-vf', 'scale=in_color_matrix=bt709,crop=1:1', '-frames:v', '1', '-pix_fmt', 'rgb24']
    const seen = join(folder, `${name}.rgb`)
    await command(ffmpeg, ['-y', '-v', 'error', '-i', engine.file(id), ...pixel, '-f', 'rawvideo', seen])
    const off = [...readFileSync(seen)].map((value, i) => Math.abs(value - [184, 114, 93][i]!))
    assert.ok(Math.max(...off) < 16, `${name}: ${off} off`)
  }
  await assert.rejects(openPresenter(await film('long.mp4', 31)), { message: '视频长 31 秒，人物视频需要 1–30 秒' })
})

test('two imports of one video at the same time make one presenter', async () => {
  const { engine } = open()
  const file = await film('twice.mp4', 1)
  await Promise.all([importCharacters(engine, [file]), importCharacters(engine, [file])])
  assert.equal(engine.state.characters.length, 1)
  assert.equal(readdirSync(join(engine.root, 'characters')).length, 1)
})

test('a presenter that was taken out of a project comes back to it with its file', async () => {
  const { engine } = open()
  const file = await film('again.webm', 1)
  const [id] = await importInto(engine, [file], 'p')
  engine.state.removedAppearances = { p: [id!, 'other'], q: [id!] }
  engine.state.characters[0]!.removed = true
  assert.deepEqual(characters(engine), [])
  assert.deepEqual(await importInto(engine, [file, join(folder, 'notes.mkv')], 'p'), [id])
  assert.deepEqual(engine.state.removedAppearances, { p: ['other'], q: [id] })
  assert.equal(characters(engine).length, 1)
})

test('a file that is no presenter stops the import and leaves nothing of itself', async () => {
  const { engine } = open()
  const good = await film('good.mp4', 30)
  const large = join(folder, 'large.mp4')
  copyFileSync(good, large)
  truncateSync(large, (100 << 20) + 1)
  const refused = [
    large,
    await film('long.mp4', 30.04),
    await film('short.mp4', 0.9),
    await film('sound.mp4', 2, 'sine'),
  ]
  for (const file of refused)
    await assert.rejects(importCharacters(engine, [good, file]), /mp4 不符合 1–30 秒人物参考视频要求$/)
  assert.deepEqual(
    engine.state.characters.map(({ name }) => name),
    ['good'],
  )

  const unsaved = open().engine
  Object.assign(unsaved, { save: () => Promise.reject(new Error('disk full')) })
  await assert.rejects(importCharacters(unsaved, [good]), { message: 'disk full' })
  assert.deepEqual([unsaved.state.characters, unsaved.state.files], [[], {}])
  assert.deepEqual(readdirSync(join(unsaved.root, 'characters')), [])
})
