import assert from 'node:assert/strict'
import { test } from 'node:test'
import { openWorkshop } from '../../../../dev/stand-ins/account/workshop.ts'
import { shipped } from '../../base/resources.ts'
import { TaskRecovery } from '../../tasks/task-recovery.ts'
import { analyze, characterAnalysisKind, readPresenter, saveMetadata } from './character-analysis.ts'
import { importCharacters } from './presenter-import.ts'

const TRANSPORT = '/api/vocaret/transport'

test('a presenter is described once, whatever happens to the answer', async t => {
  const { engine, fault, insight } = await openWorkshop(t, { 'character-analysis': characterAnalysisKind })
  const [{ id } = { id: '' }] = await importCharacters(engine, [shipped('characters', 'ruoxi.mp4')])
  await fault({ endpoint: TRANSPORT, done: true, how: 'drop' })
  await assert.rejects(analyze(engine, { id, projectId: 'p' }))
  assert.equal(engine.state.characters[0]?.analysis?.status, 'unknown')

  await Promise.all(new TaskRecovery(engine).tick())
  const { character } = await analyze(engine, { id })
  assert.ok(character.description!.length > 50 && character.analysis?.suitableContent?.length)
  const [task] = engine.state.tasks
  assert.deepEqual([task?.status, task?.artifacts, task?.callContext?.character_name], ['succeeded', {}, 'ruoxi'])
  const { ledger, calls } = await insight()
  assert.equal(ledger.filter(({ kind }) => kind === 'TASK_DEBIT').length, 1)
  assert.equal(calls.filter(({ endpoint }) => endpoint === TRANSPORT).length, 2)
})

test('answers and face checks are kept within their limits', async t => {
  const reply = (content: object, finish_reason = 'stop') => ({
    choices: [{ finish_reason, message: { content: `\`\`\`json\n${JSON.stringify(content)}\n\`\`\`` } }],
  })
  const suitableContent = Array.from({ length: 10 }, (_, i) => i)
  const kept = readPresenter(reply({ description: '描'.repeat(15), clothing: '衣'.repeat(200), suitableContent }))
  assert.deepEqual([kept.clothing?.length, kept.suitableContent?.length, kept.scene], [160, 8, ''])
  const incomplete = { message: '形象理解返回内容不完整，请核对原请求' }
  assert.throws(() => readPresenter(reply({ description: '描'.repeat(14) })), incomplete)
  assert.throws(() => readPresenter(reply({ description: '描'.repeat(15) }, 'length')), incomplete)

  const { engine } = await openWorkshop(t)
  engine.state.characters.push({ id: 'person' } as never)
  const check = (hits: number, samples: number, confidence = 0.9) =>
    saveMetadata(engine, { id: 'person', detection: { hits, samples, confidence } })
  assert.equal((await check(2, 20)).detection?.hits, 2)
  for (const [hits, samples, confidence] of [
    [1, 5],
    [3, 2],
    [2, 21],
    [2, 5, 1.1],
  ] as const)
    await assert.rejects(check(hits, samples, confidence), { message: '人物检测结果无效' })
})
