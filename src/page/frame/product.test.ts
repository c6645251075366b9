import '../../../test/page/connect.ts'
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { shell } from '../state/shell-state.ts'
import { vocaretLocal } from '../state/store.ts'
import type { Person } from '../state/types.ts'
import { keepChoices, vc, vcChoose, vcSelected } from './product.ts'

const person = (id: string, voice: string) =>
  ({ id, voice, appearances: [{ id: `${id}-1` }, { id: `${id}-2` }] }) as Person

test('every project keeps its own choices for the next creation', () => {
  const { state } = vocaretLocal
  const [xiaoman, acheng] = [person('xiaoman', 'morning'), person('acheng', 'calm')]
  state.people = [xiaoman, acheng]
  state.projectPeople = { flowers: ['xiaoman', 'acheng'], tea: ['acheng'] }
  const open = (project: string) => {
    shell.projectId = project
    keepChoices()
  }

  open('flowers')
  assert.match(vc.direction, /鲜花/, 'the first project of all shows by example what to write')
  assert.deepEqual(vcSelected(), { p: xiaoman, a: xiaoman.appearances[0] })
  vcChoose(acheng, acheng.appearances[1])
  Object.assign(vc, { direction: '怎么剪根', color: '#B6CBA4' })

  open('tea')
  assert.deepEqual([vc.direction, vc.voice, vc.person, vc.color], ['', '', 'acheng', '#FFFFFF'])
  open('flowers')
  assert.deepEqual([vc.direction, vc.voice, vc.appearance, vc.color], ['怎么剪根', 'calm', 'acheng-2', '#B6CBA4'])

  open('')
  open('tea')
  assert.match(vc.direction, /鲜花/)
})
