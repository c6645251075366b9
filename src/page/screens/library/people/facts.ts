import type { Presenter } from '../../../frame/product.ts'
import { clock } from '../../../kit/format.ts'
import type { Choice } from '../../../kit/select.ts'
import { vocaretLocal } from '../../../state/store.ts'
import type { Appearance } from '../../../state/types.ts'

// What a presenter's video says of itself.

const MEGABYTE = 1 << 20

export function fileSize(bytes = 0): string {
  if (!bytes) return '—'
  return bytes < MEGABYTE ? `${Math.round(bytes / 1024)} KB` : `${(bytes / MEGABYTE).toFixed(1)} MB`
}

export const frameSize = ({ width, height }: Pick<Appearance, 'width' | 'height'>) => `${width} × ${height}`
export const playTime = ({ duration = 0 }: Pick<Appearance, 'duration'>) => clock(Math.round(duration))

/** The voice that a presenter speaks with: their own in this video, else the person's. Empty when there is none. */
export const shapeVoice = ({ person, appearance }: Presenter): string => appearance.voiceId ?? person.voice ?? ''

export function voiceName(presenter: Presenter): string {
  const id = shapeVoice(presenter)
  return vocaretLocal.state.voices.find(voice => voice.id === id)?.name ?? '未绑定音色'
}

export const voiceChoices = (): Choice[] => [
  { id: '', name: '暂不绑定' },
  ...vocaretLocal.state.voices.map(({ id, name }) => ({ id, name })),
]
