import { semanticPlan, type TalkPlan } from '../../../shared/narration/talk-cuts.ts'
import type { Task } from '../../../shared/tasks/task.ts'
import { digest, hashFile } from '../../base/digest.ts'
import type { Engine } from '../../tasks/engine.ts'
import { restoreOutputs } from '../../tasks/execution.ts'
import { findPauses, speechBoundaries } from '../pauses.ts'

export const VERSION = 'semantic-audio-v1'

/**
 * The segments in which a high-quality talk of a narration is made. They are what the user confirms the cost of, so the
 * plan is kept as long as the sound stays the same, and its fingerprint names it.
 */
export async function prepare(engine: Engine, speech: Task<'speech'>): Promise<TalkPlan> {
  if (!speech.outputId) throw new Error('请先完成配音')
  const { account } = engine
  if (speech.billingOwner && speech.billingOwner !== account?.user?.id) throw new Error('请使用原账号规划配音')
  const same = account?.guard('账号已变化，请使用原账号规划配音')
  await restoreOutputs(engine, speech)
  const file = engine.file(speech.outputId)
  const audioHash = await hashFile(file)
  const cache = speech.highQualityPlanCache
  if (cache?.version === VERSION && cache.audioHash === audioHash) return structuredClone(cache.plan)
  const pauses = await findPauses(file)
  same?.()
  const cuts = semanticPlan(speech.media!.duration, speechBoundaries(engine, speech), pauses)
  const fingerprint = digest({ version: VERSION, audioHash, plan: cuts })
  const plan = { ...cuts, fingerprint, audioHash }
  speech.highQualityPlanCache = { version: VERSION, audioHash, plan }
  await engine.save()
  return structuredClone(plan)
}
