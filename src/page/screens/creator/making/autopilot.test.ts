import assert from 'node:assert/strict'
import { test } from 'node:test'
import '../../../../../test/page/connect.ts'
import { task } from '../../../../../test/page/demo-work.ts'
import { vocaretLive } from '../../../host/live.ts'
import { vocaretLocal } from '../../../state/store.ts'
import type { CreatorDraft } from '../../../state/types.ts'
import { defaults } from '../draft.ts'
import { creator, newSession } from '../state.ts'
import { catchUp, followAutopilot } from './autopilot.ts'

test('what one-click creation has got done is in the draft, whatever is on the screen', async () => {
  await vocaretLive.initialize()
  const id = 'creation-of-its-own'
  vocaretLocal.state.creatorDrafts[id] = defaults()
  const making = task('autopilot', { creationId: id, projectId: 'spring' }, { status: 'running', executing: true })
  const after = (fields: object) => {
    followAutopilot(Object.assign(making, fields))
    const { step, script, planId } = vocaretLocal.state.creatorDrafts[id]!
    return [step, script, planId]
  }
  assert.deepEqual(after({ stage: 'speech', script: '先剪根。' }), [0, '先剪根。', ''])
  creator.sessions.set(id, Object.assign(newSession(), { busy: 'voice', autoAttached: true, activeTaskId: making.id }))
  assert.deepEqual(after({ stage: 'talk' }), [1, '先剪根。', ''])
  assert.equal(creator.sessions.get(id)!.busy, 'main')
  assert.deepEqual(after({ stage: 'complete', renderId: 'render', status: 'succeeded' }), [2, '先剪根。', 'render'])
  assert.equal(creator.sessions.has(id), false, 'the tasks tell the rest')

  // The page was away: opening the creation makes up for it, once.
  vocaretLive.resources.tasks.unshift(making)
  const opened = (choices: Partial<CreatorDraft>) => {
    Object.assign(vocaretLocal.state.creatorDrafts[id]!, choices)
    catchUp(id)
    const { script, planId } = vocaretLocal.state.creatorDrafts[id]!
    return [script, planId]
  }
  assert.deepEqual(opened({ script: '', planId: '', autopilotTaken: false }), ['先剪根。', 'render'])
  assert.deepEqual(opened({ planId: '' }), ['先剪根。', ''], 'what the user has changed since stays')

  // A script that was refused is written anew; one of the user's own never is.
  const attempts = [{ text: '先剪根。' }, { text: '先换水。' }]
  const choices = Object.assign(vocaretLocal.state.creatorDrafts[id]!, { autopilotTaken: false })
  const anew = { status: 'running', stage: 'speech', script: '先换水。', durationValidation: { attempts } }
  assert.equal(after(anew)[1], '先换水。')
  assert.equal(choices.previousScript, '先剪根。')
  choices.script = '我自己写的。'
  assert.equal(after({ script: '先剪叶。' })[1], '我自己写的。')
})
