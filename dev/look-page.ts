import { copyFileSync, mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { type Browser, chromium, type Page } from 'playwright-core'
import { findHeadlessBrowser } from '../src/desktop/browser/find-browser.ts'
import { animationLibrary, posterFont } from '../src/desktop/render/composition/document.ts'
import { compositionHTML } from '../src/desktop/render/composition/render-composition.ts'
import { presets } from '../src/shared/video/subtitle-styles.ts'
import { PATIENCE } from '../test/until.ts'
import { MATERIALS, talkPicture } from './look-media.ts'
import type { Look } from './look-samples.ts'

// The documents of sample plans in a browser, with pictures in place of their media.

export async function openBrowser(): Promise<Browser> {
  const browser = await chromium.launch({ executablePath: findHeadlessBrowser(), timeout: PATIENCE })
  browser.on('context', context => context.setDefaultTimeout(PATIENCE))
  return browser
}

export async function openLook(page: Page, folder: string, look: Look): Promise<void> {
  const { name, plan, width, height, preset, head, materials = [] } = look
  mkdirSync(folder, { recursive: true })
  for (const { file, name } of [animationLibrary, posterFont]) copyFileSync(file, join(folder, name))
  const composed = await compositionHTML({ plan, width, height, preset: presets.find(({ id }) => id === preset), head })
  const html = composed
    .replace(/ src="main\.mp4"/, ` poster="${talkPicture(folder, look)}"`)
    .replace(/ src="insert-(\d+)\.(png|mp4)"/g, (_, i: string, kind: string) => {
      const picture = MATERIALS[materials[Number(i)] ?? 'screen']
      return ` ${kind === 'png' ? 'src' : 'poster'}="${picture}"`
    })
  const file = join(folder, `${name}.html`)
  writeFileSync(file, html)
  await page.setViewportSize({ width, height })
  await page.goto(pathToFileURL(file).href)
  await page.evaluate(() => document.fonts.ready)
}

/** What the renderer does for one frame. */
export const seek = (page: Page, time: number): Promise<void> =>
  page.evaluate(async at => {
    const { __timelines, __vocaretPaint } = window as unknown as {
      __timelines: { main: { time(at: number): void } }
      __vocaretPaint?(): Promise<unknown>
    }
    __timelines.main.time(at)
    for (const clip of document.querySelectorAll<HTMLElement>('.clip')) {
      const start = Number(clip.dataset.start)
      clip.style.visibility = at >= start && at < start + Number(clip.dataset.duration) ? '' : 'hidden'
    }
    await __vocaretPaint?.()
  }, time)
