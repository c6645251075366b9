import assert from 'node:assert/strict'
import { spawnSync } from 'node:child_process'
import { copyFileSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'

test("the packed application runs its own programs, and isn't kept from starting by a file that is dropped on it", t => {
  const folder = mkdtempSync(join(tmpdir(), '岚音 口播-'))
  t.after(() => rmSync(folder, { recursive: true }))
  const programs = join(folder, 'build/desktop')
  mkdirSync(programs, { recursive: true })
  for (const name of ['launch', 'local-tts'])
    writeFileSync(join(programs, `${name}.js`), `console.log('${name}', process.argv.slice(2).join())`)
  const [boot, video, script] = ['boot.cjs', 'video.mp4', 'download.js'].map(name => join(folder, name)) as [
    string,
    string,
    string,
  ]
  copyFileSync(join(import.meta.dirname, 'boot.cjs'), boot)
  writeFileSync(video, '')
  writeFileSync(script, "console.log('foreign')")
  const run = (...args: string[]) => {
    const load = `require(${JSON.stringify(boot)})` // as the single executable does
    return spawnSync(process.execPath, ['-e', load, ...args], { encoding: 'utf8' }).stdout.trim()
  }
  assert.equal(run(), 'launch')
  assert.equal(run(video), 'launch')
  assert.equal(run(script), 'launch')
  assert.equal(run(join(programs, 'local-tts.js'), 'a', 'b'), 'local-tts a,b')
})
