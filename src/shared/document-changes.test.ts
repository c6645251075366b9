import assert from 'node:assert/strict'
import test from 'node:test'
import { type Change, changed, DocumentChanges } from './document-changes.ts'

test('what is taken back while its change is on its way is told again', () => {
  const changes = new DocumentChanges()
  const here = { drafts: { a: '一', b: '' } as Record<string, string>, works: [{ id: 'x' }, { id: 'y' }] }
  const first = structuredClone(here)
  changes.look(here).arrived()
  const { drafts, works } = here
  Object.assign(here, { drafts: { ...drafts, a: '二', c: '三' }, works: works.toReversed() })
  const sent = changes.look(here).changes
  Object.assign(here, { drafts, works })
  const { changes: taken, arrived } = changes.look(here)
  for (const there of [first, changed(first, sent)]) assert.deepEqual(changed(there, taken), here)
  arrived()
  assert.deepEqual(changes.look(here).changes, [])
})

test('whatever is changed in a document arrives elsewhere, and only that', () => {
  const changes = new DocumentChanges()
  const work = (id: string, title = id) => ({ id, title })
  // biome-ignore lint/suspicious/noExplicitAny: a document of any kind
  const here: any = { works: [work('a'), work('b')], drafts: { a: { text: '' } }, deleted: [], rows: [work('r')], n: 1 }
  let there = {}
  const journal: Change[] = []
  const send = () => {
    const found = changes.look(here)
    const sent = JSON.parse(JSON.stringify(found.changes))
    there = changed(there, sent)
    assert.deepEqual(there, here)
    journal.push(...sent)
    assert.deepEqual(changed({}, journal), here, 'and at once, as after a crash')
    return found
  }
  send()
  assert.ok(send().changes.length, 'what has not arrived for sure comes again')
  send().arrived()
  assert.deepEqual(send().changes, [])

  const steps: [change: () => void, records: number][] = [
    [() => (here.drafts.a.text = '咖啡'), 1],
    [() => (here.works[1].title = '水温'), 1],
    [() => here.works.unshift(work('c')), 2],
    [() => here.works.reverse(), 1],
    [() => here.works.pop(), 1],
    [() => here.works.push(work('d')), 1],
    [() => here.deleted.push('x'), 2],
    [() => delete here.drafts.a.text, 1],
    [() => delete here.rows, 2],
    [() => Object.assign(here, { n: null, drafts: { b: {} } }), 3],
  ]
  for (const [change, records] of steps) {
    change()
    const found = send()
    assert.equal(found.changes.length, records, JSON.stringify(found.changes))
    found.arrived()
  }

  here.drafts[''] = {} // of no project
  assert.deepEqual(changes.look(here).changes, [])
  delete here.drafts['']

  there = { works: [work('a', '旧')], other: 1 } // as another version left it
  changes.look(there).arrived()
  send()
})

test('what arrives on top of another document is told once more', () => {
  const changes = new DocumentChanges()
  changes.look({ n: 1 }).arrived()
  const late = changes.look({ n: 2 })
  changes.look({ n: 1 }).arrived() // a deletion has answered
  late.arrived()
  changes.look({ n: 1 }) // there is no room for it
  assert.deepEqual(changes.look({ n: 1 }).changes, [['', 'n', 1]])
})
