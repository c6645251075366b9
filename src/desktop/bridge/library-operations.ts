import type { LibrarySettings } from '../../shared/library/preferences.ts'
import type { MusicInput } from '../../shared/tasks/task.ts'
import { hashFile } from '../base/digest.ts'
import { analyzeMaterial, materials } from '../library/materials/material-analysis.ts'
import { importMaterials, removeMaterial, updateMaterial } from '../library/materials/material-import.ts'
import { audioExtensions, importMusic } from '../library/music/music.ts'
import { generateMusic, resumeMusic } from '../library/music/music-generation.ts'
import { analyze, saveMetadata } from '../library/presenters/character-analysis.ts'
import { importCharacters } from '../library/presenters/presenter-import.ts'
import { createVoice, removeVoice, voices } from '../library/voices/own-voices.ts'
import { chosenFiles } from './chosen-files.ts'
import type { HostOperations } from './host-bridge.ts'
import type { Services } from './services.ts'

const PICTURES = ['png', 'jpg', 'jpeg', 'webp']
const VIDEOS = ['mp4', 'mov', 'webm']

export const libraryOperations = ({ engine, account, dialogs }: Services) =>
  ({
    'library-save': {
      run: async (settings: LibrarySettings) => (await engine.libraryPreferences!.saveLibrary(settings)).library,
    },
    'library-voices': { run: async () => voices(engine) },
    'voice-create': {
      gated: true,
      async run(payload: string | { name: string; file: unknown }) {
        if (!account.token) throw new Error('请先登录岚音口播')
        const { name, file } = typeof payload === 'string' ? { name: payload, file: undefined } : payload
        const [recording] = await chosenFiles(dialogs, file, {
          title: '选择 5–30 秒的参考人声',
          extensions: audioExtensions,
          unusable: '无法读取录音文件，请重新拖入',
        })
        return recording ? createVoice(engine, recording, name) : null
      },
    },
    'voice-remove': { run: (id: string) => removeVoice(engine, id) },
    'music-import': {
      async run(payload: string | { project: string; files: unknown }) {
        const { project, files } = typeof payload === 'string' ? { project: payload, files: undefined } : payload
        const chosen = await chosenFiles(dialogs, files, {
          title: '导入背景音乐',
          extensions: audioExtensions,
          several: true,
          unusable: '请选择有效的音乐文件',
        })
        let imported = 0
        for (const file of chosen) imported += (await importMusic(engine, file, project)).imported
        return { imported, materials: materials(engine) }
      },
    },
    'music-generate': {
      gated: true,
      run: ({ project, input }: { project: string; input: MusicInput }) => generateMusic(engine, project, input),
    },
    'music-resume': {
      async run(id: string) {
        resumeMusic(engine, id).catch(() => {}) // stands on the task
        return true
      },
    },

    'character-analysis': {
      gated: true,
      run: (request: { id: string; projectId?: string }) => analyze(engine, request),
    },
    'character-metadata': { run: (request: Parameters<typeof saveMetadata>[1]) => saveMetadata(engine, request) },
    'import-file': {
      gated: true,
      async run(file: unknown) {
        if (typeof file !== 'string' || !file) throw new Error('无法定位本机视频，请重新选择文件')
        const all = await importCharacters(engine, [file])
        const id = `person-${(await hashFile(file)).slice(0, 20)}`
        return { characters: all, character: all.find(one => one.id === id) }
      },
    },
    import: {
      gated: true,
      async run() {
        const files = await dialogs.openFiles({ title: '选择出镜形象', extensions: VIDEOS, several: true })
        return files.length ? importCharacters(engine, files) : []
      },
    },
    'import-materials': {
      gated: true,
      async run(payload: string | { projectId: string; kind?: 'image' | 'video'; files?: unknown }) {
        const { projectId, kind, files } = typeof payload === 'string' ? { projectId: payload } : payload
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
    'save-material': {
      run: ({ id, patch }: { id: string; patch: Parameters<typeof updateMaterial>[2] }) =>
        updateMaterial(engine, id, patch),
    },
    'remove-material': { run: (id: string) => removeMaterial(engine, id) },
    'analyze-material': { gated: true, run: (id: string) => analyzeMaterial(engine, id) },
  }) satisfies Partial<HostOperations>
