import { join } from 'node:path'
import type { SoundEffectEntry } from '../../shared/library/catalog.ts'
import { inMilliseconds } from '../../shared/seconds.ts'
import type { RenderPlan, SoundEffectEvent } from '../../shared/video/render-plan.ts'
import { isIntact, shipped, soundEffects } from '../base/resources.ts'
import type { Engine } from '../tasks/engine.ts'
import { stageFile } from './stage-file.ts'

// The shipped sounds, and the few moments of a video that they mark.

export const catalog = soundEffects

/** Names every shipped sound for the page, after a check that none has been changed. */
export async function register(engine: Engine): Promise<(SoundEffectEntry & { url: string })[]> {
  const registered = []
  for (const entry of catalog()) {
    const file = shipped('sfx', entry.file)
    if (!(await isIntact(file, entry.sha256, entry.bytes))) throw new Error('内置音效资源校验失败')
    registered.push({ ...entry, url: engine.register(entry.id, file) })
  }
  return registered
}

/** Seconds between two effects. */
const SPACING = new Map([
  ['light', 4],
  ['rich', 1.5],
])
const MOST = 24
const LOUDEST = 0.15

interface Moment {
  time: number
  sourceId: string
  kind: SoundEffectEvent['kind']
}

type Marked = Pick<
  RenderPlan,
  'title' | 'style' | 'visualElements' | 'inserts' | 'emphasis' | 'cues' | 'duration' | 'scenes'
>

/** A scene's strips run in for so long. */
const LANDS = 0.3

function momentsOf(plan: Marked, mode: string, spacing: number): Moment[] {
  const { title, style, visualElements, inserts, emphasis, cues, scenes = [] } = plan
  const shows = (kind: 'title' | 'subtitles') => visualElements?.information.includes(kind)
  // They say what titles and marks would; a presenter alone is heard anyway.
  const told = scenes.filter(({ materialId, type }) => !materialId && type !== 'presenter')
  const later = told.filter(({ start }) => start >= 1).map(({ start }) => ({ start: start + LANDS }))
  const titled = title && (style === 'title' || style === 'product' || shows('title'))
  const captioned = mode === 'rich' && (!visualElements || shows('subtitles'))
  const at = (sourceId: string, kind: Moment['kind'], list: { start: number }[]) =>
    list.map(({ start }): Moment => ({ time: start, sourceId, kind }))
  const marked = [
    ...at('ui_pop/soft', 'title', titled || told.some(({ start }) => start < 1) ? [{ start: 0.05 }] : []),
    ...at('whoosh_fast/crisp', 'material', inserts),
    ...at('pro_impact/short', 'emphasis', [...emphasis, ...later]),
  ]
  // A caption's tick never keeps what matters more from being heard.
  const free = cues.filter(({ start }) => !marked.some(({ time }) => time > start && time - start < spacing))
  return [...marked, ...at('ui_pop/step', 'text', captioned ? free : [])].sort((a, b) => a.time - b.time)
}

/** The effects of a plan, far enough apart to be noticed; without a plan this only checks the settings. */
export function arrange(
  plan: Marked | null,
  mode: string,
  volume: number,
  entries: () => SoundEffectEntry[] = catalog,
): SoundEffectEvent[] {
  const spacing = SPACING.get(mode)
  if ((!spacing && mode !== 'off') || !(volume >= 0 && volume <= 100)) throw new Error('音效设置无效')
  if (!plan || !spacing || !volume) return []
  const known = entries()
  const events: SoundEffectEvent[] = []
  for (const { time, sourceId, kind } of momentsOf(plan, mode, spacing)) {
    const last = events.at(-1)
    if (events.length === MOST || (last && inMilliseconds(time - last.cueTime) < spacing)) continue
    const entry = known.find(one => one.sourceId === sourceId)
    if (!entry) throw new Error('内置音效缺失')
    // The loudest moment of the sound falls on the moment that it marks.
    const start = Math.max(0, time - entry.peakTime)
    const duration = Math.min(entry.duration, plan.duration - start)
    if (duration <= 0.02) continue
    events.push({ id: entry.id, sourceId, kind, cueTime: time, start, duration, volume: (LOUDEST * volume) / 100 })
  }
  return events
}

/** Puts the sounds of a plan into its render folder, under the names that the document uses. */
export async function stage(engine: Engine, plan: Pick<RenderPlan, 'soundEffects'>, folder: string): Promise<void> {
  for (const [n, { id }] of (plan.soundEffects ?? []).entries())
    await stageFile(engine.file(id), join(folder, `effect-${n}.mp3`))
}
