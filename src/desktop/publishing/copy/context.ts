import type { WorkConfig } from '../../works/database/records.ts'
import type { ContextAsset, ContextShot, PublicationContext } from '../records/generation-request.ts'

// What the model is told of a work: what is said and shown in it, as far as its making has left that behind.

/** What earlier versions wrote into a work, and what this one does. */
interface Told {
  ai?: { persona?: unknown; brief?: string; template?: { name?: unknown; goal?: unknown } }
  workflow?: {
    shots?: { text?: unknown; keywords?: unknown[] }[]
    selected?: string[]
    voices?: ({ duration?: number } | null)[]
  }
  pool?: PoolAsset[]
  clips?: { assetId?: string; start?: number; end?: number; loopDuration?: number; hold?: number }[]
  cues?: { start: number; end: number; text: string }[]
  ratio?: string
}

export interface PoolAsset {
  id: string
  name: string
  description?: string
  tags?: unknown[]
  analysis?: { description?: string } | null
}

export function publicationContext(config: WorkConfig): PublicationContext {
  const { ai = {}, workflow = {}, pool = [], clips = [], cues = [], ratio = '' } = config as Told
  const { shots = [], selected = [], voices = [] } = workflow
  const { persona = null, brief = '', template } = ai
  const used = new Set([...selected, ...clips.map(({ assetId }) => assetId)])
  let clock = 0
  const told = shots.map(({ text, keywords = [] }, at): ContextShot => {
    const shot = { text: String(text ?? ''), keywords, assetId: selected[at] ?? '' }
    const duration = voices[at]?.duration
    if (!duration || !Number.isFinite(duration) || duration < 0) return shot
    const start = clock
    clock += duration
    return { ...shot, start, duration }
  })
  const spliced = clips.reduce(
    (sum, { start = 0, end = 0, loopDuration, hold = 0 }) => sum + (loopDuration ?? Math.max(0, end - start)) + hold,
    0,
  )
  return {
    persona,
    brief,
    template: template ? { name: template.name, goal: template.goal } : null,
    shots: told,
    assets: pool.filter(({ id }) => used.has(id)).map(contextAsset),
    captions: cues.map(({ start, end, text }) => ({ start, end, text })),
    ratio,
    duration: clock || spliced,
  }
}

export const contextAsset = ({ id, name, description = '', tags = [], analysis }: PoolAsset): ContextAsset => ({
  id,
  name,
  description,
  tags,
  analysis: analysis?.description ?? '',
})

/** Nothing says what the work is about, so somebody has to watch it. */
export const needsVideoAnalysis = (type: string, { shots, captions, assets }: PublicationContext): boolean =>
  type === 'imported' ||
  !(
    shots.some(({ text }) => text.trim()) ||
    captions.some(({ text }) => text.trim()) ||
    assets.some(({ description, analysis }) => description || analysis)
  )
