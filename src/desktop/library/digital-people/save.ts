import type { AvatarSaveRequest } from '../../../shared/library/avatar.ts'
import type { CharacterView } from '../../../shared/library/library.ts'
import { LONGEST_NAME } from '../../../shared/library/library.ts'
import type { Task, TaskView } from '../../../shared/tasks/task.ts'
import { findVoice } from '../../narration/speech/voices.ts'
import type { Engine } from '../../tasks/engine.ts'
import { once } from '../../tasks/execution.ts'
import { characters, importInto } from '../presenters/presenter-import.ts'
import { owned } from './ownership.ts'
import { extractVoice } from './voice.ts'

/** Keeps a digital person's finished video as a presenter, who speaks in the voice heard there. */
export async function save(engine: Engine, { taskId, name, detection, voiceId }: AvatarSaveRequest) {
  owned(engine, taskId)
  await engine.inflight.get(taskId)
  const task = owned(engine, taskId) as Task<'avatar-video'>
  return once(engine, task, async () => {
    if (task.operation !== 'avatar-video' || task.status !== 'succeeded') throw new Error('请先完成形象视频生成')
    const isNamed = typeof name === 'string' && !!name.trim() && name.length <= LONGEST_NAME
    const { hits = 0, samples = 0, confidence = 0 } = detection ?? {}
    if (!isNamed || !(hits >= 2 && samples >= 2 && confidence >= 0.6 && Number.isFinite(confidence)))
      throw new Error('请完成清晰人物检测并填写形象名称')
    if (voiceId && !findVoice(engine, voiceId)) throw new Error('请选择当前可用的音色')
    await extractVoice(engine, task)
    const file = engine.file(task.outputId)
    const [id] = await importInto(engine, [file], task.payload.projectId)
    owned(engine, taskId)
    const { state } = engine
    const presenter = state.characters.find(one => one.id === id)!
    const known = task.savedCharacterId ? presenter.voiceId : ''
    Object.assign(presenter, {
      name: name.trim(),
      voiceId: voiceId || known || task.voiceId || '',
      projectId: task.payload.projectId,
      avatarTaskId: taskId,
      detection,
    })
    const voice = state.userVoices.find(one => one.id === task.voiceId)
    if (voice) Object.assign(voice, { avatarSaved: true, name: presenter.name })
    task.savedCharacterId = presenter.id
    await engine.save()
    return saved(engine, task, presenter.id)
  })
}

function saved(
  engine: Engine,
  task: Task,
  id: string,
): { character: CharacterView; characters: CharacterView[]; task: TaskView } {
  const all = characters(engine)
  return { character: all.find(one => one.id === id)!, characters: all, task: engine.taskView(task) }
}
