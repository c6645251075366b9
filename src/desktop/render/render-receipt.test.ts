import assert from 'node:assert/strict'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import type { RenderRecord } from '../../shared/video/render-config.ts'
import { candidate, commit } from './render-receipt.ts'

test('only the video that the renderer finished is taken up again', async t => {
  const folder = mkdtempSync(join(tmpdir(), 'receipt-'))
  t.after(() => rmSync(folder, { recursive: true }))
  const [final, part] = [join(folder, 'a.mp4'), join(folder, 'a.part.mp4')]
  const files = [final, part]
  const task: Pick<RenderRecord, 'renderReceipt'> = {}
  const log = (text: string) => writeFileSync(join(folder, 'render.log'), text)

  writeFileSync(part, 'video')
  assert.equal(await candidate(task, folder, files), null)
  log('Render complete')
  assert.equal(await candidate(task, folder, files), null)
  log('artifact validated\nRender complete\n')
  assert.equal(await candidate(task, folder, files), part)

  let saved = 0
  await commit(task, part, async () => void saved++)
  assert.equal(saved, 1)
  assert.equal(task.renderReceipt?.bytes, 5)
  writeFileSync(final, 'other')
  assert.equal(await candidate(task, folder, files), part, 'the same size is not enough')
  writeFileSync(final, 'video')
  assert.equal(await candidate(task, folder, files), final)
  rmSync(final)
  mkdirSync(final)
  writeFileSync(part, 'changed')
  assert.equal(await candidate(task, folder, files), null, 'a receipt counts more than the log')
})
