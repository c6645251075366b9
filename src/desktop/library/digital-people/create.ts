import {
  type AvatarImageInput,
  type AvatarProfileInput,
  type AvatarVideoInput,
  avatarRatios,
} from '../../../shared/library/avatar.ts'
import { normalizePerson, validateNarration } from '../../../shared/library/avatar-profile.ts'
import { LONGEST_NAME } from '../../../shared/library/library.ts'
import type { Operation, TaskInputs, TaskView } from '../../../shared/tasks/task.ts'
import type { Engine } from '../../tasks/engine.ts'
import { owned, signedIn } from './ownership.ts'
import { assertReference } from './reference.ts'
import { resumeAvatar } from './resume.ts'

// What the user asks for is checked here, before anything of it is stored or sent.

const textOf = (value: unknown) => (typeof value === 'string' ? value.trim() : '')
const isNamed = (name: unknown) => typeof name === 'string' && !!name.trim() && name.length <= LONGEST_NAME
const isVersion = (value: unknown): value is number => Number.isSafeInteger(value) && Number(value) >= 1
const isOneOf = <T extends string>(list: readonly T[], value: unknown): value is T => list.includes(value as T)

/** Makes a task for the signed-in user, lets it run and shows it. */
async function begin<O extends Operation>(engine: Engine, operation: O, input: TaskInputs[O]): Promise<TaskView> {
  const billingOwner = signedIn(engine)
  const task = await engine.task(operation, input, { fresh: true, billingOwner })
  task.billingOwner = billingOwner
  await engine.save()
  resumeAvatar(engine, task.id).catch(() => {}) // stands on the task
  return engine.taskView(task) as TaskView
}

export async function suggest(engine: Engine, input: AvatarProfileInput): Promise<TaskView> {
  signedIn(engine)
  const { projectId, priceVersion, configVersion } = input
  if (!projectId || !Number.isSafeInteger(priceVersion) || !Number.isSafeInteger(configVersion))
    throw new Error('请刷新人物方案费用')
  return begin(engine, 'avatar-profile', { projectId, priceVersion, configVersion })
}

export async function createImage(engine: Engine, input: Partial<AvatarImageInput>): Promise<TaskView> {
  signedIn(engine)
  const { projectId, name, ratio, referenceId = '', priceVersion, configVersion } = input
  const person = input.person && normalizePerson(input.person)
  if (person && !isVersion(configVersion)) throw new Error('请刷新人物设定配置')
  const description = textOf(input.description)
  const isDescribed = person || (description && String(input.description).length <= 1000)
  if (
    !projectId ||
    !isNamed(name) ||
    !isDescribed ||
    !isOneOf(avatarRatios, ratio) ||
    !Number.isSafeInteger(priceVersion)
  )
    throw new Error('请填写形象名称、人物描述并选择画幅')
  if (referenceId) assertReference(engine, referenceId)
  return begin(engine, 'avatar-image', {
    projectId,
    name: textOf(name),
    description: description || person?.description || '人物形象',
    ratio,
    referenceId,
    priceVersion: priceVersion!,
    ...(person && { person, configVersion }),
  })
}

export async function createVideo(engine: Engine, input: Partial<AvatarVideoInput>): Promise<TaskView> {
  signedIn(engine)
  const { imageTaskId = '', duration, priceVersion, configVersion } = input
  const picture = imageTaskId ? owned(engine, imageTaskId) : undefined
  if (picture && (picture.operation !== 'avatar-image' || picture.status !== 'succeeded'))
    throw new Error('请先确认人物图片')
  const { projectId, name, ratio } = (picture?.payload ?? input) as Partial<AvatarImageInput>
  const look = isVersion(configVersion) && videoLook(engine, input, ratio)
  if (!look && (!picture || (duration !== 10 && duration !== 15))) throw new Error('请先选定人物图片，再选择10秒或15秒')
  if (!isVersion(priceVersion)) throw new Error('请刷新生成费用')
  if (!projectId || !isNamed(name)) throw new Error('请填写形象名称')
  return begin(engine, 'avatar-video', {
    projectId,
    name: textOf(name),
    imageTaskId,
    duration: duration!,
    priceVersion,
    ...(look && { ...look, configVersion }),
  })
}

function videoLook(engine: Engine, input: Partial<AvatarVideoInput>, pictureRatio?: string) {
  const { resolution, handMotion, narration = '', duration = 0, imageTaskId, referenceId = '' } = input
  if (!isOneOf(['768P', '2K'], resolution) || !isOneOf(['LOW', 'MEDIUM', 'HIGH'], handMotion))
    throw new Error('请选择清晰度和手部动作')
  const spoken = validateNarration(narration, duration)
  if (!imageTaskId === !referenceId) throw new Error('请确认一张人物图片')
  if (referenceId) assertReference(engine, referenceId)
  const ratio = input.ratio ?? pictureRatio ?? '9:16'
  return { mode: 'IMAGE', referenceId, resolution, ratio, narration: spoken, handMotion } as const
}
