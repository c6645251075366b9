import { normalizePerson, profileFields } from '../../../shared/library/avatar-profile.ts'
import type { ModelAnswer } from '../../../shared/model-answer.ts'
import type { Task } from '../../../shared/tasks/task.ts'
import { answerText, type ChatQuestion, parseJSON } from '../../models/language-model.ts'
import { readAnswer } from '../../models/proof.ts'
import { avatarCapabilities } from '../../narration/talk/talk-capabilities.ts'
import type { Engine } from '../../tasks/engine.ts'
import { owned } from './ownership.ts'

// Where this machine runs the language model, that invents the person. The question is kept: a later try asks the same.

const WISH =
  '为口播数字人随机创作一套协调、具体的人物设定。只输出JSON对象，包含name和person。name是2至40字的中文形象名，应与人物职业、气质或场景匹配。person必须填写提供的全部字段。values字段只能选指定值，examples仅供参考。人物正对镜头，面部和肩线保持正面，半身构图清晰，双手位于下巴以下。每次随机选择人物性别、服饰、发型和场景，避免总是同一套设定。不要声称人物是真实公众人物。'

function question(): ChatQuestion {
  const fields = profileFields.map(({ key, options, suggestions }) => {
    if (options) return [key, { values: options.map(([value]) => value) }]
    return [key, suggestions ? { examples: suggestions } : { description: '可留空的补充设定' }]
  })
  return {
    model: 'Qwen3.8',
    messages: [
      { role: 'system', content: WISH },
      { role: 'user', content: JSON.stringify({ fields: Object.fromEntries(fields) }) },
    ],
    temperature: 0.8,
    max_tokens: 1800,
    response_format: { type: 'json_object' },
  }
}

export async function suggestHere(engine: Engine, task: Task<'avatar-profile'>): Promise<void> {
  if (!task.localBilling) await assertPrice(engine, task)
  const asked = (task.profileRequest ??= question()) as ChatQuestion
  owned(engine, task.id)
  await engine.notify(task, 'running', { stage: 'creating-profile' })
  const answer = await engine.gateway.call('chat', asked)
  owned(engine, task.id)
  await engine.notify(task, 'succeeded', { ...readAnswer(answer, read), stage: 'complete' })
}

function read(answer: ModelAnswer) {
  const text = answerText(answer)
  if (text === undefined) throw new Error('人物设定未完整返回，请重新填写')
  const suggested = parseJSON(text) as { name?: unknown; person?: unknown } | undefined
  if (!suggested) throw new Error('人物设定返回格式无效，请重新填写')
  const name = typeof suggested.name === 'string' ? suggested.name.trim() : ''
  if (!/^[^<>\p{Cc}\p{Cf}]{2,40}$/u.test(name)) throw new Error('人物方案名称无效，请重新填写')
  return { person: normalizePerson(suggested.person), name }
}

/** The user has agreed to one price. */
async function assertPrice({ account }: Engine, { payload }: Task<'avatar-profile'>): Promise<void> {
  const { suggestionPrice } = await avatarCapabilities(account!)
  if (suggestionPrice?.version === payload.priceVersion) return
  throw Object.assign(new Error('人物方案费用已变化，请重新打开后确认'), { code: 'VOCARET_PRICE_CONFLICT' })
}
