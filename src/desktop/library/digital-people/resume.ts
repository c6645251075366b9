import { normalizePerson, type PersonProfile } from '../../../shared/library/avatar-profile.ts'
import { LONGEST_NAME } from '../../../shared/library/library.ts'
import type { Billing, ServerResult, Task, TaskResult } from '../../../shared/tasks/task.ts'
import { readAnswer } from '../../models/proof.ts'
import { mode } from '../../models/scope.ts'
import type { Engine } from '../../tasks/engine.ts'
import { once } from '../../tasks/execution.ts'
import { succeeded } from '../../tasks/service-job.ts'
import { type AvatarTask, owned } from './ownership.ts'
import { referenceImage } from './reference.ts'
import { takeResult } from './result.ts'
import { suggestHere } from './suggest-here.ts'
import { extractVoice } from './voice.ts'

// The account server makes digital people under the ids of our tasks, and charges for them itself. A lost answer leads
// to a question under the same id, never to a second order.

const ASK_EVERY = 5_000
const ASK_FOR = 60 * 60_000

export interface SuggestedPerson {
  id: string
  person?: PersonProfile
  name?: string
}

/** The server's word on a task. */
export interface AvatarStatus {
  status?: string
  state?: string
  stage?: string
  message?: string
  result?: ServerResult & { content_type?: string; width?: number; height?: number }
  billing?: Billing
  cloud_submitted_at_ms?: number
  cloud_completed_at_ms?: number
  person?: unknown
  name?: unknown
}

/** Orders what was not ordered yet, and waits until it is there and checked. */
export async function resumeAvatar(engine: Engine, id: string): Promise<TaskResult | SuggestedPerson> {
  const task = owned(engine, id)
  return once(engine, task, async () => {
    if (task.status !== 'succeeded' && mode() === 'local') await suggestHere(engine, task as Task<'avatar-profile'>)
    else if (task.status !== 'succeeded') {
      await order(engine, task)
      await waitFor(engine, task)
    } else if (task.operation !== 'avatar-profile') engine.file(task.outputId)
    if (task.operation === 'avatar-video') await extractVoice(engine, task as Task<'avatar-video'>)
    return task.operation === 'avatar-profile'
      ? { id, person: task.person, ...(task.name && { name: task.name }) }
      : engine.result(task)
  })
}

const statusPath = ({ id, operation }: AvatarTask) =>
  `/api/vocaret/avatar/${operation === 'avatar-profile' ? 'profile-suggestions' : 'tasks'}/${id}`

/** After these nothing was ordered. */
const REFUSALS = new Set<unknown>([400, 402, 403, 413, 422, 429, 'VOCARET_PRICE_CONFLICT', 'AVATAR_CONFIG_CONFLICT'])

async function order(engine: Engine, task: AvatarTask): Promise<void> {
  const account = engine.account!
  if (task.submitAcknowledged || (task.status === 'download-lost' && task.remoteId)) return
  if (task.submitted && task.remoteId && (await isHeld(engine, task))) return acknowledge(engine, task)
  const { path, body } = await submission(engine, task)
  owned(engine, task.id)
  await engine.notify(task, 'queued', { submitted: true, remoteId: task.id, stage: 'submitting' })
  try {
    await account.request(path, { request_id: task.id, price_version: task.payload.priceVersion, ...body })
  } catch (error) {
    const { message, status, code } = error as Error & { status?: number; code?: string }
    if (REFUSALS.has(status) || REFUSALS.has(code))
      await engine.notify(task, 'failed', { submitted: false, remoteId: undefined, message })
    throw error
  }
  await acknowledge(engine, task)
}

async function acknowledge(engine: Engine, task: AvatarTask): Promise<void> {
  owned(engine, task.id)
  task.submitAcknowledged = true
  await engine.save()
}

/** Did an order arrive whose answer was lost? */
const isHeld = (engine: Engine, task: AvatarTask): Promise<boolean> =>
  engine.account!.request(statusPath(task)).then(
    () => true,
    (error: Error & { status?: number }) => {
      if (error.status === 404) return false
      throw error
    },
  )

async function submission(engine: Engine, task: AvatarTask): Promise<{ path: string; body: object }> {
  const at = '/api/vocaret/avatar/'
  if (task.operation === 'avatar-profile') {
    const { configVersion } = (task as Task<'avatar-profile'>).payload
    return { path: `${at}profile-suggestions`, body: { config_version: configVersion } }
  }
  if (task.operation === 'avatar-image') {
    const { projectId, name, description, ratio, person, configVersion, referenceId } = (task as Task<'avatar-image'>)
      .payload
    const look = { description, ratio, person, config_version: configVersion }
    const reference_image = await referenceImage(engine, referenceId)
    return { path: `${at}images`, body: { project_id: projectId, name, ...look, reference_image } }
  }
  const { imageTaskId, duration, ...look } = (task as Task<'avatar-video'>).payload
  const body = { image_task_id: imageTaskId || undefined, duration }
  if (!look.configVersion) return { path: `${at}videos`, body }
  return {
    path: `${at}videos`,
    body: {
      ...body,
      mode: look.mode,
      resolution: look.resolution,
      ratio: look.ratio,
      project_id: look.projectId,
      name: look.name,
      narration: look.narration,
      hand_motion: look.handMotion,
      config_version: look.configVersion,
      reference_image: await referenceImage(engine, look.referenceId),
    },
  }
}

const STAGES: Record<string, string> = {
  producing: 'generating',
  'result-download': 'downloading',
  'result-verification': 'checking',
  queued: 'queued',
  generating: 'generating',
  downloading: 'downloading',
  checking: 'checking',
}

async function waitFor(engine: Engine, task: AvatarTask): Promise<void> {
  const making = task.operation === 'avatar-image' ? 'creating-image' : 'creating-video'
  const answer = await succeeded<AvatarStatus>(engine, {
    async ask() {
      const told = await engine.account!.request<AvatarStatus>(statusPath(task))
      owned(engine, task.id)
      for (const time of ['cloud_submitted_at_ms', 'cloud_completed_at_ms'] as const)
        if (typeof told[time] === 'number') task[time] = told[time]
      return told
    },
    tell: ({ stage = '' }, state) => engine.notify(task, state, { stage: STAGES[stage] ?? making }),
    async fail(told) {
      const message = told.message || '生成未完成，可调整描述后重新生成'
      await engine.notify(task, 'failed', { stage: 'failed', message })
      throw new Error(message)
    },
    unclear: ({ message }) => message || '原任务结果待核对，请继续查询',
    every: ASK_EVERY,
    limit: ASK_FOR,
    late: '生成仍在处理中，任务编号已保留，可稍后继续查询',
  })
  if (task.operation === 'avatar-profile') await takePerson(engine, task, answer)
  else await takeResult(engine, task, answer)
  return showAccount(engine)
}

async function takePerson(engine: Engine, task: AvatarTask, answer: AvatarStatus): Promise<void> {
  const suggested = readAnswer(answer, ({ person, name }) => ({
    person: normalizePerson(person),
    ...(name !== undefined && named(name)),
  }))
  await engine.notify(task, 'succeeded', { ...suggested, billing: answer.billing, stage: 'complete' })
}

function named(name: unknown): { name: string } {
  const called = typeof name === 'string' ? name.trim() : ''
  const { length } = [...called]
  if (length < 2 || length > LONGEST_NAME) throw new Error('人物方案名称无效，请重新填写')
  return { name: called }
}

/** The result is there already: a balance that can't be read now is read later. */
const showAccount = ({ account }: Engine): Promise<void> =>
  account!.refresh().then(
    snapshot => account!.onChanged(snapshot),
    () => {},
  )
