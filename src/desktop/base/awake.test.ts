import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { test } from 'node:test'
import { setTimeout as pause } from 'node:timers/promises'

// A stopped process sees its clock go on, as every one does on Windows when the machine has slept.
test('a limit leaves out the time in which the machine slept', { skip: process.platform === 'win32' }, async () => {
  const program = `import { whenAwakeFor } from ${JSON.stringify(import.meta.resolve('./awake.ts'))}
    console.log('begun')
    whenAwakeFor(2500, () => console.log('over'))`
  const child = spawn(process.execPath, ['--import', 'tsx', '--input-type=module', '-e', program])
  await once(child.stdout, 'data')
  const begun = Date.now()
  child.kill('SIGSTOP')
  await pause(3000)
  child.kill('SIGCONT')
  await once(child.stdout, 'data')
  assert.ok(Date.now() - begun > 4000)
})
