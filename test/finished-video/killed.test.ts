import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { readdirSync } from 'node:fs'
import { createInterface } from 'node:readline'
import { test } from 'node:test'
import { probe } from '../../src/desktop/base/media.ts'
import type { TaskResult } from '../../src/shared/tasks/task.ts'
import type { RenderConfig } from '../../src/shared/video/render-config.ts'
import { createDefaultVisualElements } from '../../src/shared/video/visual-elements.ts'
import { program } from '../program.ts'
import { openWithTalk } from './talk.ts'

interface Event {
  id?: string
  stage?: string
  status?: string
  progress?: number
  result?: TaskResult
  error?: string
}

const LOOKS: Record<string, Partial<RenderConfig>> = {
  classic: { style: 'highlight' },
  designed: { style: 'elements', visualElements: createDefaultVisualElements(), musicId: 'morning-light' },
}

test('a video is finished by whoever opens the library next, and its plan is asked for once', async t => {
  const { folder, server, own, mainId, insight, close, engine } = await openWithTalk(t)
  await close()

  /** Lets a back end make one call; it is killed at the first event that `kill` finds. */
  async function call(
    operation: 'render' | 'retryPlanning' | 'resumeTask',
    payload: unknown,
    kill?: (event: Event) => boolean,
  ): Promise<Event[]> {
    const args = [...program('test/finished-video/back-end.ts'), folder, server, operation, JSON.stringify(payload)]
    const child = spawn(process.execPath, args, { stdio: ['pipe', 'pipe', 'inherit'] })
    const ended = once(child, 'exit')
    const events: Event[] = []
    for await (const line of createInterface(child.stdout)) {
      const event: Event = JSON.parse(line)
      events.push(event)
      if (kill?.(event)) child.kill('SIGKILL')
      else child.stdin.write('\n')
    }
    await ended
    if (kill) assert.equal(child.signalCode, 'SIGKILL', JSON.stringify(events.at(-1)))
    return events
  }
  const questions = async () => (await insight()).calls.filter(({ model }) => model === '/v1/chat/completions').length

  for (const [look, choice] of Object.entries(LOOKS))
    await t.test(look, async () => {
      const config = { ...own, mainId, subtitleMode: 'burned', subtitlePreset: 'clean', ...choice }
      const before = await questions()
      const planning = await call('render', config, ({ stage }) => stage === 'planning')
      const { id } = planning.at(-1)!
      const refused = await call('render', config)
      assert.equal(refused.at(-1)!.error, '原成片任务仍待核对，请查看原任务；没有重复合成')

      const rendering = await call(
        'retryPlanning',
        id,
        ({ progress = 0, status }) => status === 'running' && progress > 40,
      )
      const again = rendering.at(-1)!.id!
      assert.notEqual(again, id)
      await call('resumeTask', again, ({ stage }) => stage === 'checking')
      const last = await call('resumeTask', again)
      const { result } = last.at(-1)!
      assert.ok(result, JSON.stringify(last.at(-1)))
      assert.ok(!last.some(({ stage }) => stage === 'capture'), 'the finished file is taken up')
      assert.ok((await questions()) - before <= 2)

      const { width, height, duration } = await probe(`${engine.root}/outputs/${again}.mp4`)
      const talk = engine.find('talk', mainId)!.media!
      assert.deepEqual([width, height], [talk.width, talk.height])
      assert.ok(Math.abs(duration - talk.duration) < 0.25)
      const left = readdirSync(`${engine.root}/outputs`).filter(name => name.startsWith(again))
      assert.deepEqual(
        left.sort(),
        ['.jpg', '.mp4', '.srt', '.vtt'].map(ending => again + ending),
      )
      const doubts = result.quality!.checks.filter(({ status }) => status === 'warning' || status === 'fail')
      assert.deepEqual(doubts, [])
    })
})
