import assert from 'node:assert/strict'
import { before, test } from 'node:test'
import { fake } from '../../../../test/page/connect.ts'
import type { TaskView } from '../../../shared/tasks/task.ts'
import { vocaretLive } from '../../host/live.ts'
import { shell } from '../../state/shell-state.ts'
import { vocaretLocal } from '../../state/store.ts'
import type { CreatorDraft } from '../../state/types.ts'
import { chosen, completeDraft, draft } from './draft.ts'
import { affordable, operationCredits, packagingFee, speechFee, talkFee } from './fees.ts'
import { invalidate, type Level, reconsider } from './invalidation.ts'
import { creditsAnew } from './list/batch.ts'
import { canBeFilmed } from './making/generate.ts'
import { partIsMade } from './making/known-work.ts'
import { session, take } from './session.ts'
import { type CreatorSession, creator, liveTasks } from './state.ts'
import { renderConfig, reusablePlan } from './style/packaging.ts'

const { state } = vocaretLocal

before(async () => {
  Object.assign(globalThis, { document: {}, getComputedStyle: () => ({ getPropertyValue: () => '' }) })
  vocaretLocal.load()
  await vocaretLive.initialize()
  shell.data.account = await fake.creatorHost.account()
})

/** Opens a creation of the demonstration by its title, as if for the first time. */
function open(title: string) {
  const record = state.creations.find(({ id }) => state.creatorDrafts[id]?.title?.startsWith(title))!
  Object.assign(creator, { creationId: record.id, sessions: new Map() })
  shell.projectId = record.projectId
  completeDraft(state.creatorDrafts[record.id]!)
  return session()
}

test('an opened creation has what its tasks have made, and says what went wrong last', () => {
  const shown = (title: string) => {
    const { voiceURL, main, final, errorTarget } = open(title)
    return [!!voiceURL, !!main, !!final, errorTarget, draft().step]
  }
  assert.deepEqual(shown('三十块钱'), [false, false, false, '', 0])
  assert.deepEqual(shown('新茶上市'), [true, true, false, '', 1])
  assert.deepEqual(shown('郁金香'), [true, true, true, '', 2])
  assert.deepEqual(shown('剪根这件小事'), [true, false, false, 'main', 1])

  const { main, final } = open('郁金香')
  const talk = liveTasks().find(({ id }) => id === main!.id)!
  const retry = (createdAt: number): TaskView => ({ ...talk, id: 'retry', status: 'failed', createdAt })
  const composed = liveTasks().find(({ id }) => id === final!.id)!.createdAt
  for (const [createdAt, target] of [
    [composed - 1, ''],
    [composed + 1, 'main'],
  ] as const) {
    liveTasks().unshift(retry(createdAt))
    assert.equal(shown('郁金香')[3], target, 'only what was tried last')
    liveTasks().shift()
  }
  open('剪根这件小事')
  draft().script += '。'
  creator.sessions.clear()
  assert.equal(session().voiceURL, '', 'another script, another narration')
})

test('a finished video stays when the library grows, but its plan is paid for anew', () => {
  const { main, planTaskId } = open('郁金香')
  const render = liveTasks().find(({ id }) => id === planTaskId)!
  const { materials, ...config } = renderConfig(main!.id)
  const made = { ...config, compositionVersion: 15, materials: [], requestedMaterials: materials }
  render.payload = { ...render.payload, ...made } as TaskView['payload']
  assert.equal(reusablePlan(main!.id, planTaskId), planTaskId)
  assert.deepEqual([operationCredits('finish'), packagingFee()], [0, '合成免费'])

  const asset = state.assets[shell.projectId]!.find(({ analysisStatus }) => analysisStatus === 'running')!
  Object.assign(asset, { analysisStatus: 'success', description: '一束花' })
  creator.sessions.clear()
  assert.ok(session().final)
  assert.equal(reusablePlan(main!.id, planTaskId), '')
  assert.ok(operationCredits('finish')! > 0)
})

test('a finished video keeps its voice, whatever its presenter speaks with by now', () => {
  open('郁金香')
  const { person, voice } = draft()
  draft().voice = '' // the presenter's own
  const [presenter] = state.people.find(({ id }) => id === person)!.appearances
  presenter!.voiceId = 'story'
  creator.sessions.clear()
  assert.ok(session().final)
  assert.equal(draft().voice, voice)
})

test('a narration that the user has dropped for another voice stays dropped', () => {
  open('郁金香')
  const { voice } = draft()
  Object.assign(draft(), { voice: '', voiceChangedAt: Date.now() })
  creator.sessions.clear()
  assert.deepEqual([session().voiceURL, draft().voice], ['', ''])
  Object.assign(draft(), { voice, voiceChangedAt: undefined })
})

test('a finished video is there whoever has left the library', () => {
  open('郁金香')
  const { people } = state
  const { person, appearance } = draft()
  const own = people.find(({ id }) => id === person)!
  const isThere = () => {
    creator.sessions.clear()
    return !!session().final
  }
  state.people = people.filter(({ id }) => id !== person)
  assert.ok(isThere())
  assert.deepEqual([chosen().a, canBeFilmed()], [undefined, false], 'somebody else has to be chosen for another one')
  draft().appearance = 'own' // of a person whom the user had made
  assert.ok(isThere())
  draft().appearance = people.find(({ id }) => id !== person)!.appearances[0]!.id // as an earlier version did
  assert.ok(isThere())
  Object.assign(draft(), { appearance })
  state.people = [...state.people, { ...own, id: 'copy' }]
  state.projectPeople[shell.projectId]!.push('copy')
  assert.equal(chosen().a?.id, appearance, 'a copy stands for who has lost another appearance')
  state.people = people
})

test('a new talking video leaves nothing of the one before it', () => {
  const { main } = open('别把花放在果盘旁边')
  assert.ok(draft().planId)
  take.talk(creator.creationId, { ...main!, id: 'new' })
  const { main: talk, plan, planTaskId, final } = session()
  assert.deepEqual([talk!.id, plan, planTaskId, final, draft().planId], ['new', undefined, '', undefined, ''])
})

test('a change drops what was built on it and nothing else', () => {
  const left = (level: Level) => {
    const own = open('郁金香')
    Object.assign(draft(), { retainedMainId: 'kept' })
    const { revision } = own
    invalidate(level)
    assert.equal(own.revision, revision + 1)
    return [!!own.voiceURL, !!own.main, !!own.final, !!draft().planId, !!draft().retainedMainId]
  }
  assert.deepEqual(left('packaging'), [true, true, false, false, true])
  assert.deepEqual(left('main'), [true, false, false, false, false])
  assert.deepEqual(left('voice'), [false, false, false, false, false])
})

test('what was made from a choice is there again once it is chosen again', () => {
  const made = ({ speechTaskId, main }: CreatorSession) => [speechTaskId, main?.id]
  const before = made(open('郁金香'))
  const { script } = draft()
  const type = (text: string) => {
    draft().script = text
    reconsider('voice')
    return made(session())
  }
  assert.deepEqual(type(`${script}啊`), ['', undefined])
  assert.deepEqual(type(script), before)
})

test('drafts of any age are completed once, so that their videos come out as they were meant', () => {
  const completed = (stored: Partial<CreatorDraft>) => {
    const draft = structuredClone(completeDraft(stored))
    assert.deepEqual(completeDraft(stored), draft, 'a second time changes nothing')
    return draft
  }
  const old = completed({ resolution: '768p', script: '旧', materials: ['m'] })
  assert.deepEqual(
    [old.quality, old.emotionPreset, old.materialMode, old.soundMode],
    ['high', 'original', 'manual', 'light'],
  )
  assert.equal(completed({ resolution: '2k' }).quality, 'standard')
  const broken = { emotionPreset: 'gone', durationFactor: 9, visualElements: { theme: 'gone' } }
  const { emotionPreset, durationFactor, visualElements } = completed(broken as unknown as CreatorDraft)
  assert.deepEqual([emotionPreset, durationFactor, visualElements!.theme], ['original', 1, 'smart'])
})

test('what is there already costs nothing, and what broke off only what is missing', () => {
  open('新茶上市')
  const talk = session().main!
  const whole = operationCredits('finish')!
  for (const timed of [{ status: 'succeeded' }, { status: 'failed', billing: { charge: 8 } }]) {
    const payload = { speechId: session().speechTaskId }
    liveTasks().unshift({ ...timed, operation: 'align', payload } as unknown as TaskView)
    assert.equal(whole - operationCredits('finish')!, Math.ceil(session().voiceDuration / 10), timed.status)
    liveTasks().shift()
  }
  assert.ok(operationCredits('main')! > 0, 'another one is wanted')
  const task = liveTasks().find(({ id }) => id === talk.id)!
  const { resolution, aspectRatio } = draft()
  Object.assign(task.payload, { quality: 'standard', resolution, aspectRatio })

  // In place of what there is another one is made, and that is gone on with once it has begun.
  const speech = liveTasks().find(({ id }) => id === session().speechTaskId)!
  for (const [action, made] of [['main', task] as const, ['voice', speech] as const]) {
    assert.ok(operationCredits(action)! > 0)
    for (const status of ['unknown', 'failed'] as const) {
      liveTasks().unshift({ ...made, status, submitted: false, billing: { settled: true, charge: 9 } })
      assert.equal(operationCredits(action), 0, `${action} ${status}`)
      liveTasks().shift()
    }
  }
  draft().quality = 'high'
  const parts = {
    payload: { ...task.payload, quality: 'high', planFingerprint: 'f' },
    talkSegments: [{ status: 'succeeded' }],
  }
  for (const status of ['failed', 'succeeded'] as const) {
    liveTasks().unshift({ ...task, ...parts, status } as TaskView)
    assert.equal(partIsMade(0, 'f'), status === 'failed', 'only a finished one is made anew as a whole')
    liveTasks().shift()
  }
  draft().quality = 'standard'

  invalidate('main')
  assert.deepEqual([operationCredits('main'), talkFee()], [0, '不消耗积分'])
  Object.assign(task, { status: 'failed', submitted: false, billing: { settled: true, charge: 33 } })
  assert.equal(operationCredits('main'), 0, 'its parts are paid for')
  task.billing = { settled: true, charge: 0 }
  assert.ok(operationCredits('main')! > 0)
  Object.assign(task, { status: 'unknown', billing: { pending: true } })
  const { account } = shell.data
  shell.data.account = { ...account, balance: 0 }
  assert.ok(operationCredits('main')! > 0, 'nothing is paid before the charge is confirmed')
  assert.ok(affordable('main'), 'what it costs may be gone from the balance')
  shell.data.account = account
  invalidate('voice')
  assert.deepEqual([operationCredits('voice'), speechFee()], [0, '不消耗积分'])
  const { script } = draft()
  draft().script = `${script}。`
  assert.ok(operationCredits('voice')! > 0)
  draft().script = script
})

test('going on with a batch names what is paid for a second time', () => {
  const own = { creationId: 'c', batchId: 'b' }
  const batch = { operation: 'autopilot-batch', payload: own } as unknown as TaskView<'autopilot-batch'>
  const useless = { status: 'unknown', needsNewCall: true, createdAt: 2 }
  const rejected = { durationValidation: { attempts: [{ state: 'rejected' }] } }
  const talk = { id: 't', operation: 'talk', payload: own, media: { duration: 30 }, createdAt: 1 }
  const film = { ...own, mainId: talk.id, generatedMotion: true }
  const before = [...liveTasks()]
  const cases: [item: object, last: object, credits: (number | null)[]][] = [
    [{}, { operation: 'write', ...useless }, [5]],
    [{}, { operation: 'write', ...useless, status: 'succeeded' }, []],
    [{}, { operation: 'speech', ...useless, payload: { ...own, text: '字'.repeat(40) } }, [4]],
    [{}, { operation: 'render', ...useless, payload: film }, [15]],
    [{}, { operation: 'talk', status: 'failed', createdAt: 2 }, []],
    [rejected, { operation: 'speech', status: 'succeeded', createdAt: 2 }, [5]],
    [{ status: 'succeeded' }, { operation: 'write', ...useless }, []],
  ]
  for (const [item, last, credits] of cases) {
    const step = { payload: own, ...last }
    const older = { operation: 'write', payload: own, ...useless, createdAt: 1 } // answered by a newer one
    const one = { operation: 'autopilot', status: 'failed', payload: own, ...item }
    const hearing = { operation: 'align', status: 'succeeded', payload: own, createdAt: 3 } // a part of the render
    liveTasks().unshift(...([hearing, step, older, talk, one] as unknown as TaskView[]))
    assert.deepEqual(creditsAnew(batch), credits, JSON.stringify(last))
    liveTasks().splice(0, Infinity, ...before)
  }
})

test('a step tells its price before and after there is something to measure', () => {
  open('三十块钱')
  draft().script = '字'.repeat(40)
  assert.deepEqual([speechFee(), talkFee(), operationCredits('main')], ['4积分', '20积分', null])
  Object.assign(session(), { voiceURL: 'u', voiceDuration: 12.4, speechTaskId: 's' })
  assert.deepEqual([talkFee(), operationCredits('main')], ['25积分', 25])
  draft().quality = 'high'
  assert.deepEqual([talkFee(), operationCredits('main')], ['费用待确认', null])
  shell.data.account.creationPricing = undefined
  assert.equal(speechFee(), '费用待确认')
})

test('narrations of another manner are not taken for this one', () => {
  open('新茶上市')
  for (const change of [{ durationFactor: 0.9 }, { emotionPreset: 'happy' }, { voice: 'calm' }]) {
    const before = { ...draft() }
    Object.assign(draft(), change)
    creator.sessions.clear()
    assert.equal(session().voiceURL, '')
    Object.assign(draft(), before)
  }
  creator.sessions.clear()
  assert.ok(session().voiceURL)
})
