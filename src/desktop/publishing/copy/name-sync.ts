import type { SourceAlias, WorkFile } from '../records/generation-request.ts'
import type { Publishing } from '../records/publishing.ts'
import { generationSource, matchesGenerationSource, sourceAliasKey } from './source.ts'

// A work's file takes the name of its title. What was written for it stays its own, in three steps around the renaming:
// capture, plan, apply.

export interface NameSyncCapture {
  owner: string
  workId: string
  contextHash: string
  source: WorkFile
  fingerprints: string[]
  aliases: SourceAlias[]
}

const aliasesOf = (publishing: Publishing, workId: string) =>
  publishing.own('sourceAliases').filter(alias => alias.workId === workId)

export const nameSyncState = (publishing: Publishing, workId: string): SourceAlias[] =>
  structuredClone(aliasesOf(publishing, workId))

export function captureNameSync(publishing: Publishing, workId: string): NameSyncCapture {
  const source = generationSource(publishing, workId)
  const { owner, contextHash, work } = source
  const requests = publishing
    .own('generationRequests')
    .filter(request => request.workId === workId && matchesGenerationSource(publishing, request, source))
  const fingerprints = [...new Set(requests.map(({ fingerprint }) => fingerprint))]
  return { owner, workId, contextHash, source: work.stamp, fingerprints, aliases: nameSyncState(publishing, workId) }
}

export function planNameSync(
  publishing: Publishing,
  { owner, workId, contextHash, source: previousSource, fingerprints, aliases }: NameSyncCapture,
  source: WorkFile,
  operationId: string,
): SourceAlias[] {
  if (owner !== publishing.owner()) throw new Error('账号已变化，名称同步已停止')
  const sourceKey = sourceAliasKey(source)
  return [...aliases, { owner, workId, operationId, contextHash, fingerprints, sourceKey, source, previousSource }]
}

const isDigest = (value: unknown) => typeof value === 'string' && /^[0-9a-f]{64}$/.test(value)

/** Puts these aliases in place of the ones that the plan was made from. */
export function applyNameSyncState(
  publishing: Publishing,
  workId: string,
  expected: SourceAlias[],
  next: SourceAlias[],
): void {
  const owner = publishing.owner()
  const isValid = (alias: SourceAlias) =>
    alias.owner === owner &&
    alias.workId === workId &&
    [alias.operationId, alias.contextHash, ...alias.fingerprints].every(isDigest) &&
    alias.sourceKey === sourceAliasKey(alias.source)
  if (!next.every(isValid)) throw new Error('作品来源关联无效')
  const current = aliasesOf(publishing, workId)
  if (JSON.stringify(current) !== JSON.stringify(expected)) throw new Error('作品来源关联已变化，请重新核对名称')
  publishing.change([], state => {
    state.sourceAliases = [...state.sourceAliases.filter(alias => !current.includes(alias)), ...structuredClone(next)]
  })
}
