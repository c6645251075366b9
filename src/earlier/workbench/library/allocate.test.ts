/*
 * Checks how a batch is allotted, on a seeded library that has passed through the migrations. Each
 * allocation test takes a library and project from fresh, changes the groups or overrides in
 * place, calls allocate and compares the rows by resource id, warning and blocking reason. The
 * last test leaves allocation aside and runs the copy migration alone on edited resources.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { type AllocationRow, allocate } from './allocate.ts'
import { migrateAppearances, migrateBuiltInResourceCopy, normalize } from './migrate.ts'
import type { CreationGroup, LibraryResource } from './model.ts'
import { ensureProject, seedLibrary, ZHOU } from './seed.ts'

const fresh = () => {
  const library = normalize(migrateAppearances(migrateBuiltInResourceCopy(seedLibrary())))
  return { library, project: ensureProject(library, 'flowers') }
}
/**
 * A role left without a resource comes out as undefined here, not as null.
 */
const names = (rows: AllocationRow[], role: 'video' | 'intro' | 'voice') => rows.map(row => row.selected[role]?.id)

test('a new library gives the first group its appearances in turn, and says why the second can’t be made', () => {
  const { library, project } = fresh()
  const rows = allocate(library, project)
  assert.deepEqual(names(rows, 'video').slice(0, 3), [`${ZHOU}-v0`, `${ZHOU}-v1`, `${ZHOU}-v2`])
  assert.deepEqual(new Set(names(rows, 'voice').slice(0, 3)), new Set(['voice-warm']))
  // This holds for the blocked rows too, since choosing goes on through the other roles after one
  // has failed.
  assert.ok(rows.every(({ warnings }) => warnings.includes('片中匹配不足，请检查分配')))
  assert.deepEqual(
    rows.map(({ blocked }) => blocked),
    [[], [], [], ...Array(3).fill(['缺少该人物可用视频'])],
  )
})

test('what is given out again is told, but never for the voice', () => {
  const { library, project } = fresh()
  project.groups = [{ ...project.groups[0]!, count: 5 }]
  const rows = allocate(library, project)
  assert.deepEqual(names(rows, 'intro'), ['intro-0', 'intro-1', 'intro-0', 'intro-1', 'intro-0'])
  const reused = rows.map(({ warnings }) => warnings.filter(text => text.endsWith('自动复用')).length)
  assert.deepEqual(reused, [0, 0, 3, 5, 5]) // of two there is one again from the third on, of three from the fourth
})

test('the number of entries is kept within reason', () => {
  const { library, project } = fresh()
  const entries = (count: unknown) => {
    project.groups = [{ ...project.groups[0]!, count } as CreationGroup]
    return allocate(library, project).length
  }
  // 0 and 'x' fall to 1 through the default, -3 is raised to 1, 2.5 is rounded up to 3 and 25 is
  // cut to 20.
  assert.deepEqual([0, -3, 'x', 2.5, 25].map(entries), [1, 1, 1, 3, 20])
})

test('an own choice holds, also for nothing; one that is gone is told', () => {
  const { library, project } = fresh()
  project.overrides['group-a-0'] = { music: '', intro: 'intro-1', ending: 'gone' }
  const [row] = allocate(library, project)
  assert.equal(row!.selected.music, null)
  assert.equal(row!.selected.intro!.id, 'intro-1')
  // Music left out by choice gives no warning; the insert matched no tag, and the ending's id
  // found no candidate.
  assert.deepEqual(row!.warnings, ['片中匹配不足，请检查分配', '片尾指定资源不可用，已跳过'])
  assert.ok(row!.overridden)
})

test('texts that once shipped are renewed; what the user has written stays', () => {
  const library = seedLibrary()
  const find = (id: string) => library.resources.find(resource => resource.id === id) as LibraryResource
  Object.assign(find('insert-1'), {
    name: '花市挑选片段',
    description: '示例资源，仅供流程体验',
    tags: ['讲述', '门店'],
  })
  // Besides its name, this one is marked as analysed by hand, and the name has to outlast the
  // migration.
  Object.assign(find('insert-2'), { name: '门店日常片段', analysis: 'manual' })
  migrateBuiltInResourceCopy(library)
  const { name, description, tags } = find('insert-1')
  assert.deepEqual([name, tags], ['色块转场 B', ['色块', '色相变化']])
  assert.match(description, /^多色色块/)
  assert.equal(find('insert-2').name, '门店日常片段')
})
