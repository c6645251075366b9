import { type DurationAttempt, type DurationValidation, isRejected } from '../../shared/creation/autopilot.ts'
import { writingLengthRange } from '../../shared/creation/writing-request.ts'
import type { SpeechRequest } from '../../shared/narration/speech-request.ts'
import { MAX_DURATION } from '../../shared/narration/talk-cuts.ts'
import type { Task } from '../../shared/tasks/task.ts'
import { probe } from '../base/media.ts'
import type { Engine } from '../tasks/engine.ts'
import type { ResumeOptions } from '../tasks/kinds.ts'
import type { Steps } from './steps.ts'

// Sees to it that a script and its narration have the wanted length, before the costly talking video is made. What does
// not fit is left to the user: only at their word another script is written, and nothing a second time by itself.

/** Characters of a script as its length is told: all but white space. */
export const characterCount = (text: string): number => [...text.replace(/\s/g, '')].length

const hundredths = (seconds: number) => Math.round(seconds * 100) / 100

/** How long a narration may be for a wanted length, in seconds. */
export const audioLimits = (target: number): { minSeconds: number; maxSeconds: number } => ({
  minSeconds: hundredths(target * 0.8),
  maxSeconds: Math.min(MAX_DURATION, hundredths(target * 1.2)),
})

/** What the run that is being made gives its parts to work with. */
export interface Run {
  engine: Engine
  task: Task<'autopilot'>
  steps: Steps
  announce(phase: 'writing' | 'speech' | 'talk' | 'rendering', progress?: number): Promise<void>
  /** What the user allows for steps whose outcome is open. */
  options: ResumeOptions
  /** Refuses a script that its batch has already. */
  assertNew(): void
}

/** Writes and speaks the script of a one-click creation; fails unless both fit the wanted length. */
export async function prepareNarration(run: Run): Promise<void> {
  const { engine, task, announce, assertNew } = run
  const { duration } = task.payload
  const validation = (task.durationValidation ??= begin(task))
  if (isRejected(validation) && run.options.retryUnsubmitted) beginAnew(validation)
  const attempt = validation.attempts.at(-1)!
  const keep = async (change: Partial<DurationAttempt>) => {
    Object.assign(attempt, change)
    const { text, writeId, speechId } = attempt
    Object.assign(task, { script: text, speechId: speechId || undefined }, writeId && { writeId })
    await engine.save()
  }
  await keep({})

  if (!attempt.text) {
    await announce('writing')
    await keep({ state: 'writing', request: attempt.request ?? writingRequest(task, attempt) })
    const { text, taskId } = await run.steps.write(engine, attempt.request!, run.options)
    await keep({ text, writeId: taskId, state: 'written' })
  }
  const count = characterCount(attempt.text)
  const { min, max } = attempt.range
  let reason = `文案当前${count}字，目标${duration}秒需要${min}至${max}字`
  if (count >= min && count <= max) {
    try {
      assertNew()
    } catch (error) {
      await keep({ state: 'rejected', reason: (error as Error).message })
      throw error
    }
    if (!attempt.speechId) {
      await announce('speech')
      await keep({ state: 'speech' })
      const { id, outputId } = await run.steps.speech(engine, speechRequest(run, attempt.text))
      await keep({ speechId: id, outputId })
    }
    await announce('speech', 25)
    const seconds = await measure(engine, attempt)
    await keep(seconds)
    const { minSeconds, maxSeconds } = validation
    if (seconds.seconds >= minSeconds && seconds.seconds <= maxSeconds) {
      Object.assign(validation, { status: 'accepted', actualSeconds: seconds.seconds, acceptedAttempt: attempt.index })
      return keep({ state: 'accepted' })
    }
    reason = `配音实际${seconds.seconds.toFixed(2)}秒，目标${duration}秒，需在${minSeconds}至${maxSeconds}秒内`
  }
  validation.status = 'needs-adjustment'
  await keep({ state: 'rejected', reason })
  throw failure('AUTOPILOT_DURATION_REVIEW', `${reason}，请打开创作内容调整文案后手动生成配音`)
}

function begin({ payload: { duration }, script = '', writeId = '', speechId = '' }: Task<'autopilot'>) {
  const range = writingLengthRange(duration)
  const state = script ? 'written' : 'writing'
  const attempts = [{ index: 0, range, text: script, writeId, speechId, state } as const]
  return {
    version: 1,
    targetSeconds: duration,
    ...audioLimits(duration),
    status: 'checking',
    attempts,
  } satisfies DurationValidation as DurationValidation
}

function beginAnew(validation: DurationValidation): void {
  const { attempts } = validation
  const { index, range } = attempts.at(-1)!
  attempts.push({ index: index + 1, range, text: '', writeId: '', speechId: '', state: 'writing' })
  validation.status = 'checking'
}

const LAST = 2 // how often a writer counts

/** The same request is sent however often the run is continued, so that its task is found again. */
function writingRequest({ id, payload, durationValidation }: Task<'autopilot'>, { index, range }: DurationAttempt) {
  const { text: previousText = '', seconds } = durationValidation!.attempts[index - 1] ?? {}
  const { projectId, creationId, direction, duration, writingBatch: batch } = payload
  return {
    projectId,
    creationId,
    direction,
    duration,
    templateId: 'free',
    tone: 'natural',
    ...(batch && { batch: structuredClone(batch) }),
    durationControl: {
      version: 1,
      attempt: Math.min(index, LAST),
      parentId: id,
      minChars: range.min,
      maxChars: range.max,
      previousText,
      ...(seconds && { observedSeconds: seconds }),
    } as const,
  }
}

export const speechRequest = ({ task: { payload }, options }: Run, text: string): SpeechRequest => ({
  projectId: payload.projectId,
  creationId: payload.creationId,
  text,
  voiceId: payload.voiceId,
  segmentation: 'semantic-v1',
  ...(payload.quality === 'high' && { segmentBudget: 'high-talk-v1' }),
  pronunciationVersion: 1,
  emotionPolicy: 'semantic',
  durationFactor: 1,
  retryAnalysis: options.retryUnsubmitted,
})

async function measure(engine: Engine, attempt: DurationAttempt): Promise<{ outputId: string; seconds: number }> {
  const outputId = attempt.outputId ?? engine.find('speech', attempt.speechId)?.outputId
  const code = 'AUTOPILOT_AUDIO_UNCONFIRMED'
  if (!outputId) throw failure(code, '配音文件尚未确认，确认原配音任务后可继续')
  const media = await probe(engine.file(outputId)).catch(() => undefined)
  if (!media?.audio || !(media.duration > 0)) throw failure(code, '配音时长无法读取，请检查原配音结果')
  return { outputId, seconds: media.duration }
}

const failure = (code: string, message: string) => Object.assign(new Error(message), { code })
