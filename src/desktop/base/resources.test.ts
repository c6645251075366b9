import assert from 'node:assert/strict'
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { hash } from './digest.ts'
import { catalog, isIntact, presenterManifest, shipped, soundEffects, voiceReferences } from './resources.ts'

test('every shipped file is the one that its list names', async () => {
  const { voices, music } = catalog()
  const files: [string, string][] = [
    ...voices.flatMap(({ referenceFile, referenceSha256, previewFile, previewSha256 }): [string, string][] =>
      referenceFile
        ? [
            [shipped('vocaret-voices', referenceFile), referenceSha256!],
            [shipped('vocaret-voices', previewFile!), previewSha256!],
          ]
        : [],
    ),
    ...music.map(({ id, sha256 }): [string, string] => [shipped('bgm', `${id}.mp3`), sha256]),
    ...soundEffects().map(({ file, sha256 }): [string, string] => [shipped('sfx', file), sha256]),
    ...voiceReferences().voices.map(({ file, sha256 }): [string, string] => [
      shipped('voice-references', file),
      sha256,
    ]),
    ...presenterManifest().characters.map(({ file, sha256 }): [string, string] => [
      shipped('characters', file),
      sha256,
    ]),
  ]
  for (const [file, sha256] of files) assert.ok(await isIntact(file, sha256), file)
  const recorded = new Set(voiceReferences().voices.map(voice => voice.id))
  assert.deepEqual(
    voices.filter(voice => !voice.referenceFile && !recorded.has(voice.id)),
    [],
    'voices that nobody can hear before choosing them',
  )
})

test('a file that changes after it was checked is noticed', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'resources-'))
  try {
    const file = join(folder, 'sound.mp3')
    await writeFile(file, 'one')
    assert.ok(await isIntact(file, hash('one'), 3))
    assert.ok(!(await isIntact(file, hash('one'), 4)))
    await writeFile(file, 'other')
    assert.ok(!(await isIntact(file, hash('one'))))
  } finally {
    await rm(folder, { recursive: true })
  }
})
