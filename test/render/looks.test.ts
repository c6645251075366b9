import assert from 'node:assert/strict'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { MATERIALS } from '../../dev/look-media.ts'
import { looks } from '../../dev/look-samples.ts'
import { compositionHTML } from '../../src/desktop/render/composition/render-composition.ts'
import { composed } from '../../src/desktop/render/renderer/composed-frames.ts'
import { openDocument, startHost } from '../../src/desktop/render/renderer/open-document.ts'
import { presets } from '../../src/shared/video/subtitle-styles.ts'
import { FPS, sampleFolder } from './sample.ts'

const KINDS = /^(classic-product|scenes-circle|material-scenes-full|singles-circle)-portrait|^motion-(line|focus|iris)/

test('every kind of look is rendered the quick way', async t => {
  const dir = sampleFolder(t, { seconds: 1 })
  const programs = new AbortController()
  const host = await startHost('software')
  t.after(() => {
    programs.abort()
    return host.end()
  })
  for (const { name, plan, width, height, preset, materials = [] } of looks) {
    if (!KINDS.test(name)) continue
    const html = await compositionHTML({ plan, width, height, preset: presets.find(({ id }) => id === preset) })
    const picture = (_: string, index: string) => ` src="${MATERIALS[materials[Number(index)] ?? 'screen']}"`
    writeFileSync(join(dir, 'index.html'), html.replace(/ src="insert-(\d+)\.png"/g, picture))
    await t.test(name, async () => {
      const { play, pages, projector } = await openDocument(host, { dir, fps: FPS, workers: 1 }, programs.signal)
      await composed(play, pages, projector, () => assert.fail('no look has artwork'))
      for (const page of pages) page.close()
    })
  }
})
