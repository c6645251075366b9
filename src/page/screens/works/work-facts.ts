import { workName } from '../../frame/works.ts'
import type { Work } from '../../state/types.ts'

// What a work says of itself.

export const workDisplayName = (work: Work) => work.title?.trim() || workName(work)

export function formatWorkCreatedTime({ created_at }: Pick<Work, 'created_at'>): string {
  const time = new Date(created_at || Number.NaN)
  return Number.isNaN(time.getTime()) ? '未知' : time.toLocaleString('sv') // writes 2025-03-07 09:05:00
}

/** The size of its picture, as soon as anything tells it. */
export function frameOf({ media, config = '{}' }: Work): { width: number; height: number; text: string } {
  const { ratio = '9:16' } = JSON.parse(config) as { ratio?: string }
  const [width = 9, height = 16] = media?.width ? [media.width, media.height] : ratio.split(':').map(Number)
  return { width, height, text: media?.width ? `${width} × ${height}` : ratio }
}
