import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import type { Frame, Page } from 'playwright-core'
import { hostOf } from '../dev/host.ts'
import { openBrowser } from '../dev/look-page.ts'
import { startServices } from '../dev/stand-ins/account/start.ts'
import { DEMO_USER } from '../dev/stand-ins/account/store.ts'
import { writeScript } from '../dev/stand-ins/models/language/script.ts'
import { pictures } from '../dev/stand-ins/models/talk.ts'
import { openBackEnd } from '../src/desktop/application.ts'
import { command, ffmpeg, probe } from '../src/desktop/base/media.ts'
import { shipped } from '../src/desktop/base/resources.ts'
import { callOf } from '../src/desktop/browser/connection.ts'
import type { Dialogs } from '../src/desktop/window/dialogs.ts'
import { writingLengths } from '../src/shared/creation/writing-request.ts'
import type { RenderConfig } from '../src/shared/video/render-config.ts'
import { createDefaultVisualElements } from '../src/shared/video/visual-elements.ts'
import { startApplication } from '../test/window/application.ts'

const LIMIT = 1500 // milliseconds
const ROUNDS = 5

/** Runs in the document: when its first picture stands on the screen. */
const shown = () =>
  new Promise<void>(resolve => {
    const look = () => {
      if (document.querySelector('video')!.readyState < 2) setTimeout(look, 5)
      else requestAnimationFrame(() => requestAnimationFrame(() => resolve()))
    }
    look()
  })

/** A library with a talk of a minute in full size. */
async function prepare(folder: string, server: string): Promise<RenderConfig> {
  pictures.small = true // the video is exchanged for a large one
  const dialogs = {} as Dialogs
  const { engine, operations, close } = await openBackEnd({ folder, server, dialogs, url: id => id })
  const host = hostOf(operations)
  await host.accountLogin({ username: DEMO_USER.email, password: DEMO_USER.password })
  const own = { projectId: 'p', creationId: 'c' }
  const { characters } = await host.resources(JSON.stringify({ projects: [{ id: 'p', name: '工程' }], works: [] }))
  const text = writeScript({ direction: '手冲咖啡', ...writingLengths[60]! })
  const speech = await host.speech({ ...own, text, voiceId: characters[0]!.voiceId })
  const { id: mainId } = await host.talk({ ...own, speechId: speech.id, characterId: characters[0]!.id })
  const talk = engine.find('talk', mainId)!
  const file = engine.file(talk.outputId)
  const sources = ['-stream_loop', '-1', '-i', shipped('characters', 'ruoxi.mp4'), '-i', engine.file(speech.outputId)]
  const streams = ['-map', '0:v', '-map', '1:a', '-c:v', 'copy', '-shortest', '-movflags', '+faststart']
  await command(ffmpeg, ['-v', 'error', '-y', ...sources, ...streams, file])
  talk.media = await probe(file)
  await close()
  // With graphics made for the narration, a rendered clip would come in the place of the live preview.
  const visualElements = { ...createDefaultVisualElements(), motionMode: 'fixed' as const }
  const look = { style: 'elements', visualElements, subtitlePreset: 'clean' }
  return { ...own, mainId, ...look, musicId: 'quiet-water', soundMode: 'light' }
}

/** From the page's call to the first picture of the preview, in milliseconds. */
async function live(page: Page, config: RenderConfig): Promise<{ time: number; html: string }> {
  const started = performance.now()
  const html = await page.evaluate(async request => {
    const { html: srcdoc = '' } = await creatorHost!.previewStyle(request)
    document.querySelector('#tried')?.remove()
    const frame = Object.assign(document.createElement('iframe'), { id: 'tried', srcdoc })
    frame.setAttribute('sandbox', 'allow-scripts')
    frame.style.cssText = 'position:fixed;inset:0;width:432px;height:768px'
    document.body.append(frame)
    return srcdoc
  }, config)
  const frame = (await (await page.waitForSelector('#tried')).contentFrame()) as Frame
  await frame.waitForFunction(() => document.querySelector('video'))
  await frame.evaluate(callOf(shown))
  return { time: performance.now() - started, html }
}

/** The same document with everything that it loads in one folder. */
async function toDisk(html: string, origin: string, folder: string): Promise<string> {
  const sources = [...new Set([...html.matchAll(/ src="([^"]+)"/g)].map(([, source]) => source!))]
  let text = html
  for (const [i, source] of sources.entries()) {
    const name = `${i}${source.endsWith('.js') || source.includes('style-preview') ? '.js' : ''}`
    writeFileSync(join(folder, name), Buffer.from(await (await fetch(new URL(source, origin))).arrayBuffer()))
    text = text.replaceAll(`src="${source}"`, `src="${name}"`)
  }
  const file = join(folder, 'preview.html')
  writeFileSync(file, text)
  return pathToFileURL(file).href
}

const median = (times: number[]): number => times.sort((a, b) => a - b)[times.length >> 1]!

/** The first picture of a live preview, against the same document opened from disk. */
export default async function preview(): Promise<string> {
  const folder = mkdtempSync(join(tmpdir(), 'bench-preview-'))
  const services = await startServices()
  const browser = await openBrowser()
  try {
    const config = await prepare(folder, services.origin)
    const { page, quit, ended } = (await startApplication({ folder, server: services.origin }))!
    const planned = await live(page, config)
    const times = { live: [] as number[], disk: [] as number[] }
    for (let round = 0; round < ROUNDS; round++) times.live.push((await live(page, config)).time)
    const url = await toDisk(planned.html, page.url(), folder)
    await quit()
    await ended
    const plain = await browser.newPage()
    for (let round = 0; round <= ROUNDS; round++) {
      const started = performance.now()
      await plain.goto(url, { waitUntil: 'commit' })
      await plain.waitForFunction(() => document.querySelector('video'))
      await plain.evaluate(callOf(shown))
      if (round) times.disk.push(performance.now() - started)
      await plain.goto('about:blank')
    }
    const [ours, reference] = [median(times.live), median(times.disk)]
    if (ours > LIMIT) process.exitCode = 1
    return (
      `a live preview of a one-minute talk shows its first picture after ${ours.toFixed(0)} ms, aim: at most ${LIMIT}; ` +
      `the same document from disk after ${reference.toFixed(0)} ms; planning included, ${planned.time.toFixed(0)} ms`
    )
  } finally {
    await browser.close()
    await services.stop()
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
  }
}
