import assert from 'node:assert/strict'
import { spawnSync } from 'node:child_process'
import { copyFileSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'

test('the packed application runs the programs that it starts, and nothing that is dropped on it', t => {
  const folder = mkdtempSync(join(tmpdir(), '岚音 口播-'))
  t.after(() => rmSync(folder, { recursive: true }))
  mkdirSync(join(folder, 'build/desktop'), { recursive: true })
  const launch = join(folder, 'build/desktop/launch.js')
  writeFileSync(launch, `console.log('launch', process.env.LANYIN_APPLICATION)`)
  const [boot, video, script] = ['boot.cjs', 'video.mp4', 'script.js'].map(name => join(folder, name))
  copyFileSync(join(import.meta.dirname, 'boot.cjs'), boot!)
  writeFileSync(video!, '')
  writeFileSync(script!, 'console.log(process.env.LANYIN_APPLICATION, ...process.argv.slice(2))')
  const run = (env: object, ...args: string[]) => {
    const load = `require(${JSON.stringify(boot)})` // as the single executable does
    const options = { encoding: 'utf8', env: { ...process.env, ...env } } as const
    return spawnSync(process.execPath, ['-e', load, ...args], options).stdout.trim()
  }
  for (const dropped of [[], [video!], [script!, 'a']]) assert.equal(run({}, ...dropped), `launch ${folder}`)
  const own = { LANYIN_APPLICATION: folder }
  assert.equal(run(own, script!, 'a', 'b'), `${folder} a b`)
  assert.equal(run(own), `launch ${folder}`)
})
