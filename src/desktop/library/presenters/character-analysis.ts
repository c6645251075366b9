import { existsSync } from 'node:fs'
import { mkdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { FACE_METHOD } from '../../../shared/face/method.ts'
import type { FaceDetection } from '../../../shared/library/catalog.ts'
import type { Character, CharacterView, PresenterAnalysis } from '../../../shared/library/library.ts'
import type { ModelAnswer } from '../../../shared/model-answer.ts'
import type { Task, TaskStatus } from '../../../shared/tasks/task.ts'
import { replaceFile, rm } from '../../base/files.ts'
import { command, ffmpeg } from '../../base/media.ts'
import { callContext } from '../../models/call-context.ts'
import { type ChatQuestion, momentsOf, parseModelJSON, pictureQuestion } from '../../models/language-model.ts'
import { endsAttempt, readAnswer } from '../../models/proof.ts'
import type { Engine } from '../../tasks/engine.ts'
import { once } from '../../tasks/execution.ts'
import type { ResumeOptions, TaskKind } from '../../tasks/kinds.ts'
import { readPageState } from '../page-state.ts'
import { presenterQuestion } from './analysis-prompt.ts'
import { characters } from './presenter-import.ts'

// Has a vision model describe a presenter. The question is on disk before it is sent, and only that one is ever sent.

const FRAMES = 5

export const characterAnalysisKind: TaskKind<'character-analysis'> = {
  capability: () => 'VIDEO_UNDERSTAND',
  resume: (engine, { payload }, options) =>
    analyze(engine, { id: payload.characterId, projectId: payload.projectId }, options),
  recoverable: ({ analysisAttempt, artifacts }, active) => active && !!analysisAttempt && !!artifacts?.analysisRequest,
  complete: ({ state }, { id }) =>
    state.characters.some(({ analysis }) => analysis?.taskId === id && analysis.status === 'succeeded'),
}

interface Answer {
  character: CharacterView
  characters: CharacterView[]
}

function find(engine: Engine, id: string, missing = '出镜形象不存在'): Character {
  const character = engine.state.characters.find(one => one.id === id)
  if (!character) throw new Error(missing)
  return character
}

function answer(engine: Engine, id: string): Answer {
  const all = characters(engine)
  return { character: all.find(one => one.id === id)!, characters: all }
}

export async function analyze(
  engine: Engine,
  { id, projectId }: { id: string; projectId?: string },
  options: ResumeOptions = {},
): Promise<Answer> {
  const character = find(engine, id)
  const { analysis, description } = character
  if (analysis?.status === 'succeeded' && description) {
    const asked = engine.find('character-analysis', analysis.taskId)
    if (asked?.billing?.pending) await once(engine, asked, async () => {}) // settles the charge
    return answer(engine, id)
  }
  const key = `material-character-${id.replace('person-', '')}`
  const assetUnits = { [key]: Number(character.duration.toFixed(6)) }
  const input = { characterId: id, projectId, assetUnits, analysisVersion: 1 } as const
  const task = await engine.task('character-analysis', input, options)
  const known = callContext(task, (await readPageState(engine)) ?? {})
  task.callContext ??= { ...known, character_name: character.name.slice(0, 160) }
  return once(engine, task, async () => {
    const question = await storedQuestion(engine, task, character)
    try {
      await ask(engine, task, key, question)
    } catch (error) {
      const { message } = error as Error
      const asked = engine.state.characters.find(one => one.id === id)
      if (asked) asked.analysis = { status: 'unknown', taskId: task.id, message }
      if (endsAttempt(error as Error)) await end(engine, task, 'unknown', { message, needsNewCall: true })
      else await engine.notify(task, 'unknown', { message })
      throw error
    }
    return answer(engine, id)
  })
}

const folderOf = (engine: Engine, { id }: Task) => join(engine.root, 'character-analysis', id)

async function storedQuestion(
  engine: Engine,
  task: Task<'character-analysis'>,
  character: Character,
): Promise<ChatQuestion> {
  const folder = folderOf(engine, task)
  const file = join(folder, 'request.json')
  const analysisRequest = `character-request-${task.id}`
  if (!existsSync(file)) {
    if (task.analysisAttempt) throw new Error('原形象理解请求尚待核对，请保留任务记录')
    await mkdir(folder, { recursive: true })
    const pictures = await takeFrames(engine, character, folder)
    const question = pictureQuestion(presenterQuestion, pictures, { model: 'Qwen3-VL', max_tokens: 1600 })
    await replaceFile(file, JSON.stringify(question))
  }
  engine.register(analysisRequest, file)
  task.artifacts = { analysisRequest }
  return JSON.parse(await readFile(file, 'utf8'))
}

async function takeFrames(engine: Engine, { videoId, duration }: Character, folder: string): Promise<string[]> {
  const pictures: string[] = []
  for (const [k, moment] of momentsOf(duration, FRAMES).entries()) {
    const file = join(folder, `${k}.jpg`)
    const at = ['-ss', String(moment), '-i', engine.file(videoId)]
    await command(ffmpeg, ['-y', '-v', 'error', ...at, '-frames:v', '1', '-vf', "scale='min(768,iw)':-2", file])
    pictures.push(`data:image/jpeg;base64,${await readFile(file, 'base64')}`)
    await rm(file)
  }
  return pictures
}

async function ask(
  engine: Engine,
  task: Task<'character-analysis'>,
  key: string,
  question: ChatQuestion,
): Promise<void> {
  const { characterId } = task.payload
  task.analysisAttempt = true
  find(engine, characterId).analysis = { status: 'running', taskId: task.id }
  await engine.notify(task, 'running', { stage: 'character-understanding' })
  const reply = await engine.gateway.material(key, () => engine.gateway.call('chat', question))
  const { description, ...seen } = readAnswer(reply, readPresenter)
  const analysis = {
    status: 'succeeded',
    taskId: task.id,
    analyzedAt: Date.now(),
    ...seen,
  } as const
  Object.assign(find(engine, characterId, '出镜形象已移除'), { description, analysis })
  await end(engine, task, 'succeeded', { stage: 'complete' })
}

type Analysis = Task<'character-analysis'>

/** Once it has been answered, nobody asks its question again. */
async function end(engine: Engine, task: Analysis, status: TaskStatus, extra: Partial<Analysis>): Promise<void> {
  delete engine.state.files[task.artifacts!.analysisRequest!]
  await engine.notify(task, status, { artifacts: {}, ...extra })
  await rm(folderOf(engine, task), { recursive: true, force: true })
}

/** What of a reply is kept, within its limits. */
export function readPresenter(
  reply: ModelAnswer,
): Pick<PresenterAnalysis, 'clothing' | 'scene' | 'suitableContent' | 'model'> & { description: string } {
  const text = (value: unknown) => (typeof value === 'string' ? value.trim() : '')
  const { description, clothing, scene, suitableContent } = parsed(reply)
  const length = text(description).length
  if (length < 15 || length > 500) throw incomplete()
  return {
    model: reply.model,
    description: text(description),
    clothing: text(clothing).slice(0, 160),
    scene: text(scene).slice(0, 160),
    suitableContent: (Array.isArray(suitableContent) ? suitableContent : [])
      .slice(0, 8)
      .map(one => String(one).slice(0, 160)),
  }
}

const incomplete = () => new Error('形象理解返回内容不完整，请核对原请求')

function parsed(reply: ModelAnswer): Record<string, unknown> {
  try {
    return parseModelJSON(reply)
  } catch {
    throw incomplete()
  }
}

/** Keeps how often the page's own face detector found the presenter. */
export async function saveMetadata(
  engine: Engine,
  { id, detection }: { id: string; detection?: Partial<FaceDetection> },
): Promise<Character> {
  const character = find(engine, id)
  const { hits, samples, confidence } = detection ?? {}
  const whole = (value: unknown, least: number): value is number => Number.isInteger(value) && Number(value) >= least
  const sure = typeof confidence === 'number' && confidence >= 0 && confidence <= 1
  if (!sure || !whole(hits, 2) || !whole(samples, hits) || samples > 20) throw new Error('人物检测结果无效')
  character.detection = { hits, samples, confidence, method: FACE_METHOD, verifiedAt: Date.now() }
  await engine.save()
  return character
}
