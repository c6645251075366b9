/*
 * Checks and stores the settings a project reuses, and logs calls to models as rows that are
 * opened first and completed later. Drafts and templates refer to materials by asset id, and each
 * id must belong to the same project. The configs are stored whole as JSON after the checks,
 * including fields that no check looks at.
 */
import { randomUUID } from 'node:crypto'
import { now } from '../../../desktop/works/database/records.ts'
import type { Store } from '../../../desktop/works/database/store.ts'
import { ratioParts, validResolution } from '../../../shared/creation/output-format.ts'
import type { SpliceConfig } from './splice.ts'

// What a project keeps for its next videos, and the calls that were made for them.

export function saveDraft(
  store: Store,
  projectId: string,
  config: Omit<SpliceConfig, 'clips'> & { clips: { assetId: string; start: number; end: number; mute: boolean }[] },
): void {
  store.assertProject(projectId)
  const { clips, resolution, ratio, mute } = config
  // An empty draft is allowed, unlike an empty list when rendering, so unfinished work can be
  // kept.
  if (!Array.isArray(clips) || clips.length > 200) throw new Error('拼接草稿无效，最多 200 个片段')
  for (const { assetId, start, end, mute } of clips) {
    // Comparisons with NaN are false, so a missing or broken time fails here. Infinity would pass
    // end > start and needs the finite test.
    const isClip = start >= 0 && end > start && Number.isFinite(end) && typeof mute === 'boolean'
    if (!isClip || store.asset(assetId).project_id !== projectId) throw new Error('片段配置无效')
  }
  if (!validResolution(resolution) || !ratioParts(ratio) || typeof mute !== 'boolean') throw new Error('输出配置无效')
  const row = { project_id: projectId, config: JSON.stringify(config), updated_at: now() }
  store.transaction(() => store.put('splice_drafts', row))
}

interface Slot {
  duration: number
  candidates: string[]
}

export function saveTemplate(
  store: Store,
  projectId: string,
  name: string,
  config: { slots: Slot[] },
  id: string | null = null,
): string {
  store.assertProject(projectId)
  // A missing config leaves slots undefined, which then fails the test for seven slots instead of
  // crashing.
  const { slots } = config ?? {}
  if (!name?.trim() || name.length > 80 || slots?.length !== 7) throw new Error('模板名称和七个镜头必填')
  for (const { duration, candidates } of slots) {
    // The range is written in the negative so that NaN and undefined are refused too. A slot may
    // have an empty list of candidates.
    if (!(duration >= 0.1 && duration <= 120) || !Array.isArray(candidates)) throw new Error('镜头配置无效')
    if (!candidates.every(asset => store.asset(asset).project_id === projectId))
      throw new Error('候选素材不属于当前项目')
  }
  // Looks for the id within this project. Without that, a known id from another project would
  // overwrite that project's template.
  const known = 'SELECT project_id FROM templates WHERE id = ? AND project_id = ?'
  if (id && !store.rows(known, id, projectId).length) throw new Error('模板不存在')
  const key = id ?? randomUUID()
  const row = { id: key, project_id: projectId, name: name.trim(), config: JSON.stringify(config), updated_at: now() }
  store.transaction(() => store.put('templates', row))
  return key
}

export function createBatch(store: Store, projectId: string, name: string, config: object): string {
  store.assertProject(projectId)
  // A long name is cut to 80 characters here, whereas a template's is refused.
  const row = { id: randomUUID(), project_id: projectId, name: String(name).slice(0, 80), created_at: now() }
  store.transaction(() => store.put('batches', { ...row, config: JSON.stringify(config) }))
  return row.id
}

export interface NewSound {
  name: string
  path: string
  text: string
  voice: string
  duration: number
}

export function addSound(store: Store, projectId: string, sound: NewSound): string {
  store.assertProject(projectId)
  // The path and the duration are stored as given; the file itself isn't looked at.
  const row = { id: randomUUID(), project_id: projectId, ...sound, created_at: now() }
  store.transaction(() => store.put('sounds', row))
  return row.id
}

/** Opens the record of a call to a model; `finishCall` says what came of it. */
export function call(store: Store, projectId: string | null, capability: string, provider: 'local' | 'cloud'): string {
  // The row is written as running before the call is made, so a call that breaks off still leaves
  // a trace. With a null project it shows up in no project's snapshot.
  const row = { id: randomUUID(), project_id: projectId, capability, provider, status: 'running', created_at: now() }
  store.transaction(() => store.put('capability_calls', row))
  return row.id
}

export function finishCall(
  store: Store,
  id: string,
  status: string,
  usage?: unknown,
  error: string | null = null,
): void {
  const sql = 'UPDATE capability_calls SET status = ?, usage = ?, error = ? WHERE id = ?'
  // An undefined usage becomes SQL NULL, while a given null is stored as the JSON text null.
  // Leaving out the error clears an earlier one, and an unknown id changes no row.
  store.transaction(() => store.run(sql, status, usage === undefined ? null : JSON.stringify(usage), error, id))
}
