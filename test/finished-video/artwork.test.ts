import assert from 'node:assert/strict'
import { test } from 'node:test'
import { faults } from '../../dev/stand-ins/models/faults.ts'
import { createDefaultVisualElements } from '../../src/shared/video/visual-elements.ts'
import { openWithTalk } from './talk.ts'

test('a video whose graphics never end is finished without them, and gets new ones when the user asks', async t => {
  const { engine, host, own, mainId } = await openWithTalk(t)
  Object.assign(faults, { artworkLoops: true, artworkStaysWrong: true })
  const visualElements = createDefaultVisualElements()
  const video = await host.render({ ...own, mainId, style: 'elements', visualElements, subtitleMode: 'burned' })
  assert.equal(video.plan!.generatedArtworkFallback!.reason, '专属画面执行超时')
  assert.deepEqual(video.warnings, ['专属动效未通过检查，已使用分镜动效完成制作，可重新制作专属动效'])

  const again = await host.retryPlanning(video.id)
  assert.notEqual(again.id, video.id)
  assert.equal(again.plan!.generatedArtwork!.validated, true)
  assert.deepEqual([again.plan!.generatedArtworkFallback, again.warnings], [undefined, []])
  await assert.rejects(host.retryPlanning(again.id), { message: '该任务无需重新编排' })

  // A picture that is part of the graphics may be deleted before the video is made.
  const task = engine.find('render', again.id)!
  const plan = structuredClone(task.plan!)
  plan.generatedArtwork!.assetIds.push('material-gone')
  Object.assign(task, { status: 'planned', plan })
  const planned = {
    ...own,
    mainId,
    style: 'elements',
    visualElements,
    subtitleMode: 'burned',
    planId: again.id,
  } as const
  assert.equal((await host.render(planned)).plan!.generatedArtworkFallback!.reason, '专属画面的素材已移除')
})
