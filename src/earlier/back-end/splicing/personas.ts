/*
 * Ties a storyboard to the exact persona and files it was written for. Saving a plan copies the
 * persona's updated_at and the size and mtime of each material into it, and reading it for use
 * compares them with the present ones. Changing or switching the current persona also deletes the
 * plan, in the same transaction. A caller therefore saves a persona first, reads its version, and
 * hands that version in with the plan.
 */
import { randomUUID } from 'node:crypto'
import { now, parsed } from '../../../desktop/works/database/records.ts'
import type { Store } from '../../../desktop/works/database/store.ts'
import { ratioParts } from '../../../shared/creation/output-format.ts'
import { subtitleStyle } from '../../../shared/video/subtitle-styles.ts'
import { cleanShots, type Shot, shotCount } from '../../shared/creation.ts'
import { videoTemplate } from '../../shared/template-catalog.ts'
import { assets } from '../assets/assets.ts'

// Who speaks in a project's videos, and the storyboard that was written for them. A plan lives as long as its persona
// and its materials stay as they were.

export interface PersonaRow {
  id: string
  project_id: string
  name: string
  config: string
  updated_at: string // also its version
}

export function persona(store: Store, projectId: string): PersonaRow | null {
  store.assertProject(projectId)
  // The comparison is true for the selected persona alone, which puts it first. Without a
  // selection it is NULL for every row, and the newest persona wins.
  const newest = 'ORDER BY id = (SELECT persona_id FROM project_persona_selection WHERE project_id = ?) DESC'
  const sql = `SELECT * FROM personas WHERE project_id = ? ${newest}, updated_at DESC, id DESC LIMIT 1`
  // The project id is bound twice, once for the outer WHERE and once for the subquery.
  return store.rows<PersonaRow>(sql, projectId, projectId)[0] ?? null
}

export function selectPersona(store: Store, projectId: string, id: string): string {
  store.assertProject(projectId)
  if (!isPersona(store, projectId, id)) throw new Error('人设不属于当前工程')
  // Selection and deletion belong together: a plan written for the previous persona must not
  // outlive the switch. Selecting the same persona again drops the plan too.
  store.transaction(() => {
    store.put('project_persona_selection', { project_id: projectId, persona_id: id })
    store.run('DELETE FROM creation_plans WHERE project_id = ?', projectId)
  })
  return id
}

const isPersona = (store: Store, projectId: string, id: string): boolean =>
  store.rows('SELECT project_id FROM personas WHERE id = ? AND project_id = ?', id, projectId).length > 0

/**
 * The longest text kept for each field. The keys also decide what is stored, since input under
 * other names is dropped.
 */
const FIELDS = { position: 1000, audience: 1000, direction: 1000, tone: 1000, avoid: 1000, voiceName: 120, voice: 160 }

export function savePersona(
  store: Store,
  projectId: string,
  name: string,
  input: Partial<Record<keyof typeof FIELDS, unknown>>,
  id: string | null = null,
): string {
  store.assertProject(projectId)
  // The length is taken before trimming, so surrounding spaces count towards the 80.
  if (!name?.trim() || name.length > 80) throw new Error('请填写人设名称')
  if (id && !isPersona(store, projectId, id)) throw new Error('人设不存在')
  const texts = Object.entries(FIELDS).map(([key, length]) => {
    return [
      key,
      String(input[key as keyof typeof FIELDS] ?? '')
        .trim()
        .slice(0, length),
    ]
  })
  const config = Object.fromEntries(texts)
  if (!config.position || !config.audience) throw new Error('请填写身份定位和目标受众')

  // Read before the write, because afterwards it could no longer tell whether the project had a
  // persona.
  const current = persona(store, projectId)
  const [known] = store.rawRows<PersonaRow>('SELECT * FROM personas WHERE id = ?', id)
  // The version must grow with each save, even within one millisecond or after the clock was set
  // back. If the stored time ends in .100 and it is still .100, the new one ends in .101;
  // otherwise an old plan could still match.
  const after = known ? Date.parse(known.updated_at) + 1 : 0
  const updated_at = new Date(Math.max(Date.now(), after)).toISOString()
  const key = id ?? randomUUID()
  store.transaction(() => {
    store.put('personas', {
      id: key,
      project_id: projectId,
      name: name.trim(),
      config: JSON.stringify(config),
      updated_at,
    })
    // The first persona is selected explicitly. Without this row the newest would count as
    // current, and adding a second one would silently take over.
    if (!current) store.put('project_persona_selection', { project_id: projectId, persona_id: key })
    // Saving a persona that isn't the current one leaves the plan alone.
    if (!current || current.id === key) store.run('DELETE FROM creation_plans WHERE project_id = ?', projectId)
  })
  return key
}

interface AssetReference {
  id: string
  size: number
  mtime: number
}

export interface CreationPlan {
  personaId: string
  personaVersion: string
  templateId: string
  count: number
  shots: Shot[]
  assetIds: string[]
  references: AssetReference[]
  outputRatio?: string
  subtitleStyle?: object
  [field: string]: unknown
}

/**
 * Returns the plan as stored, even if it is out of date; checkedPlan does the comparing.
 */
export function plan(store: Store, projectId: string): CreationPlan | null {
  const [row] = store.rawRows<{ config: string }>('SELECT config FROM creation_plans WHERE project_id = ?', projectId)
  return parsed<CreationPlan>(row?.config) ?? null
}

export function savePlan(store: Store, projectId: string, input: CreationPlan): CreationPlan {
  const who = persona(store, projectId)
  // The persona's id may be left out, but its version may not: a storyboard written for older
  // settings is refused.
  if (!who || (input.personaId ?? who.id) !== who.id || input.personaVersion !== who.updated_at)
    throw new Error('人设已更新，请重新生成分镜文案')
  const count = shotCount(input.count)
  const shots = cleanShots(input.shots, count)
  if (!Array.isArray(input.assetIds) || !input.assetIds.length) throw new Error('请先选择视频素材')
  const assetIds = [...new Set(input.assetIds)]
  const usable = assets(store, projectId).filter(({ kind, metadata }) => kind === '视频' && metadata?.video)
  // The references are built from the assets as they are now, in the order of the chosen ids, and
  // not taken from the input.
  const references = assetIds.map(id => {
    const asset = usable.find(one => one.id === id)
    if (!asset) throw new Error('候选素材已变更，请重新选择')
    return { id, size: asset.size, mtime: asset.mtime }
  })
  if (!shots.every(({ assetId }) => assetId && assetIds.includes(assetId)))
    throw new Error('每个镜头请选择本次候选素材')
  // References that the caller brings along describe the files the storyboard was written for. One
  // whose size or mtime has moved on since is refused; a missing or empty list passes.
  if (!(input.references ?? []).every(one => references.some(now => isSame(one, now))))
    throw new Error('素材已变更，请重新生成分镜')
  const template = videoTemplate(input.templateId)
  if (input.outputRatio && !ratioParts(input.outputRatio)) throw new Error('画面比例无效')

  const style = input.subtitleStyle && { subtitleStyle: subtitleStyle(input.subtitleStyle) }
  // The input comes first so that the checked values replace its raw ones, while additional fields
  // of the plan are kept.
  const made = { ...input, ...style, template, count, shots, assetIds, references }
  const saved: CreationPlan = { ...made, personaId: who.id, personaVersion: who.updated_at }
  const row = { project_id: projectId, config: JSON.stringify(saved), updated_at: now() }
  store.transaction(() => store.put('creation_plans', row))
  return saved
}

const isSame = (one: AssetReference, other: AssetReference) =>
  one.id === other.id && one.size === other.size && one.mtime === other.mtime

/** The plan, while what it was made for is still there. */
export function checkedPlan(store: Store, projectId: string): CreationPlan {
  const [made, who] = [plan(store, projectId), persona(store, projectId)]
  // Covers a missing plan, another persona and a newer version of the same one with a single
  // message, as the remedy is the same.
  if (!made || made.personaId !== who?.id || made.personaVersion !== who.updated_at)
    throw new Error('请先生成并确认分镜文案')
  const usable = assets(store, projectId).filter(({ state }) => state === '可用')
  if (!made.references.every(one => usable.some(now => isSame(one, now)))) throw new Error('素材已变更，请重新生成分镜')
  return made
}
