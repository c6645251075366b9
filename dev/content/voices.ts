import { writeFileSync } from 'node:fs'
import { ffmpeg } from '../../src/desktop/base/media.ts'
import type { CatalogVoice } from '../../src/shared/library/catalog.ts'
import { describe, emptyFolder, inResources, writeJson } from './files.ts'
import { run } from './presenters/run.ts'
import { speak } from './presenters/voice/speech.ts'
import { type VoiceId, voices } from './presenters/voice/voices.ts'
import { wav } from './presenters/voice/wav.ts'

/** Every other voice is imitated from its recording, so that both ways of speaking are in use. */
const imitated: VoiceId[] = ['wenrou', 'zhixing', 'huoli', 'cixing']

const greetings: Record<VoiceId, string> = {
  wenrou: '你好，我是温柔女声。想慢慢讲一个故事，或者说几句安慰人的话，就交给我吧。',
  qingliang: '你好，我是清亮女声。介绍新品、分享生活小窍门，我都能说得清清楚楚。',
  zhixing: '你好，我是知性女声。读书、理财、职场这些话题，我会讲得平和又有条理。',
  huoli: '你好，我是活力女声！探店、开箱、好物推荐，跟着我一起元气满满地逛起来，每一天都有新发现！',
  chenwen: '你好，我是沉稳男声。行业观察、政策解读，我会一句一句讲明白。',
  yangguang: '你好，我是阳光男声。运动、旅行、数码，聊起这些我最有精神，咱们现在就出发！',
  cixing: '你好，我是磁性男声。深夜的电台，远方的城市，都在我的声音里。',
  changzhe: '你好，我是长者男声。养生、茶道、老手艺，慢慢说给你听。',
}

/** Speaks a greeting in every voice; gives the catalogue's list. */
export async function makeVoices(): Promise<CatalogVoice[]> {
  emptyFolder('vocaret-voices', 'references')
  emptyFolder('vocaret-voices', 'previews')
  emptyFolder('voice-references')
  const list: CatalogVoice[] = []
  const known: ({ id: string; text: string } & ReturnType<typeof describe>)[] = []
  for (const id of Object.keys(voices) as VoiceId[]) {
    const { name } = voices[id]
    const recording = wav((await speak(greetings[id], { voice: id })).pcm)
    if (!imitated.includes(id)) {
      const file = inResources('voice-references', `${id}.wav`)
      writeFileSync(file, recording)
      known.push({ id, ...describe(file), text: greetings[id] })
      list.push({ id, name })
      continue
    }
    const reference = inResources('vocaret-voices', 'references', `${id}.wav`)
    const preview = inResources('vocaret-voices', 'previews', `${id}.mp3`)
    writeFileSync(reference, recording)
    await run(ffmpeg, ['-v', 'error', '-i', reference, '-b:a', '64k', '-map_metadata', '-1', preview])
    list.push({
      id,
      name,
      referencePreset: true,
      referenceFile: `references/${id}.wav`,
      referenceText: greetings[id],
      referenceSha256: describe(reference).sha256,
      previewFile: `previews/${id}.mp3`,
      previewSha256: describe(preview).sha256,
    })
  }
  writeJson({ voices: known }, 'voice-references', 'manifest.json')
  return list
}
