import assert from 'node:assert/strict'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { readPlatformSettings } from '../engine/settings.ts'
import { Catalogs } from './catalogs.ts'
import type { PlatformAccounts, StoredAccount } from './store.ts'
import type { AccountWindows } from './windows.ts'

const PARTITIONS = [
  { id: 1010, name: '知识' },
  { id: 1020, name: ' 美食 ' },
]
const STATEMENTS = [
  { id: -1, content: '内容无需标注' },
  { id: 0, content: '其他' },
]
const answers = (changes: Record<string, unknown> = {}): Record<string, unknown> => ({
  'human/type2/list': { code: 0, data: { type_list: PARTITIONS } },
  pre: { code: 0, data: { neutral_mark: { mark_list: STATEMENTS } } },
  white: { code: 0, data: { dolby: 1, reply: false, danmu: 'yes' } },
  ...changes,
})

test('what a platform offers an account is kept until it offers something else that is whole', async t => {
  const folder = mkdtempSync(join(tmpdir(), 'catalogs-'))
  t.after(() => rmSync(folder, { recursive: true }))
  const account = (id: string) => ({ id, platform: 'bilibili', platformUserId: id, loginStatus: 'logged_in' })
  const rows = [account('1'), account('2')] as StoredAccount[]
  const accounts = {
    owner: () => 'owner',
    list: () => rows,
    row: (id: string) => rows.find(one => one.id === id)!,
    has: () => true,
  } as unknown as PlatformAccounts
  let told = answers()
  let asked = 0
  const windows = {
    async request(_: string, url: string) {
      asked++
      const answer = told[new URL(url).pathname.replace('/x/vupre/web/archive/', '')]
      const status = typeof answer === 'number' ? answer : 200
      return { status, type: '', body: Buffer.from(JSON.stringify(answer)) }
    },
  } as unknown as AccountWindows
  const open = () => new Catalogs(folder, accounts, windows, readPlatformSettings(undefined))
  const catalogs = open()

  await Promise.all([catalogs.refresh('1'), catalogs.refresh('1')])
  assert.equal(asked, 3)
  const { partitions, statements, permissions } = catalogs.of('1')!
  assert.deepEqual([partitions[1], statements[1]!.id], [{ id: '1020', name: '美食' }, '0'])
  assert.deepEqual(permissions, { dolby: true, allowComment: false })

  const list = (type_list: object[]) => ({ 'human/type2/list': { code: 0, data: { type_list } } })
  const many = Array.from({ length: 501 }, (_, at) => ({ id: at + 1, name: `分区${at}` }))
  for (const [changes, failure] of [
    [{ 'human/type2/list': 302 }, /加载失败/],
    [list(many), /分区列表暂不可用/],
    [list([]), /分区列表暂不可用/],
    [list([...PARTITIONS, { id: 1099, name: '美食' }]), /分区列表格式已变化/],
    [list([{ id: '012', name: '茶' }]), /分区列表格式已变化/],
    [{ pre: { code: 0, data: {} } }, /创作声明列表暂不可用/],
  ] as const) {
    told = answers(changes)
    await assert.rejects(catalogs.refreshAll('1'), failure)
  }
  assert.deepEqual(open().of('1')!.partitions, partitions)

  // Another account was never told anything, and somebody else who logs in there wasn't either.
  assert.deepEqual([catalogs.of('2'), catalogs.snapshot().bilibiliCatalogs['2']!.partitions], [undefined, []])
  assert.throws(() => catalogs.assertOffered('2', { partitionId: '1020' }), /请刷新当前B站账号的分区目录/)
  catalogs.assertOffered('1', { partitionId: '1020', creationStatementId: '-1' })
  told = answers({ white: { code: 0, data: null } })
  await catalogs.refreshAll()
  assert.deepEqual([catalogs.of('1')!.permissions, catalogs.of('2')!.partitions], [{}, partitions])
  rows[0]!.platformUserId = '3'
  assert.equal(catalogs.of('1'), undefined)
})
