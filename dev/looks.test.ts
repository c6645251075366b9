import assert from 'node:assert/strict'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import type { Browser, Page } from 'playwright-core'
import { openBrowser, openLook, seek } from './look-page.ts'
import { looks } from './look-samples.ts'

const folder = mkdtempSync(join(tmpdir(), 'lanyin-looks-'))
let browser: Browser
let page: Page
before(async () => {
  browser = await openBrowser()
  page = await browser.newPage()
  // The test runner's compiler wraps functions in a helper that the page doesn't have.
  await page.addInitScript({ content: 'globalThis.__name = made => made' })
})
after(async () => {
  await browser.close()
  rmSync(folder, { recursive: true })
})

/** Measures the present moment with the fonts really used, and says what is wrong with it. */
function faults(): string[] {
  const found: string[] = []
  const shown = (selector: string) =>
    [...document.querySelectorAll<HTMLElement>(selector)].filter(element => {
      const style = getComputedStyle(element.closest('.clip')!)
      return style.visibility === 'visible' && Number(style.opacity) > 0.5
    })
  const within = (box: DOMRect, outer: DOMRect) =>
    box.left >= outer.left - 1 &&
    box.top >= outer.top - 1 &&
    box.right <= outer.right + 1 &&
    box.bottom <= outer.bottom + 1
  const frame = document.querySelector('#root')!.getBoundingClientRect()
  const texts = shown(
    '.caption-content,.story-heading,.story-item strong,.diagram-node strong,.headline-line,.figure,p,li',
  )
  for (const text of texts) {
    const holder = text.closest('.diagram-node,.story-item,.story-card,.graphic-card')
    const box = text.getBoundingClientRect()
    if (!within(box, frame)) found.push(`outside the frame: ${text.textContent}`)
    if (holder && !within(box, holder.getBoundingClientRect())) found.push(`outside its box: ${text.textContent}`)
  }
  for (const block of shown('.story-scene,.graphic'))
    if (block.scrollHeight > block.clientHeight + 1) found.push(`too high: ${block.textContent}`)
  const cards = shown('.story-card,.graphic-card,.panel')
  for (const caption of shown('.caption-content')) {
    const a = caption.getBoundingClientRect()
    const covered = cards.some(card => {
      const b = card.getBoundingClientRect()
      return a.left < b.right && b.left < a.right && a.top < b.bottom - 1 && b.top < a.bottom
    })
    if (covered) found.push(`a card under the subtitle ${caption.textContent}`)
  }
  return found
}

test('in every look all texts lie within their boxes and clear of the subtitles', async () => {
  const wrong: string[] = []
  for (const look of looks.filter(({ name }) => /^(long|scenes|(material|singles).*portrait)/.test(name))) {
    await openLook(page, folder, look)
    for (const time of look.times) {
      await seek(page, time)
      for (const fault of await page.evaluate(faults)) wrong.push(`${look.name} at ${time} s: ${fault}`)
    }
  }
  assert.deepEqual(wrong, [])
})

test('a frame looks the same whichever way it is reached', async () => {
  const look = looks.find(({ name }) => name === 'transitions-sage')!
  const shot = async (time: number) => {
    await seek(page, time)
    return (await page.screenshot()).toString('base64')
  }
  await openLook(page, folder, look)
  const forwards = [await shot(0), await shot(2.4), await shot(9)]
  await shot(20)
  const backwards = [await shot(9), await shot(2.4), await shot(0)].toReversed()
  const same = forwards.map((picture, i) => picture === backwards[i])
  assert.deepEqual(same, [true, true, true])
})
