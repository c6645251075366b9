import { workName } from '../../frame/works.ts'
import type { Work } from '../../state/types.ts'
import { knownDraft } from '../publishing/drafts.ts'

// What a work says of itself.

/** Names that earlier versions gave to files: what was made, its number in the batch, and an id between them. */
const MADE = /^星鹿-(.+)-[\da-f]{8}-[\da-f]{4}-[\da-f]{4}-[\da-f]{4}-[\da-f]{12}-(\d+)$/i

const nameOfFile = (file: string): string =>
  file.replace(/\.[^.]+$/, '').replace(MADE, (_, label: string, number: string) => `${label} · ${Number(number)}`)

/** A work goes by the title that it is published with. */
export const workDisplayName = (work: Work): string =>
  knownDraft(work.id)?.title.trim() || work.title?.trim() || nameOfFile(workName(work))

export function formatWorkCreatedTime({ finished_at, created_at }: Pick<Work, 'finished_at' | 'created_at'>): string {
  const time = new Date(finished_at || created_at || Number.NaN)
  return Number.isNaN(time.getTime()) ? '未知' : time.toLocaleString('sv') // writes 2025-03-07 09:05:00
}

/** The size of its picture, as soon as anything tells it. */
export function frameOf({ media, config = '{}' }: Work): { width: number; height: number; text: string } {
  const { ratio = '9:16' } = JSON.parse(config) as { ratio?: string }
  const [width = 9, height = 16] = media?.width ? [media.width, media.height] : ratio.split(':').map(Number)
  return { width, height, text: media?.width ? `${width} × ${height}` : ratio }
}

/** What it is made of; a single scene is not worth a word. */
export function madeOf({ type, config = '{}' }: Work): string {
  const { ratio, ai, clips = [] } = JSON.parse(config) as { ratio?: string; ai?: { count?: number }; clips?: unknown[] }
  const scenes = ai?.count ?? clips.length
  return type === 'imported' ? `${ratio} · 导入的作品` : scenes > 1 ? `${scenes} 个场景` : ''
}
