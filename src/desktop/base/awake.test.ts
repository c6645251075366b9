import assert from 'node:assert/strict'
import { execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import { test } from 'node:test'
import { setTimeout as pause } from 'node:timers/promises'
import { until } from '../../../test/until.ts'

// A stopped process sees its clock go on, as every one does on Windows when the machine has slept.
test('a limit leaves out the time in which the machine slept', { skip: process.platform === 'win32' }, async () => {
  const program = `import { whenAwakeFor } from ${JSON.stringify(new URL('awake.ts', import.meta.url))}
    whenAwakeFor(2500, () => console.log('over'))
    process.kill(process.pid, 'SIGSTOP')`
  const child = spawn(process.execPath, ['--import', 'tsx', '--input-type=module', '-e', program])
  const state = () => execFileSync('ps', ['-o', 'stat=', '-p', String(child.pid)], { encoding: 'utf8' })
  await until('sleep', () => state().startsWith('T'), state)
  const begun = Date.now()
  await pause(3000)
  child.kill('SIGCONT')
  await once(child.stdout, 'data')
  assert.ok(Date.now() - begun > 4000)
})
