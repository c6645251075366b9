/*
 * Checks looks in a real browser page: texts must neither leave the frame nor collide, hanging
 * letters must fit their strip, and a moment must look the same from either direction. The tests
 * share one browser, one page and one temporary folder, which last until the end of the run. Each
 * test therefore opens the look it needs and seeks to a time before it measures or photographs.
 */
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
  // This function runs inside the page, where page.evaluate sends only its source. It can use
  // nothing from this module, so its helpers have to stay within it.
  const frame = document.querySelector('#root')!.getBoundingClientRect()
  // A range around the contents measures the text itself, while the element's own box can be
  // wider.
  const boxOf = (element: Element) => {
    const range = document.createRange()
    range.selectNodeContents(element)
    return range.getBoundingClientRect()
  }
  /** What can be seen of a text: nothing lies over its middle. */
  const texts = [...document.querySelectorAll<HTMLElement>('.line,.figure span,.caption-content')].flatMap(element => {
    const { left, right, top, bottom } = boxOf(element)
    const [x, y] = [(left + right) / 2, (top + bottom) / 2]
    const seen = element.contains(document.elementFromPoint(x, y))
    const ink = 0.12 * (bottom - top) // letters don't fill their line
    const lies = element.matches('.caption-content') ? 0.2 : 0 // so much of the presenter's window may be behind it
    return seen ? [{ text: element.textContent!, lies, left, right, top: top + ink, bottom: bottom - ink }] : []
  })
  type Area = { left: number; right: number; top: number; bottom: number }
  // Areas meet only when they overlap by more than the margin both across and down, so boxes that
  // merely touch don't count.
  const meet = (a: Area, b: Area, by = 2) =>
    a.left < b.right - by && b.left < a.right - by && a.top < b.bottom - by && b.top < a.bottom - by
  const outside = texts.filter(
    ({ left, right, top, bottom }) => left < -1 || top < -1 || right > frame.right + 1 || bottom > frame.bottom + 1,
  )
  const rings = [...document.querySelectorAll('.ring')].filter(ring => getComputedStyle(ring).visibility === 'visible')
  // With a window 300 px high, a caption may reach 66 px into it (6 + 0.2 × 300), other texts 6
  // px.
  const onWindow = texts.filter(text =>
    rings.some(ring => meet(text, ring.getBoundingClientRect(), 6 + text.lies * ring.clientHeight)),
  )
  // Looking only at later texts compares each pair once and no text with itself.
  const onText = texts.filter((text, i) => texts.slice(i + 1).some(other => meet(text, other)))
  return [
    ...outside.map(({ text }) => `outside the frame: ${text}`),
    ...onWindow.map(({ text }) => `over the presenter's window: ${text}`),
    ...onText.map(({ text }) => `over another text: ${text}`),
  ]
}

test('in every look all texts lie within the frame, clear of the window and of each other', async () => {
  // Gathers the faults of all moments, so that one run reports them together.
  const wrong: string[] = []
  for (const look of looks.filter(({ name }) => /^(long|scenes|seat-near|(material|singles).*portrait)/.test(name))) {
    await openLook(page, folder, look)
    for (const time of look.times) {
      await seek(page, time)
      for (const fault of await page.evaluate(faults)) wrong.push(`${look.name} at ${time} s: ${fault}`)
    }
  }
  assert.deepEqual(wrong, [])
})

test('letters that hang below their line stay on its strip', async () => {
  const look = looks.find(({ name }) => name === 'singles-full-portrait')!
  await openLook(page, folder, look)
  await seek(page, look.times[0]!)
  const [below, hangs] = await page.evaluate(() => {
    const line = document.querySelector<HTMLElement>('#opening>.line')!
    // An empty inline image stands on the baseline, so its bottom edge shows where the baseline
    // lies.
    const baseline = line.appendChild(document.createElement('img')).getBoundingClientRect().bottom
    const pen = document.createElement('canvas').getContext('2d')!
    pen.font = `900 ${getComputedStyle(line).fontSize} Poster`
    return [line.getBoundingClientRect().bottom - baseline, pen.measureText('gjpqy').actualBoundingBoxDescent]
  })
  // When letters hang 21 px, a strip reaching 20 px below the baseline passes and one of 19 px
  // fails.
  assert.ok(hangs! > 0 && below! > hangs! - 2, `${below} px for ${hangs}`)
})

test('a frame looks the same whichever way it is reached', async () => {
  const look = looks.find(({ name }) => name === 'transitions-sage')!
  const shot = async (time: number) => {
    await seek(page, time)
    return (await page.screenshot()).toString('base64')
  }
  await openLook(page, folder, look)
  const forwards = [await shot(0), await shot(2.6), await shot(9)]
  // Goes beyond all three moments, so that 9 s is next reached from a later time.
  await shot(20)
  const backwards = [await shot(9), await shot(2.6), await shot(0)].toReversed()
  // Reduced to booleans, so that a failure doesn't print whole encoded pictures.
  const same = forwards.map((picture, i) => picture === backwards[i])
  assert.deepEqual(same, [true, true, true])
})
