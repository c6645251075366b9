import { kestoErrors } from '../../../shared/errors/error-texts.ts'
import type { TalkPlan } from '../../../shared/narration/talk-cuts.ts'
import type { TaskResult } from '../../../shared/tasks/task.ts'
import type { QualityReport, RenderPlan } from '../../../shared/video/render-plan.ts'
import { render } from '../../frame/render.ts'
import { vocaretLive } from '../../host/live.ts'
import { shell } from '../../state/shell-state.ts'
import { vocaretLocal } from '../../state/store.ts'
import type { CreationJob, Work } from '../../state/types.ts'

/** What a creation is doing. Until it is done nothing else of it starts, and none of its choices can be changed. */
export type Busy =
  | ''
  | 'checking' // the price, before paid work
  | 'voice'
  | 'main'
  | 'final'
  | 'preview'
  | 'plan'
  | 'write'
  | 'subtitle-preview'
  | 'saving-main'

/** Beside what a failure is shown; without one, on the page. */
export type ErrorTarget = '' | 'voice' | 'script' | 'main' | 'final'

/** What there is of a creation while the page runs. It is never saved: the tasks of the back end tell it again. */
export interface CreatorSession {
  busy: Busy
  /** Counts the changes of choices: an answer to a call from before the last one is not used. */
  revision: number
  /** The user has chosen otherwise since the tasks told what there is. */
  isOutdated: boolean
  error: string
  errorTarget: ErrorTarget
  /** Of an export or a save of the talking video. */
  mainActionError: string

  speechTaskId: string
  voiceURL: string
  voiceDuration: number // seconds
  voicePosition: number
  playing: boolean
  audioVolume: number // 0 to 100
  audioMuted: boolean

  /** The talking video in use. */
  main?: TaskResult
  plan?: RenderPlan
  /** The task that holds the plan. */
  planTaskId: string
  quality?: QualityReport
  warnings: string[]
  /** The composed video. Whether it is saved tells `isSaved`. */
  final?: Work

  /** The last package that was composed to be looked at, and whether the talking video is shown in its place. */
  packagingPreview?: TaskResult
  compareOriginal: boolean
  /** Where the other one goes on when they change places, in seconds, and whether it plays there. */
  compareTime?: number
  comparePlaying: boolean

  /** When the work under way began. */
  generationStartedAt: number
  /** Its task, which tells how far it is, and its row in the queue. */
  activeTaskId: string
  activeJob?: CreationJob
  /** No call of this page waits for that task: its end comes as an event. */
  autoAttached: boolean

  highTalkPlan?: TalkPlan
  highTalkPlanKey: string
  highTalkPlanError: string
  highTalkPlanLoading?: Promise<void>

  renaming: boolean
  renameValue: string
}

export const newSession = (): CreatorSession => ({
  busy: '',
  revision: 0,
  isOutdated: false,
  error: '',
  errorTarget: '',
  mainActionError: '',
  speechTaskId: '',
  voiceURL: '',
  voiceDuration: 0,
  voicePosition: 0,
  playing: false,
  audioVolume: 100,
  audioMuted: false,
  planTaskId: '',
  warnings: [],
  compareOriginal: false,
  comparePlaying: false,
  generationStartedAt: 0,
  activeTaskId: '',
  autoAttached: false,
  highTalkPlanKey: '',
  highTalkPlanError: '',
  renaming: false,
  renameValue: '',
})

export const creator = {
  /** The open creation; it stays open behind the list. */
  creationId: '',
  showList: true,
  sessions: new Map<string, CreatorSession>(),
}

export const liveTasks = () => vocaretLive.resources.tasks

/** The task of the work under way, as soon as there is one. */
export const activeTask = ({ activeTaskId }: CreatorSession) => liveTasks().find(({ id }) => id === activeTaskId)

export const recordOf = (id: string) => vocaretLocal.state.creations.find(creation => creation.id === id)

/** The project that a creation belongs to. */
export const projectOf = (id: string) => recordOf(id)?.projectId ?? shell.projectId

/** Whom a request of the open creation is for. */
export const owner = () => ({ projectId: projectOf(creator.creationId), creationId: creator.creationId })

/** Is this creation before the user's eyes? */
export const isShown = (id = creator.creationId) =>
  shell.route === 'ai' && !creator.showList && !!id && id === creator.creationId

/** Shows a change that the user did not make here. */
export function redrawBackground(): void {
  if (vocaretLive.uiReady && shell.route === 'ai') render()
}

/** For dialogs: says later whether the creation that is open now still is. Choices for another one are dropped. */
export function whileOpen(): () => boolean {
  const owner = creator.creationId
  return () => creator.creationId === owner
}

/** A work is saved when the back end has shown it with its file. */
export const isSaved = (id?: string) =>
  !!id && vocaretLocal.state.works.some(work => work.id === id && work.saveState !== 'pending')

/** What the user is told of a failure. */
export const messageOf = (failure: unknown, otherwise = ''): string => kestoErrors.message(failure) || otherwise
