import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { ApiRoute } from './api-publisher.ts'
import { askServices } from './page-services.ts'
import type { PublishRun } from './publish-run.ts'

test('a page without services may be one that nobody is logged in to', async () => {
  const ask = (call: () => Promise<object>, loggedOut: boolean) =>
    askServices(
      { delivery: { id: 'd' }, page: { call }, identity: async () => ({ loggedOut }) } as unknown as PublishRun,
      {} as ApiRoute<unknown>,
    )
  const none = async () => ({ ready: false })
  const failure = new Error('no such script')
  const fails = () => Promise.reject(failure)
  assert.deepEqual(await ask(none, true), { ready: false, login: true })
  assert.deepEqual(await ask(none, false), { ready: false, login: false })
  assert.deepEqual(await ask(fails, true), { ready: false, stage: 'identity_request', login: true, failure })
  assert.deepEqual(await ask(async () => ({ ready: true, uid: '1' }), true), { ready: true, uid: '1' })
})
