import assert from 'node:assert/strict'
import { spawnSync } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { until } from '../../../test/until.ts'
import { runProgram } from './programs.ts'

test('a program ends with the application', { skip: process.platform === 'win32' }, async t => {
  const folder = mkdtempSync(join(tmpdir(), 'programs-'))
  t.after(() => rmSync(folder, { recursive: true }))
  const log = join(folder, 'log')
  const program = `
    const tell = text => require('node:fs').appendFileSync('${log}', text)
    process.on('SIGTERM', () => process.exit(tell(' ended')))
    setInterval(() => {}, 1000)
    tell('runs')`
  const application = `
    import { existsSync } from 'node:fs'
    import { runProgram } from '${new URL('programs.ts', import.meta.url)}'
    runProgram(process.execPath, ['-e', ${JSON.stringify(program)}])
    setInterval(() => existsSync('${log}') && process.exit(), 20)`
  const { stderr } = spawnSync(process.execPath, ['--import', 'tsx', '--input-type=module', '-e', application])
  assert.equal(String(stderr), '')
  await until('the end of the program', () => readFileSync(log, 'utf8') === 'runs ended')
})

test('a program is over at its limit, though what it started keeps its output open', async () => {
  const begun = performance.now()
  spawnSync(process.execPath, ['-e', ''])
  const timeout = 10 * (performance.now() - begun) // a busy machine takes long to start one
  const other = `spawn(process.execPath, ['-e', 'setTimeout(() => {}, 5000)'], { detached: true, stdio: 'inherit' })`
  const run = (rest: string) =>
    runProgram(process.execPath, ['-e', `console.log('said'); child_process.${other}.unref(); ${rest}`], { timeout })
  const [ended] = await Promise.all([
    run(''),
    assert.rejects(run('setInterval(() => {}, 1000)'), { definitive: false }),
  ])
  assert.equal(ended.stdout, 'said\n')
})
