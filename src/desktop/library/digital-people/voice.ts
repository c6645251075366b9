import type { Task } from '../../../shared/tasks/task.ts'
import type { Engine } from '../../tasks/engine.ts'
import { createVoice } from '../voices/own-voices.ts'
import { owned } from './ownership.ts'

/** Makes the voice of a digital person's video one of the user's own. The video stays usable when that fails. */
export async function extractVoice(engine: Engine, task: Task<'avatar-video'>): Promise<void> {
  if (hasVoice(engine, task)) return
  await engine.notify(task, 'succeeded', { voiceExtraction: { status: 'extracting' }, stage: 'complete' })
  try {
    const name = task.payload.name || '形象原声'
    const voiceId = await createVoice(engine, engine.file(task.outputId), name, { avatarTaskId: task.id })
    owned(engine, task.id)
    keepWithPresenter(engine, task, voiceId)
    await engine.notify(task, 'succeeded', { voiceExtraction: { status: 'succeeded' }, voiceId, stage: 'complete' })
  } catch {
    const voiceExtraction = { status: 'failed', message: '原声音色提取未完成，可重试提取' } as const
    if (engine.account?.user?.id === task.billingOwner) await engine.notify(task, 'succeeded', { voiceExtraction })
    else {
      task.voiceExtraction = voiceExtraction
      await engine.save()
    }
  }
}

function hasVoice(engine: Engine, { voiceId, voiceExtraction, billingOwner, payload }: Task<'avatar-video'>): boolean {
  const voice = engine.state.userVoices.find(({ id, owner }) => id === voiceId && owner === billingOwner)
  const isWhole = payload.duration !== 5 || !!voice?.avatarPadding
  return voiceExtraction?.status === 'succeeded' && !!voice && engine.has(voiceId) && isWhole
}

/** A presenter who was saved before the voice was there gets it now. */
function keepWithPresenter({ state }: Engine, { savedCharacterId }: Task<'avatar-video'>, voiceId: string): void {
  if (!savedCharacterId) return
  const voice = state.userVoices.find(({ id }) => id === voiceId)
  if (voice) voice.avatarSaved = true
  const presenter = state.characters.find(({ id }) => id === savedCharacterId)
  if (presenter) presenter.voiceId ||= voiceId
}
