import { randomUUID } from 'node:crypto'
import { constants } from 'node:fs'
import { copyFile, mkdir, mkdtemp, rmdir } from 'node:fs/promises'
import { basename, extname, join } from 'node:path'
import type { MaterialImport } from '../../../shared/contract.ts'
import { DISK_FULL, isDiskFull } from '../../../shared/errors/disk-full.ts'
import type { Material } from '../../../shared/library/library.ts'
import type { MediaInfo } from '../../../shared/library/media.ts'
import { hash, hashFile } from '../../base/digest.ts'
import { rm } from '../../base/files.ts'
import { command, ffmpeg, probe } from '../../base/media.ts'
import { SQUARE } from '../../base/plain-picture.ts'
import { turns } from '../../base/turns.ts'
import type { Engine } from '../../tasks/engine.ts'
import { materials, queueMaterialAnalysis } from './material-analysis.ts'

// Brings pictures and clips into a project. A file that can't be used is skipped; the others come in. What is wrong with the
// disk is told as such: whoever reads that a file is there already may delete the original.

const KINDS: Record<string, '图片' | '视频'> = {
  '.png': '图片',
  '.jpg': '图片',
  '.jpeg': '图片',
  '.webp': '图片',
  '.mp4': '视频',
  '.mov': '视频',
  '.webm': '视频',
}
const LARGEST = { 图片: 50 << 20, 视频: 500 << 20 }

export const materialKind = (file: string): '图片' | '视频' | undefined => KINDS[extname(file).toLowerCase()]

/** The same file in the same project always has the same id. */
export const materialId = (projectId: string, sourceHash: string): string =>
  `material-${hash(projectId + sourceHash).slice(0, 20)}`

export async function importMaterials(engine: Engine, files: string[], projectId: string): Promise<MaterialImport> {
  if (engine.confirmMaterialImport && !(await engine.confirmMaterialImport(files, projectId)))
    return { imported: 0, skipped: 0, materials: materials(engine) }
  if (!projectId || typeof projectId !== 'string') throw new Error('请先选择工程')
  const progress = {
    operation: 'library-import' as const,
    kind: materialKind(files[0]!) === '图片' ? ('image' as const) : ('video' as const),
  }
  engine.emit({ ...progress, stage: 'saving', total: files.length, completed: 0 })
  await assertWritable(folderOf(engine))
  const imported: string[] = []
  try {
    for (const file of files) {
      const id = await inTurn(engine, () => importOne(engine, file, projectId)).catch(skip)
      if (!id) continue
      imported.push(id)
      engine.emit({ operation: 'material', materials: materials(engine) })
      const fileName = basename(file)
      engine.emit({ ...progress, stage: 'saved', fileName, completed: imported.length, total: files.length })
    }
  } finally {
    queueMaterialAnalysis(engine, imported)
  }
  return {
    imported: imported.length,
    skipped: files.length - imported.length,
    analysisPending: imported.length,
    materials: materials(engine),
  }
}

const folderOf = ({ root }: Engine) => join(root, 'materials')

async function assertWritable(folder: string): Promise<void> {
  try {
    await mkdir(folder, { recursive: true })
    await rmdir(await mkdtemp(join(folder, 'trial-')))
  } catch (cause) {
    throw isDiskFull(String(cause)) ? cause : new Error('素材目录无法写入，请检查磁盘和权限后重试', { cause })
  }
}

function skip(error: Error): undefined {
  if (isDiskFull(error.message) || error.message === DISK_FULL) throw error
}

const inTurn = turns<Engine>() // a file that comes in twice at once is found the second time

/** The material's id; nothing when the project has this file already. */
async function importOne(engine: Engine, file: string, projectId: string): Promise<string | undefined> {
  const kind = materialKind(file)
  if (!kind) throw new Error('素材格式无效')
  const media = await probe(file)
  const plays = kind === '图片' || (Number.isFinite(media.duration) && media.duration > 0)
  if (!media.video || !media.width || !media.height || media.bytes > LARGEST[kind] || !plays)
    throw new Error('素材无法读取或超过大小限制')
  const sourceHash = await hashFile(file)
  const { state } = engine
  const usual = materialId(projectId, sourceHash)
  const same = (one: Material) => one.id === usual || (one.projectId === projectId && one.sourceHash === sourceHash)
  const known = state.materials.find(same)
  if (known && engine.has(known.videoId)) return undefined // else it has lost its file, and gets it again
  const another = () => `material-${randomUUID().replaceAll('-', '').slice(0, 20)}`
  const id = known?.id ?? (state.deletedMaterialIds?.includes(usual) ? another() : usual)

  const folder = folderOf(engine)
  const stored = join(folder, id + (kind === '图片' ? '.png' : extname(file)))
  const poster = join(folder, `${id}-poster.jpg`)
  try {
    await store(kind, file, stored)
    await makePoster(kind, media, file, poster)
    if (state.deletedProjectIds?.includes(projectId)) throw new Error('该创作或工程已删除，请新建创作')
    if (!known) state.materials.push(newMaterial(engine, { id, projectId, kind, file, media, sourceHash }))
    engine.register(id, stored)
    engine.register(`${id}-poster`, poster)
    await engine.save()
    return id
  } catch (error) {
    if (known) throw error
    state.materials = state.materials.filter(one => one.id !== id)
    for (const key of [id, `${id}-poster`]) delete state.files[key]
    await Promise.all([stored, poster].map(path => rm(path, { force: true })))
    throw error
  }
}

async function store(kind: string, file: string, stored: string): Promise<void> {
  if (kind === '视频') return copyFile(file, stored, constants.COPYFILE_FICLONE)
  const scale = `${SQUARE},scale='min(1920,iw)':-2`
  await command(ffmpeg, ['-y', '-v', 'error', '-i', file, '-frames:v', '1', '-vf', scale, stored])
}

async function makePoster(kind: string, media: MediaInfo, file: string, poster: string): Promise<void> {
  const seek = kind === '视频' ? ['-ss', String(Math.min(0.2, media.duration / 2))] : []
  await command(ffmpeg, [
    '-y',
    '-v',
    'error',
    ...seek,
    '-i',
    file,
    '-frames:v',
    '1',
    '-vf',
    `${SQUARE},scale=360:-2`,
    poster,
  ])
}

interface NewMaterial {
  id: string
  projectId: string
  kind: '图片' | '视频'
  file: string
  media: MediaInfo
  sourceHash: string
}

function newMaterial(engine: Engine, { id, projectId, kind, file, media, sourceHash }: NewMaterial): Material {
  const image = kind === '图片'
  const info = { ...media, duration: image ? 0 : media.duration }
  const billingOwner = engine.account?.user?.id
  // An analysis that this account has paid for is not paid for again.
  const known = engine.state.materials.find(
    one => one.sourceHash === sourceHash && one.analysisStatus === 'success' && one.billingOwner === billingOwner,
  )
  return {
    id,
    projectId,
    videoId: id,
    posterId: `${id}-poster`,
    name: basename(file),
    title: basename(file, extname(file)),
    kind,
    state: '可用',
    ...info,
    metadata: { ...info, image },
    fileBytes: media.bytes,
    sourceHash,
    billingOwner,
    analysisStatus: known ? 'success' : 'pending',
    analysisError: '',
    ...(known && structuredClone({ description: known.description, tags: known.tags, analysis: known.analysis })),
  }
}

/** Takes the user's corrections of a material's texts. */
export async function updateMaterial(
  engine: Engine,
  id: string,
  patch: Partial<Pick<Material, 'name' | 'title' | 'description' | 'tags'>>,
) {
  const material = engine.state.materials.find(one => one.id === id)
  if (!material) return null
  for (const [field, length] of [
    ['name', 200],
    ['title', 200],
    ['description', 1500],
  ] as const) {
    const text = patch[field]
    if (typeof text === 'string') material[field] = text.slice(0, length)
  }
  if (Array.isArray(patch.tags)) material.tags = patch.tags.slice(0, 8).map(tag => String(tag).slice(0, 30))
  await engine.save()
  return materials(engine).find(one => one.id === id)!
}

export async function removeMaterial(engine: Engine, id: string): Promise<true> {
  if (id.startsWith('sfx-')) throw new Error('内置音效不可删除')
  engine.state.materials = engine.state.materials.filter(one => one.id !== id)
  await engine.save()
  return true
}
