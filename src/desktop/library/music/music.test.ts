import assert from 'node:assert/strict'
import { type TestContext, test } from 'node:test'
import { fakeModels, tone } from '../../../../test/narration/fake-models.ts'
import { hash } from '../../base/digest.ts'
import { generateMusic, musicKind, resumeMusic } from './music-generation.ts'

const WISH = { name: '晨光', prompt: '轻快的钢琴', duration: 30 }

function open(t: TestContext, seconds = 30) {
  const music = tone(seconds)
  const done = { instrumental_processing: { output_sha256: hash(music) } }
  const models = fakeModels(t, {
    '/music/tasks': () => ({ id: 'm-1' }),
    '/music/tasks/m-1': () => ({ status: 'succeeded', result: done }),
    '/music/tasks/m-1/audio': () => music,
  })
  Object.assign(models.engine.kinds, { music: musicKind })
  return models
}

test('ordered music becomes a material of its project', async t => {
  const { engine, asked } = open(t)
  await assert.rejects(generateMusic(engine, 'p', { ...WISH, duration: 45 }), { message: /^请填写音乐名称/ })
  const id = await generateMusic(engine, 'p', WISH)
  await assert.rejects(generateMusic(engine, 'p', { ...WISH, name: '黄昏' }), { message: '请等待当前音乐生成完成' })
  const result = await resumeMusic(engine, id)
  assert.equal(result.duration, 30)
  const [material] = engine.state.materials
  assert.deepEqual([material?.title, material?.category], ['晨光', 'AI 配乐'])
  assert.equal(engine.find('music', id)?.assetId, material?.id)
  assert.equal(asked.filter(call => call.startsWith('POST')).length, 1)
})

test('music is never ordered twice, and only taken whole', async t => {
  const { engine, answers, asked } = open(t, 121)
  answers['/music/tasks'] = () => Promise.reject(new Error('连接中断'))
  const id = await generateMusic(engine, 'p', WISH)
  await engine.inflight.get(id)?.catch(() => {})
  const task = engine.find('music', id)!
  await assert.rejects(resumeMusic(engine, id), { message: '原音乐请求结果待核对，请保留任务编号' })
  assert.deepEqual([task.status, asked.length], ['unknown', 1])

  answers['/music/tasks'] = () => ({ id: 'm-1' })
  await assert.rejects(resumeMusic(engine, id, { retryUnsubmitted: true }), { message: /^生成的音乐无法使用/ })
  answers['/music/tasks/m-1/audio'] = () => tone(20)
  await assert.rejects(resumeMusic(engine, id), { message: '音乐校验不一致，请保留原任务' })
  assert.deepEqual(engine.state.materials, [])

  answers['/music/tasks/m-1'] = () => ({ status: 'failed', message: '描述里有歌手的名字，请改写后重试' })
  await assert.rejects(resumeMusic(engine, id), { message: /^描述里有歌手的名字/ })
  assert.deepEqual([task.status, task.message], ['failed', '描述里有歌手的名字，请改写后重试'])
  assert.notEqual(await generateMusic(engine, 'p', WISH), id)
})
