import assert from 'node:assert/strict'
import { test } from 'node:test'
import { aDelivery } from '../../../../test/platforms/delivery.ts'
import { channelsText } from '../../../shared/publishing/post-text.ts'
import { clickValues } from '../engine/evidence.ts'
import type { PublishPage, PublishRun } from '../engine/publish-run.ts'
import { ownList } from './list-check.ts'

test('a click that an earlier version recorded without its words is found by those of the draft', async () => {
  const startedAt = Date.parse('2026-05-01T10:05:40+08:00')
  const click = clickValues('channels', { startedAt, before: { shows: 'caption', posts: [] } })
  const delivery = aDelivery({ platform: 'channels', status: 'unknown', ...click })
  const text = channelsText(delivery.draft)
  const posts = [{ text, time: '2026年05月01日 10:05', status: '已发表', id: '' }]
  const page = {
    navigate: async () => {},
    call: async (script: string) =>
      script === 'readPosts' ? { shows: 'caption', posts } : { loggedIn: true, platformUserId: '1001' },
  } as Partial<PublishPage>
  let time = 0
  const run = {
    delivery,
    others: [],
    site: { origin: 'https://channels.test' },
    person: { id: '1001' },
    now: () => (time += 1000),
    wait: async () => true,
    aside: async (_: string, work: (page: PublishPage) => unknown) => work(page as PublishPage),
  } as unknown as PublishRun
  assert.equal(await ownList.holds(run), true)
  posts[0]!.text = '别的作品'
  assert.equal(await ownList.holds(run), false)
})
