import assert from 'node:assert/strict'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import type { Task } from '../../../shared/tasks/task.ts'
import { colorThemes } from '../../../shared/video/color-themes.ts'
import type { RenderInput } from '../../../shared/video/render-config.ts'
import type { ChatRequest } from '../../../shared/video/storyboard-chunks.ts'
import { createDefaultVisualElements } from '../../../shared/video/visual-elements.ts'
import { Engine } from '../../tasks/engine.ts'
import { planRender } from './planning.ts'

const COLOURS = colorThemes.navy!

/** A render of a minute and a half, and a model that answers as the test says. */
async function open(t: TestContext, ...answers: (object | string | Error)[]) {
  const root = mkdtempSync(join(tmpdir(), 'planning-'))
  t.after(() => rmSync(root, { recursive: true }))
  const engine = new Engine(root)
  const asked: ChatRequest[] = []
  engine.gateway = {
    ...engine.gateway,
    async call(_: unknown, question?: unknown) {
      asked.push(question as ChatRequest)
      const answer = answers.shift()!
      if (answer instanceof Error) throw answer
      const content = typeof answer === 'string' ? answer : JSON.stringify(answer)
      return { choices: [{ finish_reason: 'stop', message: { content } }] } as never
    },
  }
  const visualElements = { ...createDefaultVisualElements(), theme: 'smart' }
  const input = {
    projectId: 'p',
    visualElements,
    style: 'elements',
    outputFrame: { width: 1080, height: 1920 },
    disabledEffects: [],
  } as unknown as RenderInput
  const task = await engine.task('render', input)
  const script = Array.from({ length: 9 }, (_, i) => `这是第${'一二三四五六七八九'[i]}个十秒里说的话。`)
  const cues = script.map((text, i) => ({ start: i * 10, end: i * 10 + 9, text, sentenceIndex: i }))
  const plan = (of: Task<'render'> = task) =>
    planRender(engine, of, { cues, script: script.join(''), duration: 90, materials: [] })
  return { engine, task, asked, answers, plan }
}

const scene = (at: number) => ({
  segmentStart: at,
  segmentEnd: at,
  type: 'statement',
  goal: '说明',
  heading: `标题${at}`,
  items: ['一点'],
})

/** The scenes that do more than write what is said. */
const planned = ({ plan }: Task<'render'>) => plan!.scenes!.filter(({ type }) => type !== 'presenter')

test('a long narration is planned in parts, none of them asked for twice', async t => {
  const reply = { title: '标题', scenes: [scene(1)], visualTheme: COLOURS }
  const { task, asked, answers, plan } = await open(t, reply, new Error('连接中断'))
  await assert.rejects(plan(), { message: '连接中断' })
  assert.deepEqual(
    task.storyboardChunks!.map(({ first, end, state }) => [first, end, state]),
    [
      [0, 5, 'succeeded'],
      [5, 9, 'unknown'],
    ],
  )
  await assert.rejects(plan(), { message: '该段分镜响应未知，已保留完成片段，请明确重新编排' })
  assert.equal(asked.length, 2)

  task.storyboardChunks![1] = { first: 5, end: 9, state: 'new' } // the user asked for it again
  answers.push({ scenes: [scene(0)], visualTheme: { ...COLOURS, accent: '#FFFFFF' } })
  await plan()
  assert.match(asked[2]!.messages[0]!.content, /沿用视觉主题 .*#B4C9E5/)
  assert.deepEqual(
    planned(task).map(({ heading, start }) => [heading, Math.floor(start)]),
    [
      ['标题', 0], // nothing else would be said in the first picture
      ['标题1', 10],
      ['标题0', 50],
    ],
  )
  assert.equal(task.plan!.visualTheme!.accent, '#B4C9E5')
})

test('a model on this machine is told what was wrong, three times at most', async t => {
  const good = { scenes: [scene(0)], visualTheme: COLOURS }
  const { task, asked, plan } = await open(t, good, { title: '只有标题' }, good, good, '不是JSON', '[]', {})
  task.payload.executionMode = 'local'
  await plan()
  assert.equal(planned(task).length, 4) // the title comes first
  const correction = asked[2]!.messages[2]!.content
  assert.match(correction, /分镜缺少有效scenes.*从0到2/)

  delete task.plan
  task.localStoryboardChunks![2] = { first: 6, end: 9, attempts: [] }
  const exhausted = { message: '本地分镜仍未通过结构检查，未进入动效生成；请调整文案后明确重新编排' }
  await assert.rejects(plan(), exhausted)
  assert.deepEqual([task.localPlanningExhausted, asked.length], [true, 7])
  await assert.rejects(plan(), exhausted)
  assert.equal(asked.length, 7)
})

test('a refusal before the question leaves nothing open; a lost answer does', async t => {
  const { engine, task, asked, plan } = await open(t, new Error('连接中断'))
  const { admit } = engine.gateway
  engine.gateway.admit = async () => {
    throw new Error('积分不足')
  }
  await assert.rejects(plan(), { message: '积分不足' })
  assert.equal(task.planningAttempt, undefined)
  engine.gateway.admit = admit
  await assert.rejects(plan(), { message: '连接中断' })
  task.storyboardChunks = undefined // as of a short narration, which is one question
  await assert.rejects(plan(), { message: /^上次画面编排的响应未知/ })
  assert.equal(asked.length, 1)
})
