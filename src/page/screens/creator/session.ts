import { emotionMatches, speechRateMatches } from '../../../shared/narration/speech-emotion.ts'
import type { Operation, TaskResult, TaskView } from '../../../shared/tasks/task.ts'
import { correctedSubtitles, showsSubtitles } from '../../../shared/video/corrected-subtitles.ts'
import { vocaretLocal } from '../../state/store.ts'
import { vocaretTaskState } from '../../state/task-state.ts'
import type { CreationSnapshot, CreatorDraft } from '../../state/types.ts'
import { characterOf, chosen, draft } from './draft.ts'
import { invalidate } from './invalidation.ts'
import { inputOf, isSegment, isWrittenAnyway, latestOf, ownerOf, vocaretCreations } from './making/records.ts'
import { snapshot, speechIsLocal } from './making/snapshot.ts'
import { finalRecord, resultOf } from './making/work-records.ts'
import {
  type Busy,
  type CreatorSession,
  creator,
  type ErrorTarget,
  liveTasks,
  messageOf,
  newSession,
  projectOf,
} from './state.ts'
import { packagingMatches, renderConfig } from './style/packaging.ts'

// A session says what there is of a creation. Finished tasks that fit its draft tell it, so that it can be told again.

interface Spoken {
  draft: CreatorDraft
  owner: string
  voice: string
  local: boolean
}

/** Is this the narration of exactly this script, in this voice, in this manner? */
export function speechMatches(task: TaskView, { draft, owner, voice, local }: Spoken): boolean {
  const { text, voiceId, creationId, ...manner } = inputOf(task)
  return (
    task.operation === 'speech' &&
    !isSegment(task) &&
    creationId === owner &&
    text === draft.script.trim() &&
    voiceId === voice &&
    speechRateMatches(manner, draft) &&
    (local || emotionMatches(manner, draft))
  )
}

interface Shown {
  draft: CreatorDraft
  speechId: string
  characterId: string
}

/** Is this the video of this narration, with this presenter, in this format? */
export function taskMatchesMain(task: TaskView, { draft, speechId, characterId }: Shown): boolean {
  const { quality = 'standard', resolution, aspectRatio = 'source', ...input } = inputOf(task)
  const sameFormat = resolution
    ? quality === draft.quality && resolution === draft.resolution && aspectRatio === draft.aspectRatio
    : !draft.formatChosen
  return (
    task.operation === 'talk' &&
    !isSegment(task) &&
    input.speechId === speechId &&
    input.characterId === characterId &&
    vocaretCreations.currentVisualTask(task, draft) &&
    (sameFormat || task.id === draft.retainedMainId)
  )
}

/** What the open creation asks of a narration and of a talking video. */
export const spoken = (): Spoken => ({
  draft: draft(),
  owner: creator.creationId,
  voice: chosen().voice,
  local: speechIsLocal(),
})
export const shown = (speechId: string): Shown => ({ draft: draft(), speechId, characterId: characterOf() })

const narrationOf = ({ id, url = '', duration = 0 }: TaskResult) => ({
  speechTaskId: id,
  voiceURL: url,
  voiceDuration: duration,
  voicePosition: 0,
})

/** Puts finished work into its session, whether a call has answered, a task has ended, or both happened long ago. */
export const take = {
  /** What there was stays until now: a failure must not cost the user anything. */
  speech(owner: string, result: TaskResult): void {
    const own = creator.sessions.get(owner)!
    if (result.id !== own.speechTaskId) invalidate('voice', owner)
    Object.assign(own, narrationOf(result))
  },

  /** What was planned and composed showed another talking video. */
  talk(owner: string, result: TaskResult): void {
    invalidate('packaging', owner)
    creator.sessions.get(owner)!.main = result
    delete vocaretLocal.state.creatorDrafts[owner]!.appearanceChangedAt
  },

  /** A plan, and the video that was composed from it if there is one. */
  render(owner: string, result: TaskResult, choices: CreationSnapshot): void {
    const { id, plan, quality, warnings, url } = result
    const of = { creationId: owner, projectId: projectOf(owner) }
    const final = url ? finalRecord(result, choices, of) : undefined
    Object.assign(creator.sessions.get(owner)!, { plan, planTaskId: id, quality, warnings, final })
    vocaretLocal.state.creatorDrafts[owner]!.planId = id
  },
}

/** The session of the open creation. */
export function session(): CreatorSession {
  const owner = creator.creationId
  if (!creator.sessions.has(owner)) {
    creator.sessions.set(owner, newSession())
    restore(owner)
  }
  return creator.sessions.get(owner)!
}

function restore(owner: string): void {
  const choices = draft()
  const own = creator.sessions.get(owner)!
  const made = liveTasks().filter(task => ownerOf(task) === owner && !task.detached)
  const done = ({ status }: TaskView) => status === 'succeeded'

  // The presenter may speak with another voice by now, or be gone: only the user drops a narration for another voice.
  const { voice: ownVoice } = chosen()
  const isInUse = (task: TaskView) => {
    const { voiceId = '' } = inputOf(task)
    const isKept = voiceId === ownVoice || task.createdAt >= (choices.voiceChangedAt ?? 0)
    return isKept && speechMatches(task, { ...spoken(), voice: voiceId })
  }
  const narration = made.find(task => done(task) && isInUse(task))
  if (narration) choices.voice ||= inputOf(narration).voiceId!
  const wantedSpeech = spoken()
  const speeches = made.filter(task => speechMatches(task, wantedSpeech))
  const speech = speeches.find(done)
  if (speech) Object.assign(own, narrationOf(resultOf(speech)))

  const wantedTalk = shown(own.speechTaskId)
  const talks = made.filter(task => taskMatchesMain(task, wantedTalk))
  // What was composed of a talk keeps it: the list calls that finished.
  const composed = made.find(({ id }) => id === choices.planId)
  const talk = talks.find(done) ?? made.find(({ id }) => id === composed?.payload.mainId)
  if (talk) own.main = resultOf(talk)

  const render = talk && packagingOf(talk.id, choices.planId)
  if (render?.plan) take.render(owner, resultOf(render), snapshot())

  // What was tried last may have failed, whatever had come of it before.
  const autopilot = made.find(task => task.operation === 'autopilot' && !isWrittenAnyway(task, choices))
  const last = latestOf([render, talks[0], speeches[0], autopilot].filter(task => task !== undefined))
  if (last && needsUser(last)) {
    const error = messageOf(last, '生成未完成，请查看任务详情')
    Object.assign(own, { error, errorTarget: placeOf(last) })
  }
  const furthest = own.final ? 2 : own.main ? 1 : 0
  choices.step = own.errorTarget === 'main' && !own.main ? 1 : (Math.min(choices.step, furthest) as 0 | 1 | 2)
}

/** What a creation is busy with while a kind of task runs, and beside what its failure is shown. */
export const BUSY: Partial<Record<Operation, Busy & ErrorTarget>> = { speech: 'voice', talk: 'main', render: 'final' }

/** Beside what the failure of a task is shown; one-click creation tells in which step it was. */
const placeOf = ({ operation, stage }: TaskView): ErrorTarget =>
  BUSY[operation] ?? (stage === 'rendering' ? 'final' : stage === 'talk' ? 'main' : '')

/** Has it come to a halt that only the user can end? */
export const needsUser = (task: TaskView) =>
  task.status === 'failed' || task.status === 'download-lost' || vocaretTaskState.attention(task)

/**
 * The render that belongs to a talking video. The one that the draft names is it whatever was added to the library
 * since; any other must have been made for today's choices.
 */
function packagingOf(mainId: string, planId: string): TaskView<'render'> | undefined {
  const renders = liveTasks()
    .filter(task => task.operation === 'render')
    .filter(({ payload }) => payload.mainId === mainId)
  const wanted = renderConfig(mainId)
  const corrected = correctedSubtitles(liveTasks(), mainId, wanted.subtitlePreset)
  const isCurrent = (task: TaskView<'render'>) =>
    packagingMatches(task, wanted) && (!task.plan || showsSubtitles(task.plan, corrected))
  return renders.find(({ id }) => id === planId) ?? renders.find(isCurrent)
}

const hasMade = (operation: Operation) =>
  liveTasks().some(
    task =>
      task.operation === operation &&
      task.status === 'succeeded' &&
      !isSegment(task) &&
      ownerOf(task) === creator.creationId,
  )

/** Has this creation had a talking video before, or a narration? */
export const hasGenerated = () => hasMade('talk')
export const hasSpoken = () => hasMade('speech')
