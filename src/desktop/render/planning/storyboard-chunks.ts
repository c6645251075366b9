import type { ModelAnswer, Unread } from '../../../shared/model-answer.ts'
import type { ChatRequest, PlanReply, Span } from '../../../shared/video/storyboard-chunks.ts'
import type { SubtitleCue } from '../../../shared/video/subtitle-types.ts'
import type { Engine } from '../../tasks/engine.ts'
import type { StoryboardRequest } from './storyboard.ts'
import { scriptOf, sentenceMarks } from './subtitles-in-script.ts'

// A long narration is planned span by span; the replies are merged into one of the usual shape.

interface ReplyScene {
  segmentStart: number
  segmentEnd: number
  triggerSegment?: unknown
  itemSegments?: unknown
}

export const askPlanner = (engine: Engine, request: ChatRequest): Promise<Unread<ModelAnswer>> =>
  engine.gateway.call('chat', request)

const MORE = 8 // seconds

/** Spans of about the same length. Each takes the rest of its last sentence, when that isn't long. */
export function cut(
  segments: Pick<SubtitleCue, 'start' | 'text'>[],
  { script, duration }: Pick<StoryboardRequest, 'script' | 'duration'>,
  count: number,
): Span[] {
  const marks = sentenceMarks(segments, script)
  const spans: Span[] = []
  let first = 0
  for (let k = 1; k <= count; k++) {
    const border = k === count ? Number.POSITIVE_INFINITY : (duration * k) / count
    const isOpen = (n: number) => n > first && !marks[n - 1]
    let end = first
    while (end < segments.length && segments[end]!.start < border + (isOpen(end) ? MORE : 0)) end++
    if (end > first) spans.push({ first, end })
    first = end
  }
  return spans
}

/** What was asked, read from the question itself. */
export const dataOf = (request: ChatRequest): StoryboardRequest => JSON.parse(request.messages[1]!.content)

/** The same question for one span, whose segments are numbered from 0. */
export function spanData(data: StoryboardRequest, segments: SubtitleCue[], span: Span): StoryboardRequest {
  const own = segments.slice(span.first, span.end).map((segment, index) => ({ ...segment, index }))
  return { ...data, script: scriptOf(segments, data.script, span), segments: own }
}

export const withoutFence = (text: string): string =>
  text
    .trim()
    .replace(/^```(?:json)?\s*/, '')
    .replace(/\s*```$/, '')

export interface MergedPlan {
  title: string
  emphasis: []
  inserts: []
  scenes: unknown[]
  phrases: unknown[] // one for each segment
  visualTheme?: unknown
}

export const emptyPlan = (): MergedPlan => ({ title: '', emphasis: [], inserts: [], scenes: [], phrases: [] })

/** Adds one span's reply, with its segment numbers raised to those of the whole narration. */
export function merge(plan: MergedPlan, reply: PlanReply, { first, end }: Span): void {
  plan.visualTheme ??= reply.visualTheme
  if (typeof reply.title === 'string') plan.title ||= reply.title
  const phrases: unknown[] = Array.isArray(reply.phrases) ? reply.phrases : []
  for (let n = first; n < end; n++) plan.phrases[n] = phrases[n - first]
  const raised = (value: unknown) => (Number.isInteger(value) ? (value as number) + first : value)
  for (const scene of Array.isArray(reply.scenes) ? (reply.scenes as (ReplyScene | null)[]) : []) {
    const { segmentStart, segmentEnd, triggerSegment, itemSegments } = scene ?? ({} as ReplyScene)
    const inside = Number.isInteger(segmentStart) && Number.isInteger(segmentEnd) && segmentStart >= 0
    if (!inside || segmentEnd >= end - first) continue
    plan.scenes.push({
      ...scene,
      segmentStart: segmentStart + first,
      segmentEnd: segmentEnd + first,
      ...(triggerSegment === undefined ? {} : { triggerSegment: raised(triggerSegment) }),
      ...(Array.isArray(itemSegments) ? { itemSegments: itemSegments.map(raised) } : {}),
    })
  }
}

export const asReply = (model: string, plan: MergedPlan): ModelAnswer => ({
  model,
  choices: [{ finish_reason: 'stop', message: { content: JSON.stringify(plan) } }],
})
