import assert from 'node:assert/strict'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import test from 'node:test'
import { setTimeout as pause } from 'node:timers/promises'
import { ModelPack } from '../../../src/desktop/local/pack/pack.ts'
import { LocalRuntime } from '../../../src/desktop/local/runtime.ts'
import { networkOf } from './reach-store.ts'
import { freePort } from './runtime.ts'
import { startPackStore } from './store.ts'

test('the small pack is fetched from its store and its models start', async t => {
  const folder = mkdtempSync(join(tmpdir(), 'pack-'))
  const store = await startPackStore({ folder })
  const models = () => pack.models()
  const runtime = new LocalRuntime({
    models,
    card: () => undefined,
    logs: join(folder, 'logs'),
    port: await freePort(),
  })
  const pack = new ModelPack({
    system: {
      ...{ platform: 'win32', arch: 'x64', memory: 0, disk: 2 ** 40, simulated: true, fetch: networkOf(store) },
      run: undefined as never,
    },
    ...{ runtime, catalogue: store.catalogue, folder, defaultRoot: join(folder, 'root') },
    resourceDownload: async id => store.packages[id]!,
    assertMayPrepare() {},
  })
  t.after(async () => {
    await store.stop()
    rmSync(folder, { recursive: true })
  })
  pack.prepare()
  while (pack.snapshot().operation) await pause(50)
  assert.equal(pack.snapshot().bundle.message, '资源已就绪，可开始创作')
})
