import { createHash } from 'node:crypto'
import { constants, createReadStream } from 'node:fs'
import { copyFile, mkdir } from 'node:fs/promises'
import { basename, extname, join } from 'node:path'
import { pipeline } from 'node:stream/promises'
import type { Material, MaterialView } from '../../../shared/library/library.ts'
import { probe } from '../../base/media.ts'
import type { Engine } from '../../tasks/engine.ts'
import { materials } from '../materials/material-analysis.ts'

export const audioExtensions = ['wav', 'mp3', 'm4a', 'aac', 'flac', 'ogg']

export interface MusicImport {
  imported: number
  skipped: number
  materials: MaterialView[]
  assetId: string
}

/** Brings a piece of music into a project: a generated one carries its given name. */
export async function importMusic(
  engine: Engine,
  file: string,
  projectId: string,
  name?: string,
): Promise<MusicImport> {
  if (!projectId || typeof projectId !== 'string') throw new Error('请先选择工程')
  const media = await probe(file)
  if (!media.audio || !(media.duration > 0 && Number.isFinite(media.duration)) || media.bytes > 100 << 20)
    throw new Error('请选择 100 MB 以内的有效音乐文件')
  const id = await musicId(projectId, file)
  const known = engine.state.materials.find(one => one.id === id)
  if (known && engine.has(id)) return { imported: 0, skipped: 1, materials: materials(engine), assetId: id }
  const folder = join(engine.root, 'materials')
  await mkdir(folder, { recursive: true })
  const stored = join(folder, id + extname(file).toLowerCase())
  await copyFile(file, stored, constants.COPYFILE_FICLONE)
  engine.register(id, stored)
  const title = name ?? basename(file, extname(file))
  const material: Material = {
    ...media,
    id,
    videoId: id,
    projectId,
    name: title,
    title,
    kind: '音频',
    category: name ? 'AI 配乐' : '导入音乐',
    state: '可用',
    metadata: media,
  }
  if (!known) engine.state.materials.push(material) // else it had lost its file
  await engine.save()
  return { imported: 1, skipped: 0, materials: materials(engine), assetId: id }
}

async function musicId(projectId: string, file: string): Promise<string> {
  const digest = createHash('sha256').update(projectId)
  await pipeline(createReadStream(file), digest)
  return `material-${digest.digest('hex').slice(0, 20)}`
}
