/*
 * Checks the draft functions on plain objects, without a dialog or a store. The fixtures carry
 * only some of a task's fields, hence the casts through `unknown`. `payload` and `picture` are
 * shared by the tests and must stay unchanged, while each test makes its own draft.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { defaultPerson } from '../../../../shared/library/avatar-profile.ts'
import {
  completeDraft,
  type ImageTask,
  isOutdated,
  newDraft,
  startAfresh,
  switchMode,
  takeUp,
  type VideoTask,
} from './settings.ts'

const payload = {
  projectId: 'p',
  name: '阿宁',
  description: '',
  ratio: '3:4',
  referenceId: '',
  person: defaultPerson(),
}
const picture = { id: 'picture', operation: 'avatar-image', payload } as unknown as ImageTask

test('each way to begin keeps its own settings, and a new person begins with none', () => {
  const draft = newDraft('me')
  Object.assign(draft, { name: '阿宁', imageTaskId: 'picture', stage: 'video' })
  switchMode(draft, 'reference')
  assert.deepEqual([draft.name, draft.imageTaskId, draft.stage], ['未命名形象', '', 'portrait'])
  // Nothing is saved by hand here: `switchMode` itself puts the id aside, and the last assertion
  // finds it under `variants.reference`.
  draft.referenceId = 'own'
  switchMode(draft, 'text')
  assert.deepEqual([draft.name, draft.imageTaskId, draft.referenceId], ['阿宁', 'picture', ''])

  // Only the variant of the current way, text, is dropped; the one for the uploaded picture
  // survives.
  startAfresh(draft)
  assert.deepEqual([draft.name, draft.mode, draft.variants.reference?.referenceId], ['未命名形象', 'text', 'own'])
})

test('a result that was left is taken up where it stands', () => {
  const draft = newDraft('me')
  // The video has no ratio or resolution of its own, so 3:4 must come from the picture and 768P
  // from the defaults.
  const film = { ...payload, imageTaskId: 'picture', duration: 5, narration: '你好', ratio: undefined }
  const video = { id: 'video', operation: 'avatar-video', payload: film } as unknown as VideoTask
  takeUp(draft, video, '新名', picture)
  const { name, mode, stage, ratio, duration, resolution, imageTaskId, videoTaskId } = draft
  assert.deepEqual([name, mode, stage, ratio, duration, resolution], ['新名', 'text', 'video', '3:4', 5, '768P'])
  assert.deepEqual([imageTaskId, videoTaskId], ['picture', 'video'])

  // With no picture passed and no ratio in the payload, the default 9:16 is left, and the
  // reference id alone decides the mode.
  const own = { ...film, imageTaskId: '', referenceId: 'own' }
  takeUp(draft, { ...video, payload: own } as unknown as VideoTask, '阿宁')
  assert.deepEqual([draft.mode, draft.referenceId, draft.ratio], ['reference', 'own', '9:16'])
})

test('a picture is outdated when its settings have changed, and stored drafts of any age can be read', () => {
  // The stored person has just a gender, so the hairstyle comes from the default person; 19 is the
  // length of the default narration.
  const draft = completeDraft({ owner: 'me', person: { gender: 'MALE' }, resolution: '' } as never)
  assert.deepEqual([draft.person.hairstyle, draft.resolution, draft.narration.length], ['披肩直发', '768P', 19])
  assert.equal(isOutdated(draft, undefined), false)
  // The ratio now equals the picture's, so the gender alone makes it outdated. Resetting the
  // person clears that, and the last change shows that the ratio alone is enough too.
  draft.ratio = '3:4'
  assert.equal(isOutdated(draft, picture), true)
  draft.person = defaultPerson()
  assert.equal(isOutdated(draft, picture), false)
  draft.ratio = '9:16'
  assert.equal(isOutdated(draft, picture), true)
})
