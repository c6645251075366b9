/*
 * Runs buildSingleSnapshot against a small library built afresh for each case, so that a case
 * states only how it differs from a complete narration. The first test reads the resolved snapshot
 * and the second the errors, where a null snapshot is asserted before the codes are compared.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { buildSingleSnapshot, type SharedResource, type SingleProject } from './single-creation-model.ts'

/**
 * Spreading false adds nothing, so a voice gets no person or size. `more` comes last and can
 * therefore replace what a video is given here.
 */
const resource = (id: string, role: string, more: Partial<SharedResource> = {}): SharedResource => ({
  id,
  role,
  name: id,
  state: 'ready',
  source: 'local',
  analysis: 'manual',
  ...(role === 'video' && { personId: 'zhou', metadata: { width: 1080, height: 1920 } }),
  ...more,
})

/** A library in which everything is there for a narration, but for what a case changes. */
function narration(
  changes: {
    script?: string
    fixed?: string
    voiceId?: string
    profile?: SingleProject['single']['profile']
    resources?: SharedResource[]
  } = {},
) {
  // The blank line and the spaces show the trimming: the space before the inner line break stays
  // in the script but not in the title. An empty voiceId lets the voice of the person stand in.
  const { script = '\n 早上好 \n今天聊聊花', fixed, voiceId = '', profile } = changes
  // The missing video comes first, so that getting 'near' proves that a ready one is preferred to
  // the first.
  const resources = changes.resources ?? [
    resource('missing', 'video', { state: 'missing' }),
    resource('near', 'video', { appearanceName: '近景' }),
    resource('warm', 'voice'),
  ]
  return buildSingleSnapshot({
    draft: { script, projectId: 'p', subtitle: 'simple' },
    state: { people: [{ id: 'zhou', name: '周野', voiceId: 'warm' }], resources },
    project: {
      pool: resources.map(({ id }) => id),
      personIds: ['zhou'],
      single: { personId: 'zhou', voiceId, fixed: fixed ? { video: fixed } : {}, profile },
    },
  })
}

test('a narration is resolved from what its project has chosen', () => {
  const { errors, snapshot } = narration()
  assert.deepEqual(errors, [])
  const { title, script, personName, appearanceId, appearanceName, voiceId, ratio, subtitle, subtitlePreset } =
    snapshot!
  assert.deepEqual([title, script, personName], ['早上好', '早上好 \n今天聊聊花', '周野'])
  assert.deepEqual([appearanceId, appearanceName, voiceId], ['near', '近景', 'warm'])
  assert.deepEqual([ratio, subtitle, subtitlePreset, snapshot!.projectId], ['portrait', 'template', 'clean', 'p'])
  assert.equal(snapshot!.allocation.overridden, false)
  assert.equal(narration({ profile: 'landscape' }).snapshot!.outputFrame.ratio, '16:9')
  // The same video is picked without `fixed`; the flag tells that it was fixed, not that the
  // result differs.
  assert.equal(narration({ fixed: 'near' }).snapshot!.allocation.overridden, true)
})

test('everything that a narration lacks is named, in the order of its form', () => {
  const problems = (changes: Parameters<typeof narration>[0]) => {
    const { errors, snapshot } = narration(changes)
    assert.equal(snapshot, null)
    // One code covers two messages, so here the message is compared instead.
    return errors.map(({ code, message }) => (code === 'VIDEO_UNAVAILABLE' ? message : code)).join(' ')
  }
  const voice = resource('warm', 'voice')
  const video = (more: Partial<SharedResource>) => ({ resources: [resource('v', 'video', more), voice] })
  // A voice that was chosen and is gone isn't replaced by 'warm', the voice of the person.
  assert.equal(problems({ script: ' \n', voiceId: 'gone' }), 'SCRIPT_EMPTY VOICE_REQUIRED')
  assert.equal(problems({ fixed: 'gone' }), 'APPEARANCE_REQUIRED')
  assert.equal(problems({ resources: [] }), 'APPEARANCE_REQUIRED VOICE_REQUIRED')
  for (const more of [{ disabled: true }, { retiredAppearance: true }, { personId: 'qiu' }])
    assert.equal(problems(video(more)), 'APPEARANCE_REQUIRED')
  assert.equal(problems(video({ state: 'checking' })), '视频正在读取，请稍候')
  // The size is unknown here too, but it is asked for only once a video is ready, so a single
  // problem is told.
  assert.equal(problems(video({ state: 'failed', metadata: {} })), '形象视频不可用，请重新上传或更换形象')
  assert.equal(problems(video({ metadata: {} })), 'VIDEO_SIZE_UNKNOWN')
})
