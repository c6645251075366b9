import type { Material } from '../../../shared/library/library.ts'
import type { ModelAnswer } from '../../../shared/model-answer.ts'
import type { Task } from '../../../shared/tasks/task.ts'
import type {
  ChatRequest,
  LocalPlanningAttempt,
  LocalStoryboardChunk,
  PlanReply,
} from '../../../shared/video/storyboard-chunks.ts'
import type { SubtitleCue } from '../../../shared/video/subtitle-types.ts'
import type { VisualElementSelection } from '../../../shared/video/visual-elements.ts'
import { answerText } from '../../models/language-model.ts'
import { readAnswer } from '../../models/proof.ts'
import type { Engine } from '../../tasks/engine.ts'
import { correction, KEEP_THEME } from './prompts/storyboard-span.ts'
import { validate } from './storyboard.ts'
import { askPlanner, asReply, cut, dataOf, emptyPlan, merge, spanData, withoutFence } from './storyboard-chunks.ts'

// Planning on this machine: small spans, each checked and asked again with the check's complaint.

const MOST_ATTEMPTS = 3

export async function plan(
  engine: Engine,
  task: Task<'render'>,
  request: ChatRequest,
  segments: SubtitleCue[],
  duration: number,
): Promise<ModelAnswer> {
  if (!task.localStoryboardChunks) {
    const count = Math.max(1, Math.ceil(duration / 30))
    task.localStoryboardChunks = cut(segments, dataOf(request), count).map(span => ({ ...span, attempts: [] }))
    await engine.save()
  }
  const chunks = task.localStoryboardChunks
  const whole = emptyPlan()
  for (const [i, chunk] of chunks.entries()) {
    while (!chunk.plan) {
      const attempt = await nextAttempt(engine, task, chunk, request, segments, whole.visualTheme)
      await engine.notify(task, 'running', { stage: 'planning', message: `正在安排分镜 ${i + 1}/${chunks.length}` })
      await answer(engine, attempt)
      await judge(engine, chunk, attempt, segments, duration)
    }
    merge(whole, chunk.plan, chunk)
  }
  return asReply('vocaret-local-engine', whole)
}

async function nextAttempt(
  engine: Engine,
  task: Task<'render'>,
  chunk: LocalStoryboardChunk,
  request: ChatRequest,
  segments: SubtitleCue[],
  theme: unknown,
): Promise<LocalPlanningAttempt> {
  const last = chunk.attempts.at(-1)
  if (last && last.state !== 'invalid') return last
  if (chunk.attempts.length >= MOST_ATTEMPTS) {
    task.localPlanningExhausted = true
    await engine.save()
    throw new Error('本地分镜仍未通过结构检查，未进入动效生成；请调整文案后明确重新编排')
  }
  const data = { ...spanData(dataOf(request), segments, chunk), ...(theme ? { [KEEP_THEME]: theme } : {}) }
  const attempt: LocalPlanningAttempt = {
    state: 'submitted',
    request: {
      ...request,
      max_tokens: 4096,
      messages: [
        request.messages[0]!,
        { role: 'user', content: JSON.stringify(data) },
        ...(last ? [{ role: 'user' as const, content: correction(last.error!, data.segments.length) }] : []),
      ],
    },
  }
  chunk.attempts.push(attempt)
  await engine.save()
  return attempt
}

/** Asking this machine again costs nothing, so an attempt without an answer is simply sent once more. */
async function answer(engine: Engine, attempt: LocalPlanningAttempt): Promise<void> {
  if (attempt.response) return
  try {
    attempt.response = await askPlanner(engine, attempt.request)
    attempt.state = 'responded'
  } catch (error) {
    attempt.state = 'unknown'
    throw error
  } finally {
    await engine.save()
  }
}

async function judge(
  engine: Engine,
  chunk: LocalStoryboardChunk,
  attempt: LocalPlanningAttempt,
  segments: SubtitleCue[],
  duration: number,
): Promise<void> {
  const { materials, selection } = dataOf(attempt.request)
  try {
    const own = segments.slice(chunk.first, chunk.end)
    chunk.plan = readAnswer(attempt.response!, reply => parse(reply, own, duration, materials as Material[], selection))
    attempt.state = 'succeeded'
  } catch (error) {
    attempt.state = 'invalid'
    attempt.error = (error as Error).message
  }
  await engine.save()
}

/** The structure check of one span's reply. */
export function parse(
  answer: ModelAnswer,
  segments: SubtitleCue[],
  duration: number,
  materials: Material[],
  selection?: VisualElementSelection | null,
): PlanReply {
  if (answer.choices?.[0]?.finish_reason === 'length') throw new Error('分镜响应达到输出上限')
  const text = answerText(answer)
  if (!text) throw new Error('分镜未返回正文')
  const reply: PlanReply | null = JSON.parse(withoutFence(text))
  if (!reply || typeof reply !== 'object' || Array.isArray(reply)) throw new Error('分镜必须为JSON对象')
  const drawn = selection?.information.some(kind => kind !== 'subtitles')
  if (drawn && !validate(reply, { segments, duration, materials, selection }).length)
    throw new Error('分镜缺少有效scenes，请提供有正确段落编号、goal、heading和items的场景')
  if (selection?.theme === 'smart' && !isTheme(reply.visualTheme)) throw new Error('分镜缺少完整的visualTheme六位颜色')
  return reply
}

const isTheme = (theme: unknown): boolean =>
  ['background', 'panel', 'text', 'accent'].every(key =>
    /^#[0-9a-f]{6}$/i.test(String((theme as Record<string, unknown> | undefined)?.[key])),
  )
