import { randomUUID } from 'node:crypto'
import { mkdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Material, MaterialAnalysis, MaterialView } from '../../../shared/library/library.ts'
import { rm } from '../../base/files.ts'
import { command, ffmpeg } from '../../base/media.ts'
import { turns } from '../../base/turns.ts'
import { momentsOf, parseModelJSON, pictureQuestion, VISION_MODEL } from '../../models/language-model.ts'
import { endsAttempt, readAnswer } from '../../models/proof.ts'
import { inScope, mode } from '../../models/scope.ts'
import type { AnalysisRecord } from '../../tasks/analysis.ts'
import type { Engine } from '../../tasks/engine.ts'
import { createPayload, hasComeToNothing } from '../../tasks/local-routing.ts'
import { analysisQuestion } from './analysis-prompt.ts'

// Has a vision model describe materials. The pictures of one import are charged as one batch, its clips as another.

export const materials = (engine: Engine): MaterialView[] =>
  engine.state.materials.map(material => ({
    ...material,
    url: engine.url(material.videoId),
    poster: material.posterId ? engine.url(material.posterId) : '',
  }))

const find = (engine: Engine, id: string) => engine.state.materials.find(material => material.id === id)
const unfinished = (material: Material) => material.analysisStatus !== 'success'

/** The page hears of it even when the disk is full. */
async function changed(engine: Engine): Promise<void> {
  try {
    await engine.save()
  } finally {
    engine.emit({ operation: 'material', materials: materials(engine) })
  }
}

const inTurn = turns<Engine>()

/** Adds an analysis to the one queue and returns at once; what fails stands on the material. */
export function queueMaterialAnalysis(engine: Engine, ids: string[]): void {
  inTurn(engine, () => analyzeAll(engine, ids)).catch(() => {})
}

async function analyzeAll(engine: Engine, ids: string[]): Promise<void> {
  await engine.localManager.prepareRouting() // new batches are told where they run
  const members = ids.flatMap(id => find(engine, id) ?? [])
  for (const { id, billingId, billingPayload, analysisStatus } of members)
    if (billingId && !billingPayload && analysisStatus !== 'success') await analyzeMaterial(engine, id).catch(() => {})
  const batches = new Set(members.flatMap(({ billingId, billingPayload }) => (billingPayload && billingId) || []))
  for (const id of batches) await resumeMaterialBatch(engine, id).catch(() => {})
  for (const kind of ['图片', '视频'] as const) {
    const fresh = members.filter(one => one.kind === kind && !one.billingId && unfinished(one))
    if (!fresh.length) continue
    const batch = newBatch(engine, fresh)
    for (const material of fresh) material.billingPayload = batch.payload
    await resumeMaterialBatch(engine, batch.id).catch(() => {})
  }
}

/** The record that charges these materials together; made anew from them when it was lost. */
function newBatch(engine: Engine, members: Material[]): AnalysisRecord {
  const { kind, billingId, billingPayload, billingOwner } = members[0]!
  const operation = kind === '图片' ? 'image' : 'video'
  const units = ({ kind, duration = 0 }: Material) => (kind === '图片' ? 1 : Number(duration.toFixed(6)))
  const assetUnits = Object.fromEntries(members.map(material => [material.id, units(material)]))
  const batch: AnalysisRecord = {
    id: billingId ?? randomUUID().replaceAll('-', ''),
    operation,
    payload: billingPayload ?? createPayload(engine, operation, { assetUnits }),
    ...(billingId && { billingOwner }),
  }
  engine.state.materialBillings = { ...engine.state.materialBillings, [batch.id]: batch }
  for (const material of members) material.billingId = batch.id
  return batch
}

/** One pending run per key; whoever asks meanwhile joins it. */
function joined<T>(engine: Engine, key: string, work: () => Promise<T>): Promise<T> {
  const pending = engine.inflight.get(key) as Promise<T> | undefined
  if (pending) return pending
  const run = work().finally(() => engine.inflight.delete(key))
  engine.inflight.set(key, run)
  return run
}

/**
 * Analyses what a batch still lacks, and has its charge settled in any case. It runs under the batch's own id: background
 * recovery settles nothing that is still at work.
 */
export function resumeMaterialBatch(engine: Engine, id: string) {
  return joined(engine, id, async () => {
    const members = engine.state.materials.filter(material => material.billingId === id)
    if (!members.length) return materials(engine)
    const batch = engine.state.materialBillings?.[id] ?? newBatch(engine, members)
    try {
      if (!batch.billing?.settled) {
        batch.billing = { ...batch.billing, pending: true }
        await engine.save()
      }
      await charged(engine, batch, async () => {
        for (const material of members) {
          material.billingOwner = batch.billingOwner
          if (unfinished(material)) await analyzeMaterial(engine, material.id).catch(() => {})
        }
        batch.localPartial = members.some(unfinished)
        await engine.save()
      })
    } catch (error) {
      const isSignedOut = !!engine.account && !engine.account.token // the next login takes them up
      const waiting = isSignedOut ? [] : members.filter(({ analysisStatus }) => analysisStatus === 'pending')
      for (const material of waiting) fail(material, error as Error)
      if (waiting.length) await changed(engine).catch(() => {})
      throw error
    }
    return materials(engine)
  })
}

const fail = (material: Material, { message }: Error) =>
  Object.assign(material, { analysisStatus: 'failed', analysisError: message })

const charged = <T>(engine: Engine, batch: AnalysisRecord, work: () => Promise<T>): Promise<T> =>
  engine.gateway.inScope() ? work() : inScope(engine, batch, () => engine.gateway.run(batch, work))

export async function analyzeMaterial(engine: Engine, id: string): Promise<MaterialView[]> {
  const material = find(engine, id)
  if (!material) throw new Error('素材不可用')
  await engine.localManager.prepareRouting()
  const before = engine.state.materialBillings?.[material.billingId ?? '']
  if (before && unfinished(material) && hasComeToNothing(engine, before)) leaveBatch(material)
  if (material.billingPayload && material.billingId && !engine.gateway.inScope())
    return resumeMaterialBatch(engine, material.billingId)
  if (!unfinished(material)) return materials(engine)
  return joined(engine, `analyze-${id}`, async () => {
    const batch = engine.state.materialBillings?.[material.billingId ?? ''] ?? newBatch(engine, [material])
    const work = () => charged(engine, batch, () => engine.gateway.material(id, () => analyze(engine, material)))
    await (engine.gateway.inScope() ? work() : joined(engine, batch.id, work))
    return materials(engine)
  })
}

async function analyze(engine: Engine, material: Material): Promise<void> {
  try {
    Object.assign(material, { analysisStatus: 'running', analysisError: '' })
    await changed(engine)
    const times = frameTimes(material)
    const frames = await takeFrames(engine, material, times)
    const pictures = frames.map(frame => `data:image/jpeg;base64,${frame.toString('base64')}`)
    const question = pictureQuestion(analysisQuestion(material, times), pictures, {
      model: VISION_MODEL,
      max_tokens: 2048,
    })
    const { model, ...read } = readAnswer(await engine.gateway.call('chat', question), reply => {
      return { ...readAnalysis(parseModelJSON(reply), material), model: reply.model }
    })
    const analysis = { ...read.analysis, sampledFrames: frames.length, frameTimes: times, model }
    Object.assign(material, { ...read, analysis, analysisStatus: 'success' })
  } catch (error) {
    fail(material, error as Error)
    if (endsAttempt(error as Error) && mode() !== 'local') leaveBatch(material)
    throw error
  } finally {
    await changed(engine).catch(() => {}) // what can't be written now is with the next change
  }
}

/** What its batch has paid for brought nothing: when the user wants another answer, that is charged by itself. */
function leaveBatch(material: Material): void {
  delete material.billingId
  delete material.billingPayload
}

export const frameTimes = ({ kind, duration = 0 }: Pick<Material, 'kind' | 'duration'>): number[] =>
  kind === '图片' ? [0] : momentsOf(duration)

async function takeFrames(engine: Engine, material: Material, times: number[]): Promise<Buffer[]> {
  const folder = join(engine.root, 'materials', `${material.id}-frames`)
  await mkdir(folder, { recursive: true })
  const source = engine.file(material.videoId)
  const frames: Buffer[] = []
  for (const [i, time] of times.entries()) {
    const file = join(folder, `${i}.jpg`)
    const seek = material.kind === '视频' ? ['-ss', String(time)] : []
    const scale = "scale='min(960,iw)':-2"
    await command(ffmpeg, ['-y', '-v', 'error', ...seek, '-i', source, '-frames:v', '1', '-vf', scale, file])
    frames.push(await readFile(file))
  }
  await rm(folder, { recursive: true, force: true })
  return frames
}

/** What of a reply is kept, within its limits. */
export function readAnalysis(
  reply: Record<string, unknown>,
  { kind, duration = 0 }: Pick<Material, 'kind' | 'duration'>,
): { description: string; tags: string[]; analysis: MaterialAnalysis } {
  const text = (value: unknown, length: number) => (typeof value === 'string' ? value : '').slice(0, length)
  const list = (value: unknown) =>
    (Array.isArray(value) ? value : []).slice(0, 8).map(entry => String(entry).slice(0, 100))
  if (!text(reply.description, 1500).trim()) throw new Error('素材理解未返回有效描述')
  const description = text(reply.description, 1500)
  const segments = (kind === '视频' && Array.isArray(reply.segments) ? reply.segments : [])
    .map(segment => Object(segment))
    .filter(({ start, end }) => Number.isFinite(start) && Number.isFinite(end) && start >= 0 && start < end)
    .filter(({ start }) => start < duration)
    .map(({ start, end, description }) => ({
      start,
      end: Math.min(end, duration),
      description: String(description ?? '').slice(0, 500),
    }))
  return {
    description,
    tags: list(reply.tags),
    analysis: {
      description,
      segments,
      suggestedUses: list(reply.suggestedUses),
      subjectPosition: text(reply.subjectPosition, 200),
      textSafeArea: text(reply.textSafeArea, 200),
    },
  }
}
