import {
  normalizeWritingRequest,
  type TextResult,
  type WriteInput,
  type WritingPayload,
  type WritingRequest,
  writingMessages,
} from '../../shared/creation/writing-request.ts'
import type { Task } from '../../shared/tasks/task.ts'
import { stable } from '../base/digest.ts'
import { answerText, askLanguageModel } from '../models/language-model.ts'
import type { Engine } from '../tasks/engine.ts'
import { once } from '../tasks/execution.ts'
import type { TaskKind } from '../tasks/kinds.ts'

// Narration scripts. The same request keeps its script; a call whose answer was lost is only repeated when the user
// chooses to, as a task of its own.

export const writeKind: TaskKind<'write'> = {
  capability: () => 'SCRIPT',
  recoverable: () => false, // a text comes back with its call or not at all
  complete: (_, { status, textResult }) => status === 'succeeded' && !!textResult?.text.trim(),
}

export async function write(engine: Engine, input: WriteInput): Promise<TextResult> {
  const request = normalizeWritingRequest(input)
  const { creationId, fresh = false, retryOf } = input
  const payload = { ...chosen(input, request), ...(creationId && { creationId }) }
  const task = retryOf
    ? await repeat(engine, openTask(engine, retryOf, fresh && request), payload)
    : await engine.task('write', payload, { fresh })
  return once(engine, task, () => ask(engine, task, request))
}

/** A plain description stays the same request, whatever the defaults will be. */
function chosen(input: WriteInput, request: WritingRequest): WritingPayload {
  const { templateId, duration, tone, batch, durationControl } = input
  const structured = [templateId, duration, tone, batch, durationControl].some(choice => choice != null)
  return structured ? request : { direction: request.direction, projectId: request.projectId }
}

/** The task whose answer was lost, if it asked for just this. */
function openTask(engine: Engine, id: string, request: WritingRequest | false): Task<'write'> {
  const task = engine.state.tasks.find(candidate => candidate.id === id && candidate.operation === 'write')
  const source = task as Task<'write'> | undefined
  if (!request || source?.status !== 'unknown' || stable(normalizeWritingRequest(source.payload)) !== stable(request))
    throw new Error('原文案任务不可重新调用')
  if (engine.inflight.has(id)) throw new Error('原文案任务仍在处理')
  return source
}

/** An open task is repeated once: later calls find the same repeat. */
async function repeat(engine: Engine, source: Task<'write'>, payload: WritingPayload): Promise<Task<'write'>> {
  const known = engine.state.tasks.find(task => task.id === source.retryTaskId)
  if (known) return known as Task<'write'>
  const task = await engine.task('write', { ...payload, retryOf: source.id })
  source.retryTaskId = task.id
  await engine.save()
  return task
}

async function ask(engine: Engine, task: Task<'write'>, request: WritingRequest): Promise<TextResult> {
  if (task.status === 'succeeded' && task.textResult) return task.textResult
  if (mayHaveBeenSent(task)) throw new Error('上次文案调用结果未知，请在任务详情中明确选择重新生成')
  await engine.notify(task, 'running', { submitted: true })
  try {
    const question = { messages: writingMessages(request), temperature: 0.5, max_tokens: 2048 }
    const answer = await askLanguageModel(engine.gateway, question)
    const text = answerText(answer) ?? ''
    if (text.length < (request.durationControl ? 1 : 15) || text.length > 2000)
      throw new Error('文案没有返回完整正文，请重新创作')
    const textResult = { text, model: answer.model, usage: answer.usage, taskId: task.id }
    await engine.notify(task, 'succeeded', { textResult })
    return textResult
  } catch (error) {
    await engine.notify(task, 'unknown', { message: `${(error as Error).message}；未自动重复调用` })
    throw error
  }
}

/** A charged call is on disk as pending before it leaves: where no charge was kept, the process ended before that. */
const mayHaveBeenSent = ({ submitted, payload, billing, billingOwner }: Task<'write'>): boolean =>
  !!submitted && payload.executionMode !== 'local' && (!!billing || !billingOwner)
