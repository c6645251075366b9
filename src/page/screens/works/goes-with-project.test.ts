import assert from 'node:assert/strict'
import { test } from 'node:test'
import { fake } from '../../../../test/page/connect.ts'
import { aDraft } from '../../../../test/platforms/delivery.ts'
import { worksOfProject } from '../../host/publishing.ts'
import { worksWithProject } from './goes-with-project.ts'

test('the works of a project that is not open go by the titles that they are published with', async () => {
  const [work] = await worksOfProject('spring')
  await fake.creatorHost.publishingCall('savePublishDraft', [work!.id, aDraft({ title: '花店开门以前' })])
  assert.equal((await worksWithProject('spring'))[1], '· 花店开门以前')
})
