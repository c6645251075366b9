import type { ModelAnswer, Unread } from '../model-answer.ts'

// What a long narration's planning has asked and heard, span by span.

/** A span of the narration's segments: from `first` up to, not with, `end`. */
export interface Span {
  first: number
  end: number
}

export interface ChatRequest {
  model: string
  temperature: number
  max_tokens: number
  messages: { role: 'system' | 'user' | 'assistant'; content: string }[]
  [option: string]: unknown
}

export interface PlanReply {
  title?: unknown
  scenes?: unknown
  phrases?: unknown
  visualTheme?: unknown
}

/** One paid request; "submitted", "invalid" and "unknown" are final for their task. */
export interface StoryboardChunk extends Span {
  state: 'new' | 'submitted' | 'succeeded' | 'invalid' | 'unknown'
  request?: ChatRequest
  response?: Unread<ModelAnswer>
  plan?: PlanReply
}

export interface LocalPlanningAttempt {
  request: ChatRequest
  state: 'submitted' | 'responded' | 'succeeded' | 'invalid' | 'unknown'
  response?: Unread<ModelAnswer>
  error?: string
}

export interface LocalStoryboardChunk extends Span {
  attempts: LocalPlanningAttempt[]
  plan?: PlanReply
}
