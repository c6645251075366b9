import assert from 'node:assert/strict'
import { PassThrough } from 'node:stream'
import { test } from 'node:test'
import { Connection } from './connection.ts'

test('a listener that fails keeps no message from anybody else', async t => {
  t.mock.method(console, 'error', () => {})
  const [commands, answers] = [new PassThrough(), new PassThrough()]
  const { browser } = new Connection(commands, answers)
  browser.on('Target.targetCrashed', () => {
    throw new Error('disk full')
  })
  const version = browser.send('Browser.getVersion')
  const messages = [
    { method: 'Target.targetCrashed', params: {} },
    { id: 1, result: { product: 'Chrome' } },
  ]
  answers.write(messages.map(message => `${JSON.stringify(message)}\0`).join(''))
  assert.equal((await version).product, 'Chrome')
})
