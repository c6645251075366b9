import assert from 'node:assert/strict'
import { join } from 'node:path'
import test from 'node:test'
import { faults } from '../../dev/stand-ins/models/faults.ts'
import { command, ffmpeg } from '../../src/desktop/base/media.ts'
import { TaskRecovery } from '../../src/desktop/tasks/task-recovery.ts'
import { openWithTalk } from '../finished-video/talk.ts'
import { until } from '../until.ts'

// A language model may answer with half a sentence, any other with a file that nobody can read. On every road the user's next
// press is a call of its own, paid once; nothing makes it by itself.

test('an answer of no use ends its attempt, never the work', async t => {
  const { host, engine, own, mainId, folder, insight } = await openWithTalk(t, { ask: async () => true } as never)
  const { characters } = await host.resources('')
  const clip = join(folder, 'clip.mp4')
  const picture = ['-f', 'lavfi', '-i', 'testsrc2=s=270x480:r=25:d=2', '-f', 'lavfi', '-i', 'sine=200:d=2']
  await command(ffmpeg, ['-y', '-v', 'error', ...picture, '-pix_fmt', 'yuv420p', '-c:a', 'aac', clip])
  const { character } = (await host.importCharacter(clip as never, 'p')) as { character: { id: string } }

  const newest = (operation: string) => engine.state.tasks.find(task => task.operation === operation)!
  const request = { ...own, direction: '介绍一家花店', templateId: 'free', duration: 15, tone: 'natural' }
  const words = { ...own, text: '主花一支就够，剩下的交给叶材。', voiceId: characters[0]!.voiceId }
  const planned = { segmentation: 'semantic-v1', emotionPolicy: 'semantic', pronunciationVersion: 1 } as const
  const look = { ...own, mainId, style: 'highlight' as const }
  const material = () => engine.state.materials.find(({ projectId }) => projectId === 'p')
  const understood = async () => {
    const ended = () => ['success', 'failed'].includes(material()?.analysisStatus ?? '')
    await until('the end of the analysis', () => ended() && !engine.inflight.size)
    if (material()!.analysisStatus === 'failed') throw new Error(material()!.analysisError)
  }

  type Press = () => Promise<unknown>
  const unplanned = () => host.speech({ ...words, text: '花瓶先洗干净。', retryAnalysis: true })
  const filmed = () => host.talk({ ...own, speechId: newest('speech').id, characterId: character.id })
  const timed = () => host.preparePackaging({ ...look, style: 'title' })
  const roads: Record<string, [press: Press, again: Press, fault?: 'makesJunk']> = {
    ASR: [timed, timed, 'makesJunk'],
    'SPEECH that nobody can hear': [unplanned, unplanned, 'makesJunk'],
    'TALK_720 that nobody can see': [filmed, filmed, 'makesJunk'],
    SCRIPT: [
      () => host.write(request as never),
      () => host.write({ ...request, fresh: true, retryOf: newest('write').id } as never),
    ],
    SPEECH: [
      () => host.speech({ ...words, ...planned }),
      () => host.speech({ ...words, ...planned, retryAnalysis: true }),
    ],
    STORYBOARD: [() => host.preparePackaging(look), () => host.retryPlanning(newest('render').id)],
    VIDEO_UNDERSTAND: [
      () => host.analyzeCharacter({ id: character.id, projectId: 'p' }),
      () => host.analyzeCharacter({ id: character.id, projectId: 'p' }),
    ],
    'VIDEO_UNDERSTAND of a material': [
      () => host.importMaterials('p', 'video', [clip] as never).then(understood),
      () => host.analyzeMaterial(material()!.id).then(understood),
    ],
  }
  for (const [road, [press, again, fault = 'cutShort']] of Object.entries(roads)) {
    const known = new Set(Object.keys((await insight()).operations))
    const made = async () =>
      Object.entries((await insight()).operations).filter(
        ([key, { admission }]) => !known.has(key) && road.startsWith(admission.capability),
      )
    for (const attempt of [press, again]) {
      faults[fault] = true
      await assert.rejects(attempt(), road)
    }
    assert.equal((await made()).length, 2, `${road}: each press is a call of its own`)

    const recovery = new TaskRecovery(engine)
    for (let work = recovery.tick(); work.length; work = recovery.tick()) await Promise.all(work)
    assert.equal((await made()).length, 2, `${road}: nothing is asked anew by itself`)

    await again()
    const operations = await made()
    assert.equal(operations.length, 3, road)
    for (const [, { settlement }] of operations) assert.ok(settlement, `${road}: settled`)
  }
})
