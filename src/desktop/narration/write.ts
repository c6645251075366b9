import {
  normalizeWritingRequest,
  type TextResult,
  type WriteInput,
  type WritingPayload,
  type WritingRequest,
  writingMessages,
} from '../../shared/creation/writing-request.ts'
import { LONGEST_SCRIPT } from '../../shared/narration/speech-request.ts'
import { wasUseless } from '../../shared/tasks/links.ts'
import { cameToNothing } from '../../shared/tasks/local-billing.ts'
import type { Task } from '../../shared/tasks/task.ts'
import { stable } from '../base/digest.ts'
import { answerText, askLanguageModel, isData } from '../models/language-model.ts'
import { endsAttempt, readAnswer } from '../models/proof.ts'
import type { Engine } from '../tasks/engine.ts'
import { once } from '../tasks/execution.ts'
import type { ResumeOptions, TaskKind } from '../tasks/kinds.ts'

// Narration scripts. The same request keeps its script. A call whose answer was lost is sent again at the user's word:
// under the same task, which is charged once. Only when that brings no script, a new task with a charge of its own can.

export const writeKind: TaskKind<'write'> = {
  capability: () => 'SCRIPT',
  async resume(engine, task, options) {
    if (!options.retryUnsubmitted) throw new Error('该操作需要在原页面重试')
    if (cameToNothing(task)) return write(engine, task.payload, options)
    return once(engine, task, () => ask(engine, task, normalizeWritingRequest(task.payload), options))
  },
  recoverable: () => false, // a text comes back with its call or not at all
  complete: (_, { status, textResult }) => status === 'succeeded' && !!textResult?.text.trim(),
}

export async function write(engine: Engine, input: WriteInput, options: ResumeOptions = {}): Promise<TextResult> {
  const request = normalizeWritingRequest(input)
  const { creationId, fresh = false, retryOf } = input
  const payload = { ...chosen(input, request), ...(creationId && { creationId }) }
  const task = retryOf
    ? await repeat(engine, openTask(engine, retryOf, fresh && request), payload)
    : await engine.task('write', payload, { fresh, ...options })
  return once(engine, task, () => ask(engine, task, request, options))
}

/** A plain description stays the same request, whatever the defaults will be. */
function chosen(input: WriteInput, request: WritingRequest): WritingPayload {
  const { templateId, duration, tone, batch, durationControl } = input
  const structured = [templateId, duration, tone, batch, durationControl].some(choice => choice != null)
  return structured ? request : { direction: request.direction, projectId: request.projectId }
}

/** The task whose answer was lost, if it asked for just this. */
function openTask(engine: Engine, id: string, request: WritingRequest | false): Task<'write'> {
  const source = engine.find('write', id)
  if (!request || source?.status !== 'unknown' || stable(normalizeWritingRequest(source.payload)) !== stable(request))
    throw new Error('原文案任务不可重新调用')
  if (engine.inflight.has(id)) throw new Error('原文案任务仍在处理')
  return source
}

/** An open task is repeated once: later calls find the same repeat. */
async function repeat(engine: Engine, source: Task<'write'>, payload: WritingPayload): Promise<Task<'write'>> {
  const known = engine.find('write', source.retryTaskId)
  if (known) return known
  const task = await engine.task('write', { ...payload, retryOf: source.id })
  source.retryTaskId = task.id
  await engine.save()
  return task
}

async function ask(
  engine: Engine,
  task: Task<'write'>,
  request: WritingRequest,
  { retryUnsubmitted }: ResumeOptions,
): Promise<TextResult> {
  if (task.textResult) return task.textResult
  if (mayHaveBeenSent(task) && !retryUnsubmitted) {
    const wayOn = wasUseless(task) ? '明确选择重新生成' : '查询原任务，不会重复扣费'
    throw new Error(`上次文案调用结果未知，请在任务详情中${wayOn}`)
  }
  await engine.notify(task, 'running', { submitted: true })
  const textResult = await compose(engine, task, request).catch(async (error: Error) => {
    const message = `${error.message}；未自动重复调用`
    await engine.notify(task, 'unknown', { message, needsNewCall: endsAttempt(error) })
    throw error
  })
  await engine.notify(task, 'succeeded', { textResult })
  return textResult
}

async function compose(engine: Engine, { id }: Task, request: WritingRequest): Promise<TextResult> {
  const question = { messages: writingMessages(request), temperature: 0.5, max_tokens: 2048 }
  return readAnswer(await askLanguageModel(engine.gateway, question), answer => {
    const text = answerText(answer) ?? ''
    // Data is an error of the service, or an excuse.
    if (isData(text) || text.length < (request.durationControl ? 1 : 15) || text.length > LONGEST_SCRIPT)
      throw new Error('文案没有返回完整正文，请重新创作')
    return { text, model: answer.model, usage: answer.usage, taskId: id }
  })
}

/** A charged call is on disk as pending before it leaves: where no charge was kept, the process ended before that. */
const mayHaveBeenSent = ({ submitted, payload, billing, billingOwner }: Task<'write'>): boolean =>
  !!submitted && payload.executionMode !== 'local' && (!!billing || !billingOwner)
