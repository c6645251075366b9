import assert from 'node:assert/strict'
import { test } from 'node:test'
import { hash } from '../../../src/desktop/base/digest.ts'
import { until } from '../../../test/until.ts'
import { musicModel, styleFor } from './music.ts'

async function ask(method: string, path: string, content: object = {}): Promise<Buffer> {
  const body = Buffer.from(JSON.stringify(content))
  return (await musicModel.answer({ method, path, contentType: 'application/json', body })).body
}

test('a piece is as long as it was ordered, heard to its end, and told with its digest', async () => {
  const order = { mode: 'instrumental', prompt: '纯音乐。温暖的轻音乐，钢琴，舒缓', lyrics: '', duration: 30 }
  const { id } = JSON.parse((await ask('POST', '/music/tasks', order)).toString())
  const job = await until('the piece', async () => {
    const { status, result } = JSON.parse((await ask('GET', `/music/tasks/${id}`)).toString())
    assert.notEqual(status, 'failed')
    return status === 'succeeded' ? { result } : undefined
  })
  const sound = await ask('GET', `/music/tasks/${id}/audio`)
  assert.equal(job.result.instrumental_processing.output_sha256, hash(sound))
  assert.equal(sound.toString('latin1', 0, 4), 'RIFF')
  const seconds = (sound.length - 44) / (44100 * 4)
  assert.equal(seconds, 30)
  const loudest = (from: number, to: number) => {
    let peak = 0
    for (let at = Math.round(from * 44100) * 4 + 44; at < Math.round(to * 44100) * 4 + 44; at += 4)
      peak = Math.max(peak, Math.abs(sound.readInt16LE(at)))
    return peak
  }
  for (let from = 0; from < 27; from += 3) assert.ok(loudest(from, from + 3) > 2000, `silence after ${from} s`)
  assert.ok(loudest(29.95, 30) < 500, 'it ends without a cut')
})

test('what is asked for decides how it is played', () => {
  const [slow, quick] = [styleFor('国风，民族乐器，舒缓'), styleFor('活力，流行，吉他，轻快')]
  assert.deepEqual([slow.lead, quick.chords], ['zither', 'guitar'])
  assert.ok(slow.tempo < quick.tempo - 40)
})
