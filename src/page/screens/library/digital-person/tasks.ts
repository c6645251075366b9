/*
 * Answers from the live task list which digital people the user has, how far each is, and which
 * can still be saved or thrown away. It keeps no state: lookups go through `avatarTasks`, which
 * filters the current tasks anew by project and owner. A picture and its video are linked by the
 * video's `imageTaskId`, and once a picture has a video, only the video stands for the person.
 */
import { taskRule } from '../../../../shared/tasks/status.ts'
import type { TaskView } from '../../../../shared/tasks/task.ts'
import { vocaretLive } from '../../../host/live.ts'
import { shell } from '../../../state/shell-state.ts'
import { vocaretLocal } from '../../../state/store.ts'
import { type ImageTask, UNNAMED, type VideoTask } from './settings.ts'

// How far digital people are is told by the tasks of the back end.

export type AvatarTask = ImageTask | VideoTask | TaskView<'avatar-profile'>

/**
 * Must name the same operations as the `AvatarTask` union, since the type guard below rests on
 * this list.
 */
const OPERATIONS = ['avatar-image', 'avatar-video', 'avatar-profile']

export const isAvatarTask = (task: { operation: string }): task is AvatarTask => OPERATIONS.includes(task.operation)

/** Those of the signed-in user for a project. */
export const avatarTasks = (projectId = shell.projectId): AvatarTask[] =>
  vocaretLive.resources.tasks
    .filter(isAvatarTask)
    .filter(
      ({ payload, billingOwner }) => payload.projectId === projectId && billingOwner === shell.data.account.user?.id,
    )

/**
 * Searches the open project only. The operation is compared as well as the id, which is what makes
 * the cast to the narrower type hold.
 */
export const findTask = <O extends AvatarTask['operation']>(operation: O, id: string) =>
  avatarTasks().find(task => task.id === id && task.operation === operation) as
    | Extract<AvatarTask, { operation: O }>
    | undefined

export const isActive = (task: AvatarTask | undefined): boolean => !!task && !!taskRule(task).active

export const isDone = (task: AvatarTask | undefined): boolean => task?.status === 'succeeded'

/** The user may have changed the name since it was made. */
export const nameOf = ({ id, payload }: ImageTask | VideoTask): string =>
  vocaretLocal.state.avatarNames[id] ?? payload.name ?? UNNAMED

const wasSaved = (task: AvatarTask) => task.operation === 'avatar-video' && !!task.savedCharacterId

/**
 * Looks in the picture's own project, which need not be the open one. A video in any status
 * counts, so even a failed one keeps its picture from being discarded.
 */
const hasVideo = ({ id, payload }: AvatarTask) =>
  avatarTasks(payload.projectId).some(task => task.operation === 'avatar-video' && task.payload.imageTaskId === id)

/** Can it be thrown away without anything else losing by it? */
export const isDiscardable = (task: AvatarTask | undefined): boolean =>
  !!task &&
  ['succeeded', 'failed'].includes(task.status) &&
  !wasSaved(task) &&
  !task.billing?.pending &&
  !(task.operation === 'avatar-image' && hasVideo(task))

/** What has been made, or is being made, and is no presenter yet. */
export const pendingResults = (projectId = shell.projectId): (ImageTask | VideoTask)[] =>
  avatarTasks(projectId)
    .filter(task => task.operation !== 'avatar-profile')
    .filter(task => !wasSaved(task) && !(task.operation === 'avatar-image' && hasVideo(task)))

const MAKING = { 'avatar-image': '图片生成中', 'avatar-video': '形象视频生成中', 'avatar-profile': '正在填写人物方案' }
const MADE = { 'avatar-image': '人物图片已生成', 'avatar-video': '形象视频已生成', 'avatar-profile': '' }

/** What a task is at, in words. */
export function phaseOf({ operation, stage = '', status }: AvatarTask): string {
  const making = MAKING[operation]
  const stages: Record<string, string> = {
    queued: '等待云端资源',
    generating: making,
    downloading: '正在下载原结果',
    checking: '正在校验媒体',
  }
  const statuses: Record<string, string> = {
    new: '正在准备',
    queued: '排队中',
    running: making,
    downloading: '正在保存',
    unknown: '结果待查询',
    failed: '生成未完成',
    succeeded: MADE[operation],
  }
  // The stage is finer than the status and goes first while the task is under way; after the end a
  // leftover stage is ignored. With stage `checking`, status `running` reads 正在校验媒体 but `failed`
  // reads 生成未完成.
  const ended = ['unknown', 'failed', 'succeeded'].includes(status)
  return (!ended && stages[stage]) || statuses[status] || ''
}

export function waitedFor({ cloud_submitted_at_ms, createdAt }: AvatarTask): string {
  // Counts from the submission to the cloud, or from the creation until there is one. 61900 ms
  // give 61 seconds, and a start that lies ahead of the local clock gives 0.
  const seconds = Math.max(0, Math.floor((Date.now() - (cloud_submitted_at_ms ?? createdAt)) / 1000))
  return `已等待 ${seconds} 秒`
}
