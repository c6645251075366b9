import assert from 'node:assert/strict'
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { JsonFile } from './json-file.ts'

interface Accounts {
  names: string[]
}
const fresh = (): Accounts => ({ names: [] })

test('a change that fails or cannot be saved is in neither memory nor file', t => {
  const folder = mkdtempSync(join(tmpdir(), 'json-file-'))
  t.after(() => rmSync(folder, { recursive: true }))
  const file = join(folder, 'inner', 'accounts.json')
  const accounts = new JsonFile(file, { fresh })
  accounts.change(value => value.names.push('a'))
  const { names } = accounts.value
  accounts.change(value => value.names.push('b'))
  assert.equal(accounts.value.names, names, 'records stay the same objects')

  const fail = (value: Accounts) => {
    value.names.push('c')
    throw new Error('half way')
  }
  assert.throws(() => accounts.change(fail), /half way/)
  mkdirSync(`${file}.tmp`) // nothing can be written now
  assert.throws(() => accounts.change(value => value.names.push('d')))
  assert.deepEqual(accounts.value, { names: ['a', 'b'] })
  assert.equal(readFileSync(file, 'utf8'), '{"names":["a","b"]}')
  accounts.change(() => {}) // nothing differs, so nothing is written
})

test('a damaged file is refused or moved aside, and never overwritten', t => {
  const folder = mkdtempSync(join(tmpdir(), 'json-file-'))
  t.after(() => rmSync(folder, { recursive: true }))
  const file = join(folder, 'accounts.json')
  for (const damaged of ['null', '{"names":["a"']) {
    writeFileSync(file, damaged)
    assert.throws(() => new JsonFile(file, { fresh, damaged: '记录损坏' }), /记录损坏/)
  }
  assert.deepEqual(readdirSync(folder), ['accounts.json'])

  const accounts = new JsonFile(file, { fresh })
  accounts.change(value => value.names.push('b'))
  assert.equal(readFileSync(accounts.movedAside!, 'utf8'), '{"names":["a"')
  assert.deepEqual(new JsonFile(file, { fresh }).value, { names: ['b'] })
})
