import { analyzeMaterial, materials } from '../library/materials/material-analysis.ts'
import { importMaterials, removeMaterial, updateMaterial } from '../library/materials/material-import.ts'
import { audioExtensions, importMusic } from '../library/music/music.ts'
import { generateMusic, resumeMusic } from '../library/music/music-generation.ts'
import { analyze, saveMetadata } from '../library/presenters/character-analysis.ts'
import { characters, importChosen, importInto } from '../library/presenters/presenter-import.ts'
import { openPresenter } from '../library/presenters/presenter-video.ts'
import { createVoice, removeVoice, voices } from '../library/voices/own-voices.ts'
import { chosenFiles } from './chosen-files.ts'
import type { HostOperations } from './host-bridge.ts'
import type { Services } from './services.ts'

const PICTURES = ['png', 'jpg', 'jpeg', 'webp']
const VIDEOS = ['mp4', 'mov', 'webm']

function located(file: unknown): string {
  if (typeof file !== 'string' || !file) throw new Error('无法定位本机视频，请重新选择文件')
  return file
}

export const libraryOperations = ({ engine, account, dialogs }: Services) =>
  ({
    saveLibrary: {
      run: async settings => (await engine.libraryPreferences!.saveLibrary(settings)).library,
    },
    userVoices: { run: async () => voices(engine) },
    createVoice: {
      gated: true,
      async run(name, file) {
        if (!account.token) throw new Error('请先登录岚音口播')
        const [recording] = await chosenFiles(dialogs, file, {
          title: '选择 5–30 秒的参考人声',
          extensions: audioExtensions,
          unusable: '无法读取录音文件，请重新拖入',
        })
        return recording ? createVoice(engine, recording, name) : null
      },
    },
    removeVoice: { run: id => removeVoice(engine, id) },
    importMusic: {
      async run(projectId, files) {
        const chosen = await chosenFiles(dialogs, files, {
          title: '导入背景音乐',
          extensions: audioExtensions,
          several: true,
          unusable: '请选择有效的音乐文件',
        })
        let imported = 0
        for (const file of chosen) imported += (await importMusic(engine, file, projectId)).imported
        return { imported, materials: materials(engine) }
      },
    },
    generateMusic: {
      gated: true,
      run: (projectId, input) => generateMusic(engine, projectId, input),
    },
    resumeMusic: {
      async run(id) {
        resumeMusic(engine, id, { retryUnsubmitted: true }).catch(() => {}) // stands on the task
        return true
      },
    },

    analyzeCharacter: {
      gated: true,
      run: request => analyze(engine, request, { retryUnsubmitted: true }),
    },
    saveCharacterMetadata: { run: request => saveMetadata(engine, request) },
    openPresenter: { run: async file => openPresenter(located(file)) },
    importCharacter: {
      gated: true,
      async run(picked, projectId) {
        const file = located(picked)
        const [id] = await importInto(engine, [file], projectId)
        const all = characters(engine)
        return { characters: all, character: all.find(one => one.id === id) }
      },
    },
    importCharacters: {
      gated: true,
      async run(projectId) {
        const files = await dialogs.openFiles({ title: '选择出镜形象', extensions: VIDEOS, several: true })
        return { ...(await importChosen(engine, files, projectId)), characters: characters(engine) }
      },
    },
    importMaterials: {
      gated: true,
      async run(projectId, kind, files) {
        const images = kind === 'image'
        const chosen = await chosenFiles(dialogs, files, {
          title: images ? '选择图片素材' : '选择视频素材',
          extensions: images ? PICTURES : VIDEOS,
          several: true,
          unusable: '请选择有效的素材文件',
        })
        if (!chosen.length) return { imported: 0, skipped: 0, materials: materials(engine) }
        return importMaterials(engine, chosen, projectId)
      },
    },
    saveMaterial: { run: (id, patch) => updateMaterial(engine, id, patch) },
    removeMaterial: { run: id => removeMaterial(engine, id) },
    analyzeMaterial: { gated: true, run: id => analyzeMaterial(engine, id) },
  }) satisfies Partial<HostOperations>
