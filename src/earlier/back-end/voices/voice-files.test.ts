/*
 * Checks voice recordings and previews against manifests written into temporary folders, with
 * silent WAVE files built in memory. Each case starts from an installation that is accepted and
 * changes one thing, so a refusal can be traced to that change. The last test needs no files and
 * covers the list of voices offered from a reported catalogue.
 */
import assert from 'node:assert/strict'
import { mkdtempSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { hash } from '../../../desktop/base/digest.ts'
import { publicCatalog } from '../../shared/bailian-voices.ts'
import { available, reference, waveSeconds } from './preset-voice-references.ts'
import { resolveVoicePreview, verifiedPreset, voicePreviewPhrase } from './voice-previews.ts'

function folder(t: TestContext): string {
  const made = mkdtempSync(join(tmpdir(), 'voices-'))
  t.after(() => rmSync(made, { recursive: true, force: true }))
  return made
}

/** A silent recording; `fields` replaces the parts of its format. */
function wave(samples: number, { rate = 16_000, channels = 1 } = {}): Buffer {
  const header = Buffer.alloc(44)
  // The four dots hold the place of the length, which the next line writes over them.
  header.write('RIFF....WAVEfmt ')
  // The length leaves out the first eight bytes: 160,000 samples give 320,036 in a buffer of
  // 320,044 bytes.
  header.writeUInt32LE(36 + samples * 2, 4)
  header.writeUInt32LE(16, 16)
  header.writeUInt16LE(1, 20)
  header.writeUInt16LE(channels, 22)
  header.writeUInt32LE(rate, 24)
  header.writeUInt32LE(rate * 2, 28)
  header.writeUInt16LE(2, 32)
  header.writeUInt16LE(16, 34)
  header.write('data', 36)
  header.writeUInt32LE(samples * 2, 40)
  return Buffer.concat([header, Buffer.alloc(samples * 2)])
}

test('a reference recording is taken only in the one form that the service reads', async t => {
  const root = folder(t)
  const id = 'Male_Narrator'
  // Size and hash are computed from the content given, so the manifest always matches the file and
  // a refusal must come from the sound's form or its duration.
  const install = (content: Buffer, duration: number) => {
    const file = `${hash(id)}.wav`
    writeFileSync(join(root, file), content)
    const row = { id, file, bytes: content.length, sha256: hash(content), duration }
    writeFileSync(join(root, 'manifest.json'), JSON.stringify({ version: 1, voices: [row] }))
  }
  // 160,000 samples at 16,000 per second last 10 seconds, the upper limit. The listed 9.995
  // differs by 0.005, within the tolerance of 0.01.
  const good = wave(160_000)
  install(good, 9.995)
  assert.equal(await reference(id, root), good.toString('base64'))
  await assert.rejects(reference('Hu_Tao', root), { message: '内置音色无效，请重新选择' })

  // In order: 10.02 seconds is too long, 9.98 is 0.02 away from the real length, two channels, a
  // different rate, and two trailing bytes that the length in the header does not cover.
  const refused: [content: Buffer, duration: number][] = [
    [wave(160_320), 10],
    [wave(160_000), 9.98],
    [wave(160_000, { channels: 2 }), 10],
    [wave(160_000, { rate: 24_000 }), 10],
    [Buffer.concat([wave(160_000), Buffer.alloc(2)]), 10],
  ]
  for (const [content, duration] of refused) {
    install(content, duration)
    assert.equal(await available(id, root), false)
  }
  // One byte less contradicts the length in the header. The strict comparison treats NaN as equal
  // to itself, so this works.
  assert.equal(waveSeconds(good.subarray(0, -1)), Number.NaN)
})

test('a preview is played only as the file that was installed', async t => {
  const root = folder(t)
  const content = wave(16_000)
  const file = `${hash(content)}.wav`
  const list = (change: object = {}) => {
    const voice = { id: 'Wang_Ye', file, bytes: content.length, sha256: hash(content) }
    writeFileSync(
      join(root, 'manifest.json'),
      JSON.stringify({ phrase: voicePreviewPhrase, voices: [voice], ...change }),
    )
  }
  const preview = () => resolveVoicePreview('Wang_Ye', { presetDirectory: root })
  await assert.rejects(preview(), /试听文件未安装/)
  list()
  // The manifest is in place but the file it lists is not, which gives another message than a
  // missing manifest.
  await assert.rejects(preview(), /丢失或已变更/)
  writeFileSync(join(root, file), content)
  assert.equal(await preview(), join(root, file))
  await assert.rejects(verifiedPreset(root, 'Hu_Tao'), /此音色未安装本地试听音频/)
  // A different phrase makes the whole manifest invalid, although its entry for the voice is
  // unchanged.
  list({ phrase: '你好' })
  await assert.rejects(preview(), /试听清单无效/)
  list()
  renameSync(join(root, file), join(root, 'elsewhere'))
  // The link leads to the same bytes, so size and hash would agree; it is refused for being a
  // link.
  symlinkSync(join(root, 'elsewhere'), join(root, file), 'junction')
  await assert.rejects(preview(), /丢失或已变更/)

  // Among these are a path separator, a `user-` prefix without a UUID behind it, and a control
  // character.
  const unsafe = ['../x', 'user-1', 'a\n', '']
  for (const id of unsafe) await assert.rejects(resolveVoicePreview(id, { presetDirectory: root }), /音色试听标识无效/)
})

test('only known voices of a reported catalogue are offered, each once', () => {
  // One known voice appears twice and one is unknown, so a single name must remain.
  const voices = ['bailian-Cherry', 'bailian-Other', 'bailian-Cherry'].map(id => ({ id }))
  const report = { provider: 'BAILIAN_QWEN_TTS', max_characters: 600, voices }
  const { voices: offered, supportsReference } = publicCatalog(report)
  assert.deepEqual([offered.map(({ name }) => name), supportsReference], [['芊悦'], false])
  assert.equal(publicCatalog({ ...report, max_characters: 500 }).provider, 'UNAVAILABLE')
  assert.equal(publicCatalog({ provider: 'OTHER' }).provider, 'LEGACY')
})
