import type { ModelAnswer } from '../../../shared/model-answer.ts'
import type { Task } from '../../../shared/tasks/task.ts'
import type { ChatRequest, PlanReply, Span, StoryboardChunk } from '../../../shared/video/storyboard-chunks.ts'
import type { SubtitleCue } from '../../../shared/video/subtitle-types.ts'
import { parseModelJSON } from '../../models/language-model.ts'
import { readAnswer } from '../../models/proof.ts'
import type { Engine } from '../../tasks/engine.ts'
import { spanRule } from './prompts/storyboard-span.ts'
import { askPlanner, asReply, cut, dataOf, emptyPlan, merge, spanData } from './storyboard-chunks.ts'

// Planning in the cloud for more than a minute: one paid request a span, each on record before it leaves.

export async function plan(
  engine: Engine,
  task: Task<'render'>,
  request: ChatRequest,
  segments: SubtitleCue[],
  duration: number,
): Promise<ModelAnswer> {
  if (!task.storyboardChunks) {
    task.storyboardChunks = cut(segments, dataOf(request), Math.ceil(duration / 55)).map(span => ({
      ...span,
      state: 'new',
    }))
    await engine.save()
  }
  const chunks = task.storyboardChunks
  const whole = emptyPlan()
  for (const [i, chunk] of chunks.entries()) {
    if (chunk.state === 'new')
      await ask(engine, task, chunk, {
        request: spanRequest(request, segments, chunk, whole.visualTheme),
        message: `正在安排分镜 ${i + 1}/${chunks.length}`,
      })
    else if (chunk.state !== 'succeeded') throw new Error('该段分镜响应未知，已保留完成片段，请明确重新编排')
    merge(whole, chunk.plan!, chunk)
  }
  return asReply(request.model, whole)
}

function spanRequest(request: ChatRequest, segments: SubtitleCue[], span: Span, theme: unknown): ChatRequest {
  const system = `${request.messages[0]!.content}\n${spanRule(theme)}`
  const data = JSON.stringify(spanData(dataOf(request), segments, span))
  return {
    ...request,
    messages: [
      { role: 'system', content: system },
      { role: 'user', content: data },
    ],
  }
}

async function ask(
  engine: Engine,
  task: Task,
  chunk: StoryboardChunk,
  { request, message }: { request: ChatRequest; message: string },
): Promise<void> {
  chunk.state = 'submitted'
  chunk.request = request
  await engine.notify(task, 'running', { stage: 'planning', message })
  try {
    chunk.response = await askPlanner(engine, request)
    await engine.save()
    chunk.plan = readAnswer(chunk.response, parseModelJSON<PlanReply>)
    chunk.state = 'succeeded'
  } catch (error) {
    chunk.state = chunk.response ? 'invalid' : 'unknown'
    throw error
  } finally {
    await engine.save()
  }
}
