import assert from 'node:assert/strict'
import { after, before, test } from 'node:test'
import type { Page } from 'playwright-core'
import { openWholePage } from './browser.ts'

// The longest names that can be given, everywhere, in the smallest window.

let whole: Awaited<ReturnType<typeof openWholePage>>
let page: Page
before(async () => {
  whole = await openWholePage({ viewport: { width: 1440, height: 680 }, reducedMotion: 'reduce' })
  page = await whole.start()
  await page.waitForSelector('.creations')
  await page.evaluate(
    name => {
      const { projects, creatorDrafts, people, voices, assets, works } = window.vocaretLocal.state
      for (const draft of Object.values(creatorDrafts)) draft.title = name.slice(0, 60)
      for (const person of people) for (const named of [person, ...person.appearances]) named.name = name
      for (const asset of Object.values(assets).flat()) Object.assign(asset, { name, title: name })
      for (const named of [...projects, ...voices]) named.name = name
      for (const work of works) work.title = name
      return fake.creatorHost.autopilotBatch({ projectId: projects[0]!.id, creationIds: ['one'] } as never)
    },
    '春天的花店从清晨五点一直忙到深夜才关门'.repeat(4).slice(0, 80),
  )
})
after(() => whole.close())

/** Runs in the page: what runs out of its place, in the newest dialog or on the whole page. */
function misplaced(): string[] {
  const top = [...document.querySelectorAll('dialog:modal')].at(-1) ?? document.body
  const { left, right } = top.getBoundingClientRect()
  return [...top.querySelectorAll<HTMLElement>('*')].flatMap(element => {
    const { overflowX, display } = getComputedStyle(element)
    const isTooWide = element.scrollWidth > element.clientWidth + 1 && display !== 'inline'
    const box = element.getBoundingClientRect()
    const isOutside = box.width > 0 && (box.left < left - 1 || box.right > right + 1)
    const isText = element.matches('button, h1, h2, h3, b, small, p')
    if (
      !element.checkVisibility() ||
      !(isOutside || (isTooWide && (overflowX === 'auto' || (isText && overflowX === 'visible'))))
    )
      return []
    return [`${element.tagName} ${element.id || element.className}: ${element.textContent!.trim().slice(0, 9)}`]
  })
}

test('long names keep to their place and leave every button in reach', async () => {
  const press = (selector: string) => () => page.click(`${selector} >> nth=0`)
  const route = (name: string) => press(`nav [data-route=${name}]`)
  const steps: [string, () => Promise<void>][] = [
    ['creations', route('ai')],
    ['projects', press('#project-manager-toggle')],
    ['renaming a project', press('[data-engineering-rename]')],
    [
      'deleting a project',
      async () => {
        await page.click('[data-engineering-delete] >> nth=0')
        await page.waitForSelector('#engineering-delete-dialog')
      },
    ],
    [
      'content',
      async () => {
        await page.keyboard.press('Escape')
        await page.keyboard.press('Escape')
        await page.click('[data-creator=creation-open]:has-text("待风格设定")')
        await page.click('[data-step="0"]')
      },
    ],
    ['presenters', press('[data-creator=choose-appearance]')],
    [
      'style',
      async () => {
        await page.keyboard.press('Escape')
        await page.click('[data-step="1"]')
      },
    ],
    ['music', press('[data-creator=choose-music]')],
    [
      'library',
      async () => {
        await page.keyboard.press('Escape')
        await page.click('nav [data-route=assets]')
      },
    ],
    ['works', route('tasks')],
    ['accounts', route('platforms')],
  ]
  const found: string[] = []
  for (const [name, go] of steps) {
    await page.setViewportSize({ width: 1440, height: 680 })
    await go()
    for (const width of [1440, 960]) {
      await page.setViewportSize({ width, height: 680 })
      await page.waitForTimeout(400) // what the page asks for has come
      found.push(...(await page.evaluate(misplaced)).map(fault => `${name}, ${width}: ${fault}`))
    }
  }
  assert.deepEqual(found, [])
})
