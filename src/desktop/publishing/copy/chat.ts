import type { ModelAnswer } from '../../../shared/model-answer.ts'
import type { ExecutionRoute, Task } from '../../../shared/tasks/task.ts'
import { hash } from '../../base/digest.ts'
import { answerText, askLanguageModel, parseJSON } from '../../models/language-model.ts'
import { readAnswer } from '../../models/proof.ts'
import type { Engine } from '../../tasks/engine.ts'
import { once } from '../../tasks/execution.ts'
import type { TaskKind } from '../../tasks/kinds.ts'
import { fingerprint, openId } from '../../tasks/local-routing.ts'
import type { PaidQuestion, TextQuestion } from './ask.ts'

// Questions to the language model for the words of a publication. The same question under the same key is one task,
// charged once: however often it is asked, after whatever went wrong, its one answer comes back.

const CHANGED = '账号已变化，请使用原账号继续发布信息生成'

export const publishCopyKind: TaskKind<'publish-copy'> = {
  capability: () => 'SCRIPT',
  recoverable: () => false, // its publication asks again
  complete: (_, { status, textResult }) => status === 'succeeded' && !!textResult,
}

type Copy = Task<'publish-copy'>

/** The parsed answer. */
export async function chat(engine: Engine, question: TextQuestion): Promise<unknown> {
  const { account } = engine
  const user = account?.token ? account.user?.id : undefined
  if (!account || !user) throw new Error('请先登录岚音')
  const assertSame = account.guard(CHANGED)
  const task = await taskOf(engine, question, user)
  if (task.billingOwner !== user || task.payload.purpose !== 'publish-metadata')
    throw new Error('原发布信息属于其他账号或用途，请继续原任务')
  return once(engine, task, async () => {
    assertSame()
    if (task.textResult) return JSON.parse(task.textResult.text)
    await engine.notify(task, 'running', { stage: 'publish-metadata' })
    const { messages } = question
    const answer = await askLanguageModel(engine.gateway, {
      model: 'Qwen3.8',
      messages,
      temperature: 0.4,
      max_tokens: 2500,
    })
    assertSame()
    const { value, ...said } = readAnswer(answer, written)
    const textResult = { text: JSON.stringify(value), ...said, taskId: task.id }
    await engine.notify(task, 'succeeded', { stage: 'complete', textResult })
    return value
  })
}

function written(answer: ModelAnswer) {
  const text = answerText(answer)
  if (text === undefined) throw new Error('发布文案返回不完整，请查看原任务')
  const value = parseJSON(text)
  if (value === undefined) throw new Error('模型未返回有效 JSON')
  return { value, model: answer.model, usage: answer.usage }
}

async function taskOf(engine: Engine, { key, projectId, mode, messages }: TextQuestion, user: string): Promise<Copy> {
  const find = (id: string) => engine.find('publish-copy', id) as Task | undefined
  const id = await openId(engine, tries => hash(key + JSON.stringify(messages) + (tries || '')).slice(0, 32), find)
  const known = engine.find('publish-copy', id)
  if (known) return known
  const input = { projectId, purpose: 'publish-metadata' as const, publishingOperation: key, messages }
  return engine.add<'publish-copy'>({
    id,
    operation: 'publish-copy',
    payload: { ...input, ...(await routeOf(engine, mode, 'publish-copy', input)) },
    billingOwner: user,
    fingerprint: fingerprint('publish-copy', input),
    status: 'new',
    createdAt: Date.now(),
  })
}

/** A request that was begun in the cloud goes on there; for others this machine says what it can do. */
export async function routeOf(
  engine: Engine,
  mode: PaidQuestion['mode'],
  operation: string,
  payload: object,
): Promise<ExecutionRoute> {
  if (mode === 'cloud') return { executionMode: 'cloud', billingMode: 'cloud_metered', routingVersion: 1 }
  await engine.localManager.prepareRouting()
  return engine.localManager.routeFor(operation, payload, undefined)
}
