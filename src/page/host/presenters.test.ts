import assert from 'node:assert/strict'
import { beforeEach, test } from 'node:test'
import { character } from '../../../test/page/demo-work.ts'
import type { Appearance, FrontendState, Person } from '../state/types.ts'
import { applyCharacters } from './presenters.ts'

const [first, second] = [character('1', '暖光', 'a'), character('2', '窗边', 'b')]
const own = (fields: Partial<Appearance> = {}): Person => ({
  id: 'own',
  originProjectId: '',
  name: '我',
  voice: 'v',
  description: '',
  appearances: [
    {
      id: 'x',
      name: '我',
      voiceId: '',
      description: '我写的',
      video: 'blob:1',
      url: 'blob:1',
      poster: '',
      localFile: true,
      ...fields,
    },
  ],
})

let state: FrontendState
beforeEach(() => {
  state = {
    projects: ['example', 'a', 'b'].map(id => ({ id, name: id, created_at: 0 })),
    exampleProjectId: 'example',
    projectPeople: { example: [first.id] },
    removedAppearances: {},
    people: [],
  } as Partial<FrontendState> as FrontendState
})

test('every project shows the presenters, less those that were taken out of it', () => {
  state.removedAppearances.a = [first.id]
  state.people.push(own())
  state.projectPeople.a = ['own', first.id]
  applyCharacters(state, [first, character('2', '窗边', 'b', { projectId: 'b' })])
  assert.deepEqual(state.projectPeople, { example: [first.id], a: ['own'], b: [first.id, second.id] })
})

test('what the user wrote outlives a rebuild, and the file is the newest', () => {
  applyCharacters(state, [first])
  Object.assign(state.people[0]!, { name: '小满', voice: 'mine' })
  Object.assign(state.people[0]!.appearances[0]!, { name: '店里', voiceId: '', description: '我写的' })
  applyCharacters(state, [{ ...first, video: '/media/new', description: '看到的', analysis: { status: 'succeeded' } }])
  const [person] = state.people
  const [shown] = person!.appearances
  assert.deepEqual([person!.name, person!.voice], ['小满', 'mine'])
  assert.deepEqual([shown!.name, shown!.voiceId, shown!.description, shown!.url], ['店里', '', '我写的', '/media/new'])
})

test('a person made from the same file stands for its presenter, unless two files have that name', () => {
  const [a, b] = [
    { ...first, fileName: 'me.mp4' },
    { ...second, fileName: 'me.mp4' },
  ]
  state.people.push(own({ fileName: 'me.mp4', fileBytes: a.bytes, duration: a.duration + 0.05 }))
  applyCharacters(state, [a, b])
  assert.equal(state.people.length, 3)
  applyCharacters(state, [a, second])
  assert.deepEqual(state.people.map(({ id }) => id).sort(), ['own', second.id])
  assert.deepEqual(state.projectPeople.a, ['own', second.id])
  const [appearance] = state.people.find(({ id }) => id === 'own')!.appearances
  assert.deepEqual([appearance!.sourceCharacterId, appearance!.url], [a.id, a.video])
})
