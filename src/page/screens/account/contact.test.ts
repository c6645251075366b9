/*
 * Checks that `normalize` passes a good remote contact through unchanged, and that a single bad
 * field is enough to replace the whole contact with the built-in one.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { normalize } from './contact.ts'

test('a contact from elsewhere is taken whole, or not at all', () => {
  const url = 'https://work.weixin.qq.com/kfid/kfc0a'
  const told = { url, email: 'help@lanyin.example', qrDataUrl: 'data:image/png;base64,iVBORw0KGgo=', source: 'remote' }
  assert.deepEqual(normalize(told), told)
  // Each entry spoils one field of `told`. The long mail address has 250 + 5 = 255 characters, one
  // over the limit of 254.
  const faults: object[] = [
    { url: `${url}?from=me` },
    { url: url.replace('https', 'http') },
    { url: url.replace('.com/', '.com:8443/') },
    { url: url.replace('https://', 'https://me@') },
    { url: `${url}X` },
    { url: 'https://elsewhere.example/kfid/kfc0' },
    { email: 'help@lanyin' },
    { email: `${'a'.repeat(250)}@b.cn` },
    { qrDataUrl: 'data:image/jpeg;base64,iVBORw0KGgo=' },
    { qrDataUrl: told.qrDataUrl.padEnd(180_000, 'A') },
    { source: 'built-in' },
  ]
  for (const fault of faults)
    assert.deepEqual(normalize({ ...told, ...fault }), normalize(undefined), JSON.stringify(fault).slice(0, 80))
})
