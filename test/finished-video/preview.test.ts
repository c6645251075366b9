import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Frame, Page } from 'playwright-core'
import { createDefaultVisualElements, type VisualElementSelection } from '../../src/shared/video/visual-elements.ts'
import { startApplication } from '../window/application.ts'
import { openWithTalk } from './talk.ts'

/** Shows a preview as the page does, and waits for its first picture. */
async function show(page: Page, html: string): Promise<Frame> {
  await page.evaluate(srcdoc => {
    document.querySelector('#tried')?.remove()
    const frame = Object.assign(document.createElement('iframe'), { id: 'tried', srcdoc })
    frame.setAttribute('sandbox', 'allow-scripts')
    frame.style.cssText = 'position:fixed;inset:0;border:0;width:300px;height:400px'
    document.body.append(frame)
  }, html)
  const frame = await (await page.waitForSelector('#tried')).contentFrame()
  await frame!.waitForFunction(() => (document.querySelector('video')?.readyState ?? 0) >= 2)
  return frame!
}

const plays = (frame: Frame) => frame.waitForFunction(() => (document.querySelector('video')?.currentTime ?? 0) > 0.5)

test('previews play in the window, out of reach of the page', async t => {
  const { folder, server, own, mainId, close } = await openWithTalk(t)
  await close()
  const { page, quit, ended } = (await startApplication({ folder, server }))!
  try {
    await tryOut(page, { ...own, mainId })
  } finally {
    await quit()
    await ended
  }
})

async function tryOut(page: Page, talk: { projectId: string; creationId: string; mainId: string }): Promise<void> {
  const visualElements = createDefaultVisualElements()
  const usual = { ...talk, style: 'elements', subtitlePreset: 'clean', musicId: 'quiet-water' }
  const previewOf = (elements: VisualElementSelection) =>
    page.evaluate(request => creatorHost!.previewStyle(request), { ...usual, visualElements: elements })
  const { html } = await previewOf({ ...visualElements, motionMode: 'fixed' })
  const style = await show(page, html!)
  const seen = await style.evaluate(() => {
    const { right, bottom } = document.getElementById('root')!.getBoundingClientRect()
    return right <= innerWidth + 0.5 && bottom <= innerHeight + 0.5 && document.querySelector('video')!.paused
  })
  assert.ok(seen, 'the whole picture is there, at rest')
  await style.evaluate(() => document.getElementById('preview-play')!.click())
  await plays(style)
  assert.equal(await style.textContent('#preview-play'), '暂停')

  const request = { ...talk, visualElements, key: 'motion', value: 'typewriter' }
  const option = await page.evaluate(asked => creatorHost!.previewOption(asked), request)
  const sample = await show(page, (option as { html: string }).html)
  await plays(sample)
  const apart = () => {
    try {
      return !parent.document
    } catch {
      return [...document.querySelectorAll<HTMLMediaElement>('video,audio')].every(({ muted }) => muted)
    }
  }
  assert.equal(await sample.evaluate(apart), true)
}
