import type { Page } from 'playwright-core'
import { callOf } from '../src/desktop/browser/connection.ts'
import { openBrowser } from '../test/page/browser.ts'

// The library with much in it, against the same with a handful.

const MANY = 500
const FEW = 3
const ROUNDS = 9

/** Puts so many things of a kind into the open project; runs in the page. */
const FILLS: Record<string, (count: number) => void> = {
  people: count => {
    const { state } = window.vocaretLocal
    const [model] = state.people
    state.people = Array.from({ length: count }, (_, at) => {
      const id = `person-${at}`
      return { ...model!, id, appearances: [{ ...model!.appearances[0]!, id, name: `形象 ${at}`, localFile: true }] }
    })
    state.projectPeople.spring = state.people.map(({ id }) => id)
  },
}

const median = (times: number[]) => times.toSorted((a, b) => a - b)[times.length >> 1]!

/** Runs in the page: how long it takes from a press until the tab is painted, and the longest frame while it scrolls. */
const look = async (): Promise<[opening: number, frame: number]> => {
  const painted = () =>
    new Promise<number>(resolve => requestAnimationFrame(() => setTimeout(() => resolve(performance.now()))))
  document.querySelector<HTMLElement>('[data-route=ai]')!.click()
  await painted()
  await painted()
  const pressed = performance.now()
  document.querySelector<HTMLElement>('[data-route=assets]')!.click()
  while (!document.querySelector('.library')) await painted()
  const opening = (await painted()) - pressed
  const list = document.querySelector('.library > .scroll')!
  let longest = 0
  for (let last = await painted(), step = 0; step < 60; step++) {
    list.scrollTop += 120
    const now = await painted()
    longest = Math.max(longest, now - last)
    last = now
  }
  return [opening, longest]
}

async function measure(page: Page, fill: (count: number) => void, count: number) {
  await page.evaluate(callOf(fill, count))
  const rounds: [number, number][] = []
  for (let round = 0; round < ROUNDS; round++) rounds.push(await page.evaluate<[number, number]>(callOf(look)))
  return { opening: median(rounds.map(([time]) => time)), frame: median(rounds.map(([, time]) => time)) }
}

export default async function library(): Promise<string> {
  const stage = await openBrowser('test/page/whole-page.ts')
  try {
    const page = await stage.browser.newPage({ viewport: { width: 1440, height: 940 } })
    await page.goto(`${stage.url}?pace=0`)
    await page.waitForSelector('[data-route=assets]')
    const lines: string[] = []
    for (const [tab, fill] of Object.entries(FILLS)) {
      const few = await measure(page, fill, FEW)
      const many = await measure(page, fill, MANY)
      const against = (ours: number, other: number) => `${ours.toFixed(0)} ms, with ${FEW} ${other.toFixed(0)} ms`
      lines.push(`${tab}, ${MANY} of them: shown after ${against(many.opening, few.opening)}`)
      lines.push(`  the longest frame of a scroll: ${against(many.frame, few.frame)}`)
    }
    return lines.join('\n')
  } finally {
    await stage.close()
  }
}
