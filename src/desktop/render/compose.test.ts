/*
 * Exercises `compose` on an Engine in a temporary folder, with a talk that is marked as finished
 * by hand. An accepted configuration stores its render task and then fails, because the speech has
 * no sound. The tests make use of that: they take the stored task, set its state themselves and
 * look at how the next call treats it.
 */
import assert from 'node:assert/strict'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import type { SpeechInput } from '../../shared/narration/speech-request.ts'
import type { TalkInput } from '../../shared/narration/talk-request.ts'
import type { TaskResult } from '../../shared/tasks/task.ts'
import type { RenderConfig } from '../../shared/video/render-config.ts'
import { createDefaultVisualElements } from '../../shared/video/visual-elements.ts'
import { Engine } from '../tasks/engine.ts'
import { compose } from './compose.ts'
import { derive } from './planning/plan-operations.ts'

async function openWithTalk(t: TestContext) {
  const root = mkdtempSync(join(tmpdir(), 'compose-'))
  t.after(() => rmSync(root, { recursive: true }))
  const engine = new Engine(root)
  const speech = await engine.task('speech', { projectId: 'p', text: '你好。' } as SpeechInput)
  const talk = await engine.task('talk', { projectId: 'p', speechId: speech.id } as TalkInput)
  const media = { duration: 5, width: 1080, height: 1920, video: true, audio: true, bytes: 1 }
  // `compose` takes a talk that has succeeded even without an output file, and reads its duration
  // from the media.
  Object.assign(talk, { status: 'succeeded', media })
  return { engine, config: { projectId: 'p', mainId: talk.id } satisfies RenderConfig }
}

/** A render as it stands in the store after its configuration was accepted. */
async function stored(engine: Engine, config: RenderConfig) {
  await assert.rejects(compose(engine, config)) // the narration has no sound to be aligned
  // The rejected call returns no id, so the task is looked up by its operation; the store holds a
  // single render at this point.
  return engine.find('render', engine.state.tasks.find(({ operation }) => operation === 'render')!.id)!
}

test('a configuration that can not be made is refused and leaves no task', async t => {
  const { engine, config } = await openWithTalk(t)
  // Counted after the speech and talk were made, so an equal count at the end shows that no
  // refused configuration left a task behind.
  const before = engine.state.tasks.length
  for (const [change, message] of [
    [{ subtitleMode: 'none' }, '字幕合成模式无效'],
    [{ creationId: 'other' }, '请先在当前工程生成口播视频'],
    [{ visualElements: { theme: 'none' } }, '配色与质感选项无效'],
    [{ subtitlePreset: 'unknown' }, '字幕模板无效'],
    [{ musicId: 'unknown' }, '背景音乐无效'],
    [{ style: 'unknown' }, '画面包装配置无效'],
    [{ volume: Number.NaN }, '画面包装配置无效'],
    [{ materials: 'all' }, '画面包装配置无效'],
    [{ soundMode: 'loud' }, '音效设置无效'],
    [{ style: 'elements' }, '请选择风格要素'],
    [{ previewSeconds: 8.5 }, '试看时长无效'],
    [{ planId: 'unknown' }, '画面配置已变化，请重新预览'],
  ] as const)
    await assert.rejects(compose(engine, { ...config, ...(change as object) }), { message })
  assert.equal(engine.state.tasks.length, before)
})

test('only the video that was asked for is answered with a running one', async t => {
  const { engine, config } = await openWithTalk(t)
  const running = await stored(engine, config)
  running.status = 'running'
  const result = { id: running.id } as TaskResult
  // Stands in for work under way: `compose` looks for a running promise under the task's id.
  engine.inflight.set(running.id, Promise.resolve(result))
  // Another volume still joins the running render, because open renders are matched by project,
  // creation and talk, not by their settings. Without a planId the call counts as asking for that
  // very video.
  assert.equal(await compose(engine, { ...config, volume: 30 }), result)
  assert.equal(await compose(engine, { ...config, planId: running.id }), result)
  // The derived plan has an id of its own, so the running result would be a different video from
  // the one asked for.
  const edited = await derive(engine, running, { revision: 'edited' })
  await assert.rejects(compose(engine, { ...config, planId: edited.id }), { message: '当前成片仍在合成，请稍后重试' })
})

test('a plan serves its own configuration, and an open question is not asked anew', async t => {
  const { engine, config } = await openWithTalk(t)
  const choice = { ...config, style: 'elements', visualElements: createDefaultVisualElements() }
  const task = await stored(engine, choice)
  const changed = { message: '画面配置已变化，请重新预览' }
  await assert.rejects(compose(engine, { ...choice, planId: task.id, volume: 30 }), changed)
  // The configuration is unchanged now, and it is the version of the plan's form that gets it
  // refused.
  task.payload.compositionVersion = 12
  await assert.rejects(compose(engine, { ...choice, planId: task.id }), changed)

  task.status = 'unknown'
  // An attempt without a plan leaves open whether the planning went through, so a call without
  // leave to ask again has to stop.
  task.planningAttempt = { startedAt: 0, state: 'unknown' }
  const open = { message: '原成片任务仍待核对，请查看原任务；没有重复合成' }
  await assert.rejects(compose(engine, config), open)

  const file = join(engine.root, 'video.mp4')
  writeFileSync(file, 'video')
  engine.register('output', file)
  // The version is raised again, since 12 would be refused. A succeeded task is answered with its
  // stored result before any work starts, so the id and the output stay the same.
  Object.assign(task, { status: 'succeeded', outputId: 'output', payload: { ...task.payload, compositionVersion: 15 } })
  const again = await compose(engine, { ...choice, planId: task.id, planOnly: true })
  assert.deepEqual([again.id, again.outputId], [task.id, 'output'])
})
