import assert from 'node:assert/strict'
import { copyFileSync, mkdtempSync, readdirSync, rmSync, truncateSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import type { ProgressEvent } from '../../../shared/contract.ts'
import { command, ffmpeg, probe } from '../../base/media.ts'
import { Engine } from '../../tasks/engine.ts'
import { importCharacters, importInto } from './presenter-import.ts'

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
  assert.deepEqual(await importInto(engine, [file, join(folder, 'notes.mkv')], 'p'), [id])
  assert.deepEqual(engine.state.removedAppearances, { p: ['other'], q: [id] })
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
