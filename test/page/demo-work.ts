import type { CharacterView, MaterialView } from '../../src/page/state/types.ts'
import { defaultPerson } from '../../src/shared/library/avatar-profile.ts'
import type { Character, Material } from '../../src/shared/library/library.ts'
import type { ExecutionRoute, Operation, TaskLinks, TaskView } from '../../src/shared/tasks/task.ts'
import type { RenderPlan } from '../../src/shared/video/render-plan.ts'
import { fromCues, phrases } from '../../src/shared/video/subtitle-track.ts'

// Makes the records that a back end would have, from what a user would have done.

const MINUTE = 60_000
export const FRAME = {
  known: true,
  profile: 'portrait',
  ratio: '9:16',
  width: 1080,
  height: 1920,
  fit: 'contain',
  paddingMode: 'background',
} as const

export const secondsOf = (script: string) => Math.round((script.replace(/\s/g, '').length / 4.2) * 10) / 10
const media = (name: string) => `/media/${name}`

let made = 0

export function task(operation: Operation, payload: object, fields: Partial<TaskView> = {}): TaskView {
  const id = (++made).toString(16).padStart(32, 'a')
  const links: TaskLinks & ExecutionRoute = {
    executionMode: 'cloud',
    billingMode: 'cloud_metered',
    routingVersion: 1,
    ...payload,
  }
  return {
    id,
    operation,
    payload: links as TaskView['payload'],
    fingerprint: id,
    status: 'new',
    createdAt: Date.now(),
    updatedAt: Date.now(),
    eventSequence: 0,
    executing: false,
    attentionRequired: false,
    renderStalled: false,
    internal: false,
    recoverable: true,
    artifacts: {},
    artifactURLs: {},
    creationId: links.creationId ?? links.projectId,
    ...fields,
  } as TaskView
}

type Step = Partial<TaskView>
const frames = { stage: 'capture', message: '正在合成画面' }

/** How work goes on between its start and its end. */
const STEPS: Partial<Record<Operation, Step[]>> = {
  speech: [
    { stage: 'speech-planning' },
    { stage: 'speech-segments', message: '正在生成配音 1/3' },
    { stage: 'speech-segments', message: '正在生成配音 3/3' },
    { stage: 'speech-joining' },
  ],
  talk: [
    { stage: 'uploading' },
    ...[12, 38, 62, 88].map(progress => ({ stage: 'generating', progress })),
    { stage: 'downloading', progress: 96 },
  ],
  render: [
    { stage: 'alignment' },
    { stage: 'planning' },
    ...[8, 31, 54, 83].map(progress => ({ ...frames, progress })),
    { stage: 'checking', progress: 99 },
  ],
}

export const stepsOf = ({ operation }: TaskView): Step[] =>
  (STEPS[operation] ?? [{}, { progress: 50 }]).map(step => ({ progress: null, ...step }))

const suggested = { ...defaultPerson(), hairstyle: '低马尾', accessories: '细框眼镜' }

/** What each operation leaves on its task when it is done. */
export function outcome(
  { id, operation, payload }: TaskView,
  script: string,
  presenter?: CharacterView,
): Partial<TaskView> {
  const { width, height, video } = presenter ?? { width: 1080, height: 1920, video: media('xiaoman.mp4') }
  const picture = { width, height, video: true, audio: true, fps: '25/1' }
  const duration = secondsOf(script)
  const output = (name: string, kind: object, bytes: number): Partial<TaskView> => ({
    status: 'succeeded',
    progress: 100,
    outputId: `output-${id}`,
    url: media(name),
    media: { duration, bytes, width: 0, height: 0, video: false, audio: true, ...kind },
  })
  if (operation === 'speech') return output('narration.m4a', {}, 480_000)
  if (operation === 'avatar-profile')
    return { status: 'succeeded', person: suggested, name: '林间的阿宁' } as Partial<TaskView>
  if (operation === 'avatar-image') return { ...output('xiaoman.jpg', picture, 800_000) }
  if (operation === 'avatar-video') {
    const voice = { voiceExtraction: { status: 'succeeded' }, voiceId: 'user-xiaoman' }
    return { ...output('xiaoman.mp4', { ...picture, duration: 8 }, 5_300_000), ...voice } as Partial<TaskView>
  }
  if (operation === 'talk') return { ...output('', picture, 12_400_000), url: video }
  if (operation !== 'render') return { status: 'succeeded', progress: 100 }
  const kinds = ['cover', 'srt', 'vtt', 'report']
  return {
    ...output(width > height ? 'finished-wide.mp4' : 'finished.mp4', picture, 18_620_000),
    plan: planOf(script, payload.subtitleMode === 'burned'),
    artifacts: Object.fromEntries(kinds.map(kind => [kind, `${kind}-${id}`])),
    artifactURLs: Object.fromEntries(kinds.map(kind => [kind, media('finished.jpg')])),
    warnings: [],
    quality: {
      version: 1,
      checkedAt: Date.now(),
      status: 'warning',
      automaticOnly: true,
      checks: [
        { id: 'decode', label: '完整解码', status: 'pass', detail: '画面与声音均可播放' },
        { id: 'loudness', label: '响度', status: 'warning', detail: '整体偏轻，建议提高 2 dB' },
        { id: 'lips', label: '口型', status: 'manual', detail: '请播放成片核对' },
      ],
    },
  }
}

export function planOf(script: string, edited = false): RenderPlan {
  const sentences = script.match(/[^。！？\n]+[。！？\n]*/g) ?? [script]
  let end = 0
  const cues = sentences.map((text, sentenceIndex) => {
    const start = end
    end += secondsOf(text)
    return { start, end, text: text.trim(), sentenceIndex }
  })
  return {
    version: 1,
    renderer: 'demo',
    rendererVersion: '1',
    style: 'elements',
    title: phrases(script)[0] ?? '',
    emphasis: [],
    inserts: [],
    cues,
    duration: end,
    storyboardVersion: 2,
    subtitleVersion: 4,
    subtitleEdited: edited,
    subtitleCues: fromCues(cues, script),
    scenes: cues.map(({ start, end, text }, index) => ({
      id: `scene-${index}`,
      type: 'statement',
      goal: text.slice(0, 12),
      heading: phrases(text)[0] ?? '',
      items: [],
      itemStarts: [],
      start,
      end,
      semanticTimingVersion: 1,
      presenter: index % 2 ? 'circle' : 'full',
      layout: 'card',
      animation: 'slide',
    })),
  }
}

export type Stage = 'draft' | 'talking' | 'talked' | 'failed' | 'composing' | 'finished'

interface Started {
  id: string
  projectId: string
  title: string
  script: string
  stage: Stage
  characterId: string
  voiceId: string
  minutesAgo: number
}

/** The tasks that a creation at this stage has behind it, newest first. */
export function tasksOf({ stage, script, title, minutesAgo, ...payload }: Started): TaskView[] {
  const { id: creationId, projectId, characterId, voiceId } = payload
  if (stage === 'draft') return []
  const owner = { projectId, creationId }
  const at = (minutes: number) => {
    const time = Date.now() - (minutesAgo - minutes) * MINUTE
    return { createdAt: time, updatedAt: time }
  }
  const done = (made: TaskView) => Object.assign(made, outcome(made, script))
  const underWay = { status: 'running', executing: true } as const

  const manner = { segmentation: 'semantic-v1', emotionPolicy: 'semantic', pronunciationVersion: 1 }
  const speech = done(task('speech', { ...owner, ...manner, text: script, voiceId }, at(0)))
  const format = { quality: 'standard', resolution: '1080p', aspectRatio: 'source', outputFrame: FRAME }
  const talk = task('talk', { ...owner, ...format, characterId, speechId: speech.id }, at(1))
  Object.assign(talk, { submitted: true, remoteId: `job-${talk.id}` })
  if (stage === 'talking') {
    Object.assign(talk, underWay, { stage: 'generating', progress: 62, message: '正在分段生成口播' })
    return [talk, speech]
  }
  if (stage === 'failed') {
    Object.assign(talk, { status: 'failed', message: '连接服务超时，请稍后重试' })
    return [talk, speech]
  }
  done(talk)
  if (stage === 'talked') return [talk, speech]
  const render = task('render', { ...owner, mainId: talk.id, outputFrame: FRAME, subtitleMode: 'overlay' }, at(3))
  if (stage === 'composing')
    Object.assign(render, underWay, { stage: 'capture', progress: 18, message: '正在合成画面' })
  else done(render)
  return [Object.assign(render, { renderIntent: 'render' }), talk, speech]
}

export const character = (
  id: string,
  name: string,
  picture: string,
  fields: Partial<Character> = {},
): CharacterView => ({
  duration: 8,
  width: 1080,
  height: 1920,
  audio: true,
  bytes: 5_300_000,
  id: `person-${id.padStart(20, '0')}`,
  name,
  fileName: `${name}.mp4`,
  videoId: `person-${id}`,
  posterId: `person-${id}-poster`,
  posterVersion: 1,
  voiceId: 'morning',
  description: `${name}，面向镜头，半身`,
  analysis: { status: 'succeeded' },
  detection: { method: 'local', samples: 6, hits: 6, confidence: 0.98, verifiedAt: Date.now() },
  ...fields,
  video: media(`${picture}.mp4`),
  poster: media(`${picture}.jpg`),
})

export const material = (
  projectId: string,
  id: string,
  title: string,
  file: string,
  fields: Partial<Material> & { tags?: string[] } = {},
): MaterialView => {
  const kind = file.endsWith('.mp4') ? '视频' : file.endsWith('.jpg') ? '图片' : '音频'
  const size = kind === '音频' ? { width: 0, height: 0 } : { width: 1080, height: 1920 }
  const duration = kind === '图片' ? Number.NaN : 8
  return {
    id: `material-${id.padStart(20, '0')}`,
    projectId,
    kind,
    title,
    name: file,
    fileName: file,
    videoId: id,
    state: '可用',
    analysisStatus: 'success',
    category: '未分类',
    description: `${title}，自然光`,
    tags: ['花店', '近景'],
    bytes: 2_100_000,
    fileBytes: 2_100_000,
    duration,
    ...size,
    metadata: { video: kind === '视频', audio: kind !== '图片', duration, ...size },
    ...fields,
    url: media(file),
    poster: kind === '音频' ? '' : media(file.replace(/\.\w+$/, '.jpg')),
  } as MaterialView
}
