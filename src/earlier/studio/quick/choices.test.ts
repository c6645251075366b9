/*
 * Checks how the voice, title, script and frame of a quick video follow from the choices and the
 * presenter, and which missing choice is refused with which message.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Presenter, QuickChoices } from '../services.ts'
import { newChoices, quickSnapshot, vcSelected, vcWrite, voiceOf } from './choices.ts'

/**
 * 1080 by 1920, which the snapshot is expected to label as 9:16.
 */
const appearance = { id: 'warm', name: '店内暖光', video: 'blob:1', width: 1080, height: 1920, duration: 6 }
const person: Presenter = { id: 'xiaoman', name: '小满', description: '', voice: 'own', appearances: [appearance] }
const choices = (changes: Partial<QuickChoices> = {}) => ({ ...newChoices(true), ...changes })

test('a video is made of what was chosen, or of what the presenter has', () => {
  // An empty voiceId differs from a missing one: missing falls back to the presenter's `own`,
  // empty means no voice.
  const silent = { ...person, appearances: [{ ...appearance, voiceId: '' }] }
  assert.equal(voiceOf(choices(), vcSelected([person], choices())), 'own')
  assert.equal(voiceOf(choices(), vcSelected([silent], choices())), '', 'an appearance may have no voice')
  assert.equal(voiceOf(choices({ voice: 'morning' }), vcSelected([silent], choices())), 'morning')

  const { title, script, outputFrame } = quickSnapshot(choices(), vcSelected([person], choices()))
  // Spreading counts code points, not UTF-16 units.
  assert.deepEqual([[...title].length, outputFrame.label], [24, '竖版 9:16'])
  assert.equal(script.split('\n\n')[0], '今天，想和你聊聊介绍鲜花日常养护的三个小技巧，适合刚开始养花的朋友。')
  // The exclamation marks typed at the end must not stand before the sentence's own full stop.
  assert.match(vcWrite('养花！！'), /^今天，想和你聊聊养花。\n/)

  // Each case spoils one thing in an otherwise complete set, so its message can have only that
  // cause.
  const refusals: [Partial<QuickChoices>, Presenter[], string][] = [
    [{}, [], '请先选择一个已上传视频的出镜形象'],
    [{}, [silent], '请设置口播音色'],
    [{ direction: ' ' }, [person], '请填写创作方向'],
    [{ mode: 'fine' }, [person], '请填写口播文案'],
  ]
  for (const [changes, people, message] of refusals) {
    const chosen = choices(changes)
    assert.throws(() => quickSnapshot(chosen, vcSelected(people, chosen)), { message })
  }
})
