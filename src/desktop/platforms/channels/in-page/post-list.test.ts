import assert from 'node:assert/strict'
import { test } from 'node:test'
import { setTimeout as pause } from 'node:timers/promises'
import { isDeepStrictEqual } from 'node:util'
import type { Scenario } from '../../../../../dev/stand-ins/platforms/scenario.ts'
import { openPlatforms } from '../../../../../test/platforms/account.ts'
import { until } from '../../../../../test/until.ts'
import type { PostList } from '../post-list.ts'

test('the list of posts is read in each of its looks, and only when all of it is there', async t => {
  const { loggedIn, world, end } = await openPlatforms()
  t.after(end)
  const { window } = await loggedIn('channels')
  const captions = { shows: 'caption', texts: ['清明前的第一锅茶 #春茶', '山里的早晨'] }
  const titles = { ...captions, shows: 'title' }
  // Undefined means that no list may be read; the others name the kind of text shown and the texts
  // in order.
  const looks: [Scenario['list'], object | undefined][] = [
    ['filtered', undefined],
    ['whole', captions],
    ['refused', undefined],
    ['table', titles],
    ['loading', undefined],
    ['cards', titles],
  ]
  for (const [list, expected] of looks) {
    world.scenario.channels.list = list
    await window.navigate(new URL('/platform/post/list', window.url).href, { force: true })
    const read = async () => {
      const found = await window.call<PostList | undefined>('readPosts')
      // Without a list this stays undefined, which equals the expectation of the looks that give
      // none.
      const seen = found && { shows: found.shows, texts: found.posts.map(({ text }) => text) }
      assert.ok(!found?.posts.some(({ time, id, status }) => !time || !id || status !== '已发表'))
      // A mismatch gives undefined rather than false, so that only a match counts as an answer.
      return isDeepStrictEqual(seen, expected) || undefined
    }
    // A page that is still loading has no list either.
    if (!expected) await pause(1500)
    await until(`the list that is "${list}"`, read)
  }
})
