import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { TalkCapabilities } from '../../../../shared/narration/talk-capabilities.ts'
import type { TaskView } from '../../../../shared/tasks/task.ts'
import type { CreatorDraft, FrontendState } from '../../../state/types.ts'
import { vocaretCreations } from './records.ts'

const { status, migrate, remove, pendingStandardTalk, reconcileTalkQuality } = vocaretCreations

let clock = 0
const task = (operation: string, fields: Partial<TaskView> = {}, input: object = {}) =>
  ({
    id: `${operation}-${++clock}`,
    operation,
    createdAt: clock,
    executing: fields.status === 'running',
    attentionRequired: false,
    payload: { creationId: 'c', projectId: 'p', ...input },
    ...fields,
  }) as TaskView

const stateOf = (draft: Partial<CreatorDraft> = {}, works: object[] = []) =>
  ({
    projects: [{ id: 'p', name: '', created_at: 5 }],
    creations: [{ id: 'c', projectId: 'p', createdAt: 1, updatedAt: 1 }],
    creatorDrafts: { c: draft },
    deletedCreationIds: [],
    works,
  }) as unknown as FrontendState

const labelOf = (tasks: TaskView[], state = stateOf({ script: '你好 ' })) => {
  const { id, label } = status(state.creations[0]!, state, tasks)
  return `${id} ${label}`
}

const speech = task('speech', { status: 'succeeded' }, { text: '你好' })
const talk = task('talk', { status: 'succeeded', outputId: 'o' }, { speechId: speech.id })

test('what has become of a creation is told by its tasks', () => {
  const open = { executing: false, attentionRequired: true }
  const lostText = task('write', { status: 'unknown', retryTaskId: 'again', ...open })
  const rows: [string, TaskView[]][] = [
    ['draft 草稿', []],
    ['draft 草稿', [task('talk', { status: 'new' })]],
    ['running 生成中', [task('talk', { status: 'new', executing: true })]],
    ['running 生成中', [task('speech', { status: 'running' })]],
    ['running 正在恢复', [task('talk', { status: 'unknown', executing: true })]],
    ['failed 结果待核对', [task('talk', { status: 'unknown', ...open })]],
    ['failed 待继续合成', [task('render', { status: 'interrupted', ...open })]],
    ['failed 恢复已暂停', [task('render', { status: 'interrupted', recoveryPaused: true, ...open })]],
    ['rendering 成片合成中', [task('render', { status: 'running', stage: 'planning' })]],
    ['rendering 特效渲染中', [task('render', { status: 'running', stage: 'capture' })]],
    ['running 正在写第 2 条', [task('autopilot', { status: 'running', message: '正在写第 2 条' })]],
    ['running 排队中', [task('autopilot', { status: 'new' })]],
    ['failed 需处理', [speech, task('autopilot', { status: 'failed', updatedAt: 900, script: '你好 ' })]],
    ['draft 草稿', [task('autopilot', { status: 'failed', script: '' })]],
    ['failed 需处理', [task('talk', { status: 'failed' }), speech]],
    ['draft 草稿', [task('write', { id: 'again', status: 'succeeded' }), lostText]],
    [
      'failed 需处理',
      [task('render', { status: 'unknown', needsNewCall: true, updatedAt: 900, ...open }), talk, speech],
    ],
    ['packaging 待风格设定', [talk, speech]],
    ['packaging 待风格设定', [task('render', { status: 'running' }, { previewSeconds: 8 }), talk, speech]],
    ['packaging 待风格设定', [task('render', { status: 'succeeded' }, { mainId: 'earlier' }), talk, speech]],
    ['completed 已完成', [task('render', { status: 'succeeded' }, { mainId: talk.id }), talk, speech]],
    [
      'completed 已完成',
      [
        task('render', { status: 'running', aside: true, internal: true }, { mainId: talk.id }),
        task('render', { status: 'succeeded' }, { mainId: talk.id }),
        talk,
        speech,
      ],
    ],
    ['packaging 待风格设定', [task('talk', { status: 'running' }, { segmentOf: talk.id }), talk, speech]],
    ['packaging 待风格设定', [task('speech', { status: 'unknown', ...open }, { text: '再见' }), talk, speech]],
    ['failed 结果待核对', [task('speech', { status: 'unknown', ...open }, { text: '你好' }), talk, speech]],
  ]
  for (const [expected, tasks] of rows) assert.equal(labelOf(tasks), expected)

  const unwritten = task('write', { status: 'unknown', needsNewCall: true, ...open })
  assert.equal(labelOf([unwritten], stateOf()), 'failed 需处理')
  assert.equal(labelOf([unwritten]), 'draft 草稿', 'the user has written it')

  const retried = task('render', { status: 'failed', retryTaskId: 'next' })
  const retry = task('render', { id: 'next', status: 'succeeded' }, { planningRetryOf: retried.id })
  const final = (works: object[] = []) =>
    labelOf([retry, retried, talk, speech], stateOf({ script: '你好', planId: 'next' }, works))
  assert.deepEqual([final(), final([{ id: 'next' }])], ['completed 已完成', 'completed 已保存'])
})

test('a creation goes by its script until the user names it', () => {
  const { title } = vocaretCreations
  const script = '主花一支就够，剩下的交给叶材。颜色不超过三种。'
  const names = [
    {},
    { script },
    { title: '未命名创作', script },
    { title: ' 搭花 ', script },
    { script: '字'.repeat(30) },
    { subject: '养花 · 2' },
    { subject: '养花 · 2', script },
  ]
  assert.deepEqual(names.map(title), [
    '未命名创作',
    '主花一支就够，剩下的交给叶材',
    '主花一支就够，剩下的交给叶材',
    '搭花',
    '字'.repeat(24),
    '养花 · 2',
    '主花一支就够，剩下的交给叶材',
  ])
})

test('a changed script, presenter or quality makes a finished video old', () => {
  const made = [talk, speech]
  const works = [{ id: talk.id, sourceKind: 'talk', outputId: 'o' }]
  assert.equal(labelOf(made, stateOf({ script: '你好' }, works)), 'completed 口播已保存')
  assert.equal(labelOf(made, stateOf({ script: '再见' }, works)), 'draft 草稿')
  assert.equal(labelOf(made, stateOf({ script: '你好', appearanceChangedAt: talk.createdAt + 1 })), 'draft 草稿')
  assert.equal(labelOf(made, stateOf({ script: '你好', quality: 'high' })), 'draft 草稿')
  assert.equal(
    labelOf(made, stateOf({ script: '你好', quality: 'high', retainedMainId: talk.id })),
    'packaging 待风格设定',
  )
})

test('creations that only tasks know of are added with what was chosen for them; deleted ones stay away', () => {
  const state = stateOf()
  state.creatorDrafts = { p: { script: '旧' }, gone: {} }
  state.deletedCreationIds = ['deleted']
  const of = (creationId: string, task: TaskView) => ({ ...task, payload: { ...task.payload, creationId } }) as TaskView
  const made = of('new', task('talk', { updatedAt: 900 }, { speechId: speech.id, characterId: 'a', resolution: '2k' }))
  const alone = task('speech', {}, { creationId: 'q', alone: true }) // the library's own, under its project's id
  const tasks = [of('deleted', task('speech')), alone, made, speech]
  for (const _ of [1, 2]) migrate(state, tasks)
  assert.deepEqual(
    state.creations.map(({ id }) => id),
    ['c', 'p', 'new'],
  )
  assert.equal(state.creations[2]!.updatedAt, 900)
  const { script, resolution, appearance, step } = state.creatorDrafts.new!
  assert.deepEqual([script, resolution, appearance, step], ['你好', '2k', 'a', 0])
})

test('a creation is not removed while it is worked on', () => {
  const state = stateOf()
  assert.throws(() => remove(state, 'c', [task('speech', { status: 'running' })]), /请等待生成任务结束后再删除/)
  assert.equal(remove(state, 'c'), true)
  assert.deepEqual([state.creations, state.creatorDrafts, state.deletedCreationIds], [[], {}, ['c']])
  assert.equal(remove(state, 'c'), false)
})

test('where standard videos can not be made the draft moves to high quality, unless one has been begun', () => {
  const unable = { hardware_state: 'unsupported', hardware_supported: false } as TalkCapabilities['qualities']
  const draft = (): Partial<CreatorDraft> => ({ quality: 'standard', script: '你好', resolution: '1080p' })
  const moved = (tasks: TaskView[], able = unable, stored = draft()) =>
    reconcileTalkQuality(stored, 'c', tasks, able) && stored

  assert.equal(moved([], { ...unable, cloud_standard: true }), false)
  assert.equal(moved([task('talk', { status: 'queued' })]), false)
  assert.ok(moved([task('talk', { status: 'new' })]), 'nothing was sent')
  const parent = task('talk', { status: 'new' })
  assert.equal(pendingStandardTalk([parent, task('talk', { remoteId: 'r' }, { segmentOf: parent.id })], 'c'), parent)

  const result = moved([talk, speech])
  assert.ok(result)
  assert.deepEqual([result.quality, result.resolution, result.retainedMainId], ['high', '768p', talk.id])
  assert.equal(moved([talk, speech], unable, result), false, 'a second time changes nothing')
})
