import assert from 'node:assert/strict'
import { readFileSync } from 'node:fs'
import { test } from 'node:test'
import { createCanvas, GlobalFonts } from '@napi-rs/canvas'
import { posterFont } from '../composition/document.ts'
import { RenderHost } from '../render-host.ts'
import { childHTML } from './frame-document.ts'
import { posterFor } from './letters.ts'

const WORDS = '到手337元 Ctrl+E，é'

test('a face with the letters of a text draws them like the whole one', async () => {
  const whole = readFileSync(posterFont.file)
  const own = Buffer.from((await posterFor(WORDS)).split(',')[1]!, 'base64')
  assert.ok(own.length < 20_000, `${own.length}`)
  for (const [name, font] of Object.entries({ whole, own })) GlobalFonts.register(font, name)
  const drawn = (letter: string, name: string) => {
    const pen = createCanvas(80, 80).getContext('2d')
    pen.font = `60px ${name}`
    pen.fillText(letter, 0, 60)
    const ink = pen.getImageData(0, 0, 80, 80).data.reduce((sum, value) => sum + value, 0)
    return { width: pen.measureText(letter).width, ink }
  }
  for (const letter of WORDS) {
    const [first, second] = [drawn(letter, 'whole'), drawn(letter, 'own')]
    assert.equal(second.width, first.width)
    assert.ok(Math.abs(second.ink - first.ink) <= 0.04 * first.ink, letter) // edges are softened by the whole font's measure
  }
})

test("graphics are written in the application's own large type, whatever their style names", async t => {
  const host = await RenderHost.start()
  t.after(() => host.end())
  const page = await host.blank()
  const styles = ['', 'font-family:monospace', 'font:400 100px serif']
  const html = styles.map(style => `<span style="font-size:100px;${style}">337</span>`).join('<br>')
  const artwork = { version: 1, concept: '', html, css: '', js: '', assetIds: [] } as const
  const settings = { width: 720, height: 1280 } as Parameters<typeof childHTML>[1]
  const widths = await page.run(
    async source => {
      document.write(source)
      await document.fonts.load('900 1px Poster')
      return [...document.querySelectorAll('span')].map(text => Math.round(text.getBoundingClientRect().width))
    },
    await childHTML({ ...artwork, assetIds: [] }, settings),
  )
  const pen = createCanvas(1, 1).getContext('2d')
  GlobalFonts.registerFromPath(posterFont.file, 'Poster')
  pen.font = '100px Poster'
  assert.deepEqual(widths, Array(3).fill(Math.round(pen.measureText('337').width)))
})
