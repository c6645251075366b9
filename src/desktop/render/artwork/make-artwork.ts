import type { ModelAnswer } from '../../../shared/model-answer.ts'
import type { Task } from '../../../shared/tasks/task.ts'
import type { ArtworkAttempt } from '../../../shared/video/generated-artwork.ts'
import type { ChatRequest } from '../../../shared/video/storyboard-chunks.ts'
import { chatRequest } from '../../models/language-model.ts'
import { endsAttempt, readAnswer } from '../../models/proof.ts'
import type { Engine } from '../../tasks/engine.ts'
import type { ResumeOptions } from '../../tasks/kinds.ts'
import { insertsOf } from '../planning/storyboard.ts'
import { askPlanner } from '../planning/storyboard-chunks.ts'
import { acceptCandidate } from './accept.ts'
import { applyRepair, parseContent } from './candidate.ts'
import { leaveScenes, useStoryboardFallback } from './fallback.ts'
import { Refused } from './preflight.ts'
import { messages, type Narration } from './prompts/design.ts'
import { repairMessages } from './prompts/repair.ts'
import { scenesForArtwork } from './room.ts'
import { makeSceneBySceneArtwork } from './scene-by-scene.ts'
import { drawnOf } from './zones.ts'

// Has the language model design the graphics of one narration: a design, then at most one repair. The storyboard's own
// components show each scene that is still wrong or poor then. Each step is on disk before the next, so that a run goes on
// where the last one stood.

type Render = Task<'render'>

/** The rules that an attempt was checked by: what fell through earlier ones may still be mended by today's. */
const VERSIONS = { validationVersion: 2, lifecycleVersion: 1 } as const
const isCheckedAsNow = ({ validationVersion, lifecycleVersion }: ArtworkAttempt) =>
  validationVersion === VERSIONS.validationVersion && lifecycleVersion === VERSIONS.lifecycleVersion

export async function ensureArtwork(
  engine: Engine,
  task: Render,
  narration: Narration,
  { retryUnsubmitted }: ResumeOptions = {},
): Promise<void> {
  const { payload, artworkAttempt: attempt } = task
  const plan = task.plan!
  if (!payload.generatedMotion || plan.generatedArtwork?.validated || plan.generatedArtworkFallback) return
  if (!attempt) {
    if (plan.scenes?.length) {
      plan.scenes = scenesForArtwork(plan)
      plan.inserts = insertsOf(plan.scenes)
    }
    if (!drawnOf(plan.scenes).length) {
      plan.generatedArtworkFallback = { reason: '没有需要绘制的画面', at: Date.now(), needless: true }
      return engine.save()
    }
  }
  if (payload.executionMode === 'local' && !attempt?.content) return makeSceneBySceneArtwork(engine, task, narration)
  if (attempt?.state === 'submitted' || attempt?.state === 'unknown') {
    if (!retryUnsubmitted) throw new Error('专属动效的响应待确认，请在任务详情中明确重新制作')
  } else if (attempt?.content) {
    const error = await examine(engine, task, narration, isCheckedAsNow(attempt))
    if (!error) return
    if (isCheckedAsNow(attempt)) return useStoryboardFallback(engine, task, error)
    task.artworkFeedback = { content: attempt.content, error: error.message }
    await engine.save()
  }
  await design(engine, task, narration)
}

async function design(engine: Engine, task: Render, narration: Narration): Promise<void> {
  let flawed = task.artworkFeedback
  for (const turn of [1, 2] as const) {
    let request: ChatRequest
    try {
      request = requestFor(task, narration, flawed)
    } catch (error) {
      return useStoryboardFallback(engine, task, error as Error) // what isn't JSON can't be repaired
    }
    await ask(engine, task, { request, attempt: turn, content: flawed?.content })
    const error = await examine(engine, task, narration, turn === 2)
    if (!error) return
    if (turn === 2) return useStoryboardFallback(engine, task, error)
    const { content } = task.artworkAttempt!
    flawed = content ? { content, error: error.message } : undefined
  }
}

const requestFor = ({ plan }: Render, narration: Narration, flawed: Render['artworkFeedback']): ChatRequest =>
  chatRequest({
    temperature: 0.55,
    max_tokens: 16_384,
    messages: flawed
      ? repairMessages(plan!, { content: flawed.content, problems: flawed.error }, narration)
      : messages(plan!, narration),
  })

async function ask(
  engine: Engine,
  task: Render,
  { request, attempt: turn, content }: Pick<ArtworkAttempt, 'request' | 'attempt' | 'content'>,
): Promise<void> {
  await engine.gateway.admit() // a refusal must come before the question counts as sent
  const attempt: ArtworkAttempt = { state: 'submitted', ...VERSIONS, attempt: turn, startedAt: Date.now(), request }
  if (content) attempt.content = content
  task.artworkAttempt = attempt
  await engine.notify(task, 'running', { stage: turn === 1 ? 'artwork-design' : 'artwork-repair' })
  try {
    Object.assign(
      attempt,
      readAnswer(await askPlanner(engine, request!).catch(noDesign), ({ choices, model, usage }) => {
        const { message, finish_reason } = choices?.[0] ?? {}
        const code = String(message?.content ?? '')
        return {
          state: 'responded',
          model,
          usage,
          ...(content ? { patchResponse: code } : { content: code }),
          ...(finish_reason === 'length' && { error: '代码响应不完整，请缩短代码' }),
        }
      }),
    )
  } catch (error) {
    Object.assign(attempt, { state: 'unknown', error: (error as Error).message })
    throw error
  } finally {
    await engine.save()
  }
}

/** Where asking again would bring the same, the storyboard's own components are as good as an answer. */
function noDesign(error: Error): ModelAnswer {
  if (endsAttempt(error)) return {}
  throw error
}

/** Puts a repair into its design, or says why it can't. */
function mend(attempt: ArtworkAttempt): Error | undefined {
  if (attempt.patchResponse === undefined || attempt.patchApplied) return
  try {
    if (attempt.state === 'responded' && attempt.error) throw new Error(attempt.error)
    attempt.content = applyRepair(attempt.content!, parseContent(attempt.patchResponse))
    attempt.patchApplied = true
  } catch (error) {
    return error as Error
  }
}

/**
 * Brings an answer into the plan, or says what is wrong with it. The last time every sound scene counts, also of a design
 * that couldn't be mended.
 */
async function examine(
  engine: Engine,
  task: Render,
  narration: Narration,
  isLast: boolean,
): Promise<Error | undefined> {
  const attempt = task.artworkAttempt!
  const plan = task.plan!
  const unmended = mend(attempt)
  await engine.save()
  try {
    if (unmended && !isLast) throw unmended
    if (attempt.patchResponse === undefined && attempt.state === 'responded' && attempt.error)
      throw new Error(attempt.error)
    await engine.notify(task, 'running', { stage: 'artwork-check' })
    const trial = { ...narration, plan, path: [task.id] as [string], isLast }
    const { artwork, report } = await acceptCandidate(engine, attempt.content!, trial)
    plan.generatedArtwork = artwork
    leaveScenes(task, report.left!)
    for (const scene of plan.scenes!) if (report.left!.includes(scene.id)) scene.plain = true
    Object.assign(attempt, { state: 'succeeded', ...VERSIONS, report })
    delete attempt.error
    await engine.save()
  } catch (error) {
    const { message } = error as Error
    Object.assign(attempt, { state: 'invalid', error: message })
    if (error instanceof Refused) attempt.report = error.report
    await engine.save()
    return unmended ?? (error as Error)
  }
}
