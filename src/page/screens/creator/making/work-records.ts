import { beginningOf } from '../../../../shared/creation/title.ts'
import { mediaFrame } from '../../../../shared/narration/talk-format.ts'
import type { TaskResult, TaskView } from '../../../../shared/tasks/task.ts'
import type { CreationSnapshot, CreatorDraft, Work } from '../../../state/types.ts'
import { inputOf } from './records.ts'

// A finished video as the list of works keeps it.

/** A finished task, in the form in which a call would have answered. */
export const resultOf = (task: TaskView): TaskResult => ({
  id: task.id,
  subtitleMode: task.payload.subtitleMode ?? 'burned',
  outputId: task.outputId,
  url: task.url,
  outputFrame: task.payload.outputFrame,
  ...(task.operation === 'render' && { plan: task.plan, quality: task.quality }),
  warnings: task.warnings ?? [],
  artifacts: task.artifacts,
  ...task.media,
})

interface Owner {
  creationId: string
  projectId: string
}

export function finalRecord(answer: TaskResult, choices: CreationSnapshot, owner: Owner): Work {
  const frame = answer.outputFrame ?? mediaFrame({ width: answer.width ?? 9, height: answer.height ?? 16 })
  const { id, subtitleMode, url, outputId, artifacts, bytes } = answer
  return {
    id,
    ...owner,
    subtitleMode,
    title: choices.title || beginningOf(choices.script, 24) || '口播作品',
    status: 'success',
    type: 'ai',
    url,
    outputId,
    artifacts,
    extension: 'mp4',
    output_path: `${choices.title || '口播作品'}.mp4`,
    outputBytes: bytes,
    created_at: Date.now(),
    progress: 100,
    config: JSON.stringify({
      ratio: frame.ratio,
      resolution: `${frame.width} × ${frame.height}`,
      clips: [],
      ai: { count: 1 },
    }),
    snapshot: { ...choices, outputFrame: frame },
  }
}

interface TalkWork extends Owner {
  speechId: string
  poster: string
  /** The format that the talk was asked for in. */
  made: Partial<Pick<CreatorDraft, 'quality' | 'resolution' | 'aspectRatio'>>
}

const UNREADY = '口播视频信息尚未就绪，请重新打开创作后保存'

/** The talking video as a work of its own: nothing was put on its picture. */
export function mainWorkRecord(talk: TaskResult, choices: CreationSnapshot, about: TalkWork): Work {
  const { id, outputId, width = 0, height = 0, duration = 0 } = talk
  const { speechId, poster, made, ...owner } = about
  const sized = Number.isInteger(width) && Number.isInteger(height) && width >= 1 && height >= 1
  if (!id || !outputId || !sized || !(duration > 0)) throw new Error(UNREADY)
  const quality = made.quality ?? 'standard'
  const outputFrame = talk.outputFrame ?? {
    ...mediaFrame({ width, height }),
    profile: width > height ? 'landscape' : 'portrait',
  }
  const bare = { subtitle: 'none', subtitlePreset: 'none', packaging: null, musicId: '', musicVolume: 0 }
  return {
    ...finalRecord({ ...talk, outputFrame }, { ...choices, ...made, quality, ...bare }, owner),
    subtitleMode: 'none',
    sourceKind: 'talk',
    sourceTaskId: id,
    mainId: id,
    speechId,
    videoQuality: quality,
    duration,
    width,
    height,
    media: { duration, width, height, bytes: talk.bytes, fps: talk.fps, audio: true, video: true },
    poster,
    thumbnail: poster,
  }
}

/** The format that a talk was made in, for its work. */
export function formatOf(talk?: TaskView): TalkWork['made'] {
  if (!talk) return {}
  const { quality = 'standard', resolution, aspectRatio } = inputOf(talk)
  return { quality, ...(resolution && { resolution, aspectRatio }) }
}
