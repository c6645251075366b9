import assert from 'node:assert/strict'
import { test } from 'node:test'
import { until } from '../until.ts'
import { openFixture } from './fixture.ts'

test('the window closes when its last state is saved, and not before', async t => {
  let diskFull = true
  let saved = ''
  const { window, page } = await openFixture(t, {
    saveState: {
      async run(state) {
        if (diskFull) throw new Error('ENOSPC')
        saved = state
        return true
      },
    },
  })
  const notice = () => page.run(() => document.title)
  const message = 'ENOSPC'

  page.send('Page.close') // what the close button does
  await until('the notice', async () => (await notice()) === message)
  await page.run(() => void (document.title = '岚音'))
  assert.equal(await window.close(), false)
  assert.equal(await notice(), message)

  diskFull = false
  await page.run(() => {
    state.notes = '文'.repeat(3e6)
    location.reload()
  })
  await until('the page anew', () => page.run(() => state.notes === '').catch(() => false))
  assert.equal(JSON.parse(saved).notes.length, 3e6, 'a reload saves, too')

  await page.run(() => void (state.notes = '最后一句'))
  page.send('Page.close')
  await window.closed
  assert.equal(JSON.parse(saved).notes, '最后一句')
})

test('the last of several saves stays, whichever arrives first', async t => {
  let saved: unknown
  const { page } = await openFixture(t, {
    saveState: {
      async run(state) {
        saved = state
        return true
      },
    },
  })
  await page.run(() => {
    const early = [1, 2, 3].map(number => creatorHost!.saveState(`${number}`.repeat(1e6)))
    creatorHost!.saveStateSync('last')
    return Promise.all(early)
  })
  assert.equal(saved, 'last')
  await page.run(() => creatorHost!.saveState('the window stayed open'))
  assert.equal(saved, 'the window stayed open')
})
