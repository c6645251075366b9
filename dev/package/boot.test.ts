import assert from 'node:assert/strict'
import { spawnSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { bundle } from './bundle.ts'

test('the packed application runs the programs that it starts, and nothing that is dropped on it', async t => {
  const folder = mkdtempSync(join(tmpdir(), '岚音 口播-'))
  t.after(() => rmSync(folder, { recursive: true }))
  mkdirSync(join(folder, 'build/desktop'), { recursive: true })
  const launch = `console.log('launch', process.env.LANYIN_APPLICATION)`
  writeFileSync(join(folder, 'build/desktop/launch.js'), launch)
  const keep = (files: object) => writeFileSync(join(folder, 'files.json'), JSON.stringify(files))
  const [boot, video, script] = ['boot.cjs', 'video.mp4', 'script.js'].map(name => join(folder, name))
  await bundle('boot.ts', boot!)
  writeFileSync(video!, '')
  writeFileSync(script!, 'console.log(process.env.LANYIN_APPLICATION, ...process.argv.slice(2))')
  const run = (env: object, ...args: string[]) => {
    const load = `require(${JSON.stringify(boot)})` // as the single executable does
    const options = { encoding: 'utf8', env: { ...process.env, PATH: '', ...env } } as const // without dialogs
    const { status, stdout, stderr } = spawnSync(process.execPath, ['-e', load, ...args], options)
    return status ? stderr.trim() : stdout.trim()
  }
  keep({ 'build/desktop/launch.js': launch.length, 'video.mp4': 0 })
  for (const dropped of [[], [video!], [script!, 'a']]) assert.equal(run({}, ...dropped), `launch ${folder}`)
  const own = { LANYIN_APPLICATION: folder }
  assert.equal(run(own, script!, 'a', 'b'), `${folder} a b`)
  assert.equal(run(own), `launch ${folder}`)

  for (const files of [{ 'video.mp4': 1 }, { 'node.dll': 1 }]) {
    keep(files)
    assert.equal(run({}), '请先完整解压安装包，再打开岚音口播')
  }
})
