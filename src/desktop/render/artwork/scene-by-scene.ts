import type { Task } from '../../../shared/tasks/task.ts'
import type { SceneAttempt, SceneRow } from '../../../shared/video/generated-artwork.ts'
import type { RenderPlan, StoryboardScene } from '../../../shared/video/render-plan.ts'
import type { ChatRequest } from '../../../shared/video/storyboard-chunks.ts'
import { hash } from '../../base/digest.ts'
import { answerText, chatRequest } from '../../models/language-model.ts'
import { readAnswer } from '../../models/proof.ts'
import type { Engine } from '../../tasks/engine.ts'
import { insertsOf } from '../planning/storyboard.ts'
import { askPlanner } from '../planning/storyboard-chunks.ts'
import { acceptCandidate } from './accept.ts'
import { leaveScenes, useStoryboardFallback } from './fallback.ts'
import type { Narration } from './prompts/design.ts'
import { sceneMessages } from './prompts/one-scene.ts'
import { dataOf, splitScenes } from './scene-parts.ts'
import { drawnOf } from './zones.ts'

// On this machine each part of a scene gets a drawing of its own, or keeps the storyboard's. Whatever came is kept.

type Render = Task<'render'>
const MOST_ATTEMPTS = 2

export function requestFor(
  scene: StoryboardScene,
  plan: RenderPlan,
  narration: Narration,
  attempt: 0 | 1 = 0,
): ChatRequest {
  const messages = sceneMessages(dataOf(scene, plan, narration), narration, attempt)
  return chatRequest({ temperature: 0.25, max_tokens: 4096, messages })
}

const fingerprintOf = (scene: StoryboardScene, plan: RenderPlan, narration: Narration): string => {
  const { width, height } = narration
  const content = requestFor(scene, plan, narration).messages[1]!.content
  return hash(JSON.stringify({ version: 1, width, height, content }))
}

export async function makeSceneBySceneArtwork(engine: Engine, task: Render, narration: Narration): Promise<void> {
  const plan = task.plan!
  if (!task.localArtworkScenes) {
    const parts = splitScenes(plan.scenes ?? [])
    if (!parts.length) return useStoryboardFallback(engine, task, new Error('未生成可用图形场景，保留口播和分镜'))
    plan.scenes = parts
    plan.inserts = insertsOf(parts)
    const rows = drawnOf(parts).map((scene): SceneRow => {
      return { scene, fingerprint: fingerprintOf(scene, plan, narration), state: 'new', attempts: [] }
    })
    task.localArtworkScenes = { version: 1, rows }
    await engine.save()
  }
  if (task.localArtworkScenes.anew) {
    task.localArtworkScenes = { version: 1, rows: refit(task.localArtworkScenes.rows, plan, narration) }
    await engine.save()
  }
  const { rows } = task.localArtworkScenes
  for (const [i, row] of rows.entries()) {
    const scene = plan.scenes?.find(({ id }) => id === row.scene.id)
    if (!scene || fingerprintOf(scene, plan, narration) !== row.fingerprint)
      throw new Error('原场景内容或画布已变化，请明确重新制作')
    if (row.state !== 'succeeded' && row.state !== 'fallback')
      await work(engine, task, row, narration, `${i + 1}/${rows.length}`)
  }
  await gather(engine, task, rows, narration)
}

/** The rows of a render that the user wants made anew: what is finished and still fits is kept. */
const refit = (rows: SceneRow[], plan: RenderPlan, narration: Narration): SceneRow[] =>
  drawnOf(plan.scenes).map(scene => {
    const fingerprint = fingerprintOf(scene, plan, narration)
    const row = rows.find(one => one.scene.id === scene.id)
    if (row?.state === 'succeeded' && row.fingerprint === fingerprint) return row
    return { scene, fingerprint, state: 'new', attempts: [], retryVersion: (row?.retryVersion ?? 0) + 1 }
  })

/** Asks until a part is accepted or has had its attempts; an answer that has come is never asked for again. */
async function work(engine: Engine, task: Render, row: SceneRow, narration: Narration, turn: string): Promise<void> {
  const isOpen = (attempt?: SceneAttempt) => !!attempt && attempt.state !== 'invalid'
  while (row.attempts.length < MOST_ATTEMPTS || isOpen(row.attempts.at(-1))) {
    let attempt = row.attempts.at(-1)
    if (!isOpen(attempt)) {
      attempt = nextAttempt(row, task.plan!, narration)
      row.attempts.push(attempt)
      row.state = 'submitted'
    }
    const settle = async (state: 'responded' | 'succeeded' | 'invalid' | 'unknown', error?: unknown) => {
      attempt!.state = row.state = state
      if (error) attempt!.error = (error as Error).message
      await engine.save()
    }
    task.artworkAttempt = { state: 'scenes', version: 1, sceneId: row.scene.id }
    await engine.notify(task, 'running', { stage: 'artwork-scene', message: `正在制作场景 ${turn}` })
    if (!attempt!.response)
      try {
        attempt!.response = await askPlanner(engine, attempt!.request)
        await settle('responded')
      } catch (error) {
        const isTooLong = (error as { code?: string }).code === 'LOCAL_CONTEXT_BUDGET'
        await settle(isTooLong ? 'invalid' : 'unknown', error)
        if (isTooLong) continue
        task.artworkAttempt.state = 'unknown'
        await engine.save()
        throw error
      }
    try {
      await engine.notify(task, 'running', { stage: 'artwork-check', message: `正在检查场景 ${turn}` })
      Object.assign(row, await accept(engine, task, row, attempt!, narration))
      return await settle('succeeded')
    } catch (error) {
      await settle('invalid', error)
    }
  }
  row.state = 'fallback'
  await engine.save()
}

function nextAttempt(
  { scene, attempts, retryVersion }: SceneRow,
  plan: RenderPlan,
  narration: Narration,
): SceneAttempt {
  const index = attempts.length as 0 | 1
  const request = requestFor(scene, plan, narration, index)
  const tell = (content: string) => request.messages.push({ role: 'user', content })
  const error = attempts.at(-1)?.error
  if (error)
    tell(
      `上一轮校验错误：${error.slice(0, 600)}。请仅使用宿主tl.set/to/fromTo和绝对秒数，不要声明tl或新建时间轴，删除计时器及事件监听。`,
    )
  if (retryVersion) tell(`本场景明确重新制作，修订号 ${retryVersion}`)
  return { index, request, state: 'submitted' }
}

function accept(engine: Engine, task: Render, { scene }: SceneRow, { response }: SceneAttempt, narration: Narration) {
  const code = readAnswer(response!, answer => {
    if (answer.choices?.[0]?.finish_reason === 'length') throw new Error('场景代码响应超出输出预算')
    const text = answerText(answer)
    if (!text) throw new Error('场景代码未返回正文')
    return text
  })
  const { generatedArtwork: _, ...plan } = task.plan!
  return acceptCandidate(engine, code, {
    ...narration,
    plan: { ...plan, scenes: [scene] },
    materials: narration.materials.filter(({ id }) => id === scene.materialId),
    path: [task.id, scene.id],
    range: scene,
  })
}

async function gather(engine: Engine, task: Render, rows: SceneRow[], { width, height }: Narration): Promise<void> {
  const plan = task.plan!
  const parts = rows.flatMap(({ scene, state, artwork }) =>
    state === 'succeeded' ? [{ sceneId: scene.id, artwork: artwork! }] : [],
  )
  if (!parts.length) return useStoryboardFallback(engine, task, new Error('所有场景均未通过检查，使用分镜组件'))
  const assetIds = [...new Set(parts.flatMap(({ artwork }) => artwork.assetIds))]
  plan.generatedArtwork = {
    version: 2,
    sceneVersion: 1,
    designWidth: width,
    designHeight: height,
    validated: true,
    parts,
    assetIds,
  }
  const left = rows.filter(({ state }) => state !== 'succeeded').map(({ scene }) => scene.id)
  leaveScenes(task, left)
  const state = left.length ? 'partial' : 'succeeded'
  task.artworkAttempt = { state, version: 1, completed: parts.length, total: rows.length }
  await engine.save()
}
