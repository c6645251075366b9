import { hash } from '../../base/digest.ts'
import { type FileId, sameFile } from '../../base/file-stamp.ts'
import { parsed } from '../../works/database/records.ts'
import type { Store } from '../../works/database/store.ts'
import type { GenerationRequest, PublicationContext, SourceAlias, WorkFile } from '../records/generation-request.ts'
import type { Publishing } from '../records/publishing.ts'
import type { Work } from '../records/works.ts'
import { contextAsset, needsVideoAnalysis, type PoolAsset, publicationContext } from './context.ts'

// What words are written for: this file of this work. When it is the same as before, nothing is paid for again, also
// after the file was given another name.

export interface GenerationSource {
  work: Work
  owner: string
  context: PublicationContext
  fingerprint: string
  /** What earlier versions made of it, with the number of the disk. */
  earlierFingerprint: string
  contextHash: string
}

export function generationSource(publishing: Publishing, workId: string): GenerationSource {
  const work = publishing.work(workId)
  const { projectId, type, config, stamp } = work
  const told = publicationContext(config)
  if (!told.assets.length || !told.shots.some(({ text }) => text))
    told.assets.push(...clipAssets(publishing, work, told))
  const context = { ...told, needsVideoAnalysis: needsVideoAnalysis(type, told) }
  const { path, size, mtime, device, inode } = stamp
  const fingerprintOf = (device?: FileId) =>
    hash(JSON.stringify({ workId, projectId, path, size, mtime, device, inode, context, version: 4 }))
  return {
    work,
    owner: publishing.owner(),
    context,
    fingerprint: fingerprintOf(),
    earlierFingerprint: fingerprintOf(device),
    contextHash: hash(JSON.stringify(context)),
  }
}

/** Older works name their clips and say nothing of them; the project may still know. */
function clipAssets({ sources }: Publishing, { config, projectId }: Work, { assets }: PublicationContext) {
  const clips = (config.clips ?? []) as { assetId?: string }[]
  const missing = new Set(clips.map(({ assetId }) => assetId).filter(id => !assets.some(asset => asset.id === id)))
  return missing.size
    ? projectAssets(sources.works, projectId)
        .filter(({ id }) => missing.has(id))
        .map(contextAsset)
    : []
}

function projectAssets(works: Store, projectId: string): PoolAsset[] {
  const sql = `
    SELECT id, name, description, tags, analysis FROM assets LEFT JOIN asset_labels ON asset_id = id
    WHERE project_id = ? AND id NOT IN (SELECT item_id FROM library_trash WHERE kind = 'asset')
      AND id NOT IN (SELECT item_id FROM library_purged WHERE kind = 'asset')
    ORDER BY created_at DESC`
  type Row = { id: string; name: string; description: string | null; tags: string | null; analysis: string | null }
  return works.rawRows<Row>(sql, projectId).map(({ id, name, description, tags, analysis }) => ({
    id,
    name,
    description: description ?? '',
    tags: parsed<unknown[]>(tags) ?? [],
    analysis: parsed<{ description?: string }>(analysis),
  }))
}

export const sourceAliasKey = ({ path, size, mtime, device, inode }: WorkFile): string =>
  JSON.stringify([path, size, mtime, device, inode])

export function matchesGenerationSource(
  publishing: Publishing,
  request: Pick<GenerationRequest, 'fingerprint'>,
  { owner, work, contextHash, fingerprint, earlierFingerprint }: GenerationSource,
): boolean {
  if ([fingerprint, earlierFingerprint].includes(request.fingerprint)) return true
  const isFile = ({ source }: SourceAlias) => source.path === work.file && sameFile(source, work.stamp)
  const isAlias = (alias: SourceAlias) =>
    alias.owner === owner && alias.workId === work.id && alias.contextHash === contextHash && isFile(alias)
  return publishing.state.sourceAliases.some(
    alias => isAlias(alias) && alias.fingerprints.includes(request.fingerprint),
  )
}
