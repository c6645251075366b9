// The voices of the second speech service. An account server that offers them reports which ones.

export const bailianVoices = [
  ['bailian-Cherry', '芊悦', '亲切自然女声'],
  ['bailian-Serena', '苏瑶', '温柔女声'],
  ['bailian-Ethan', '晨煦', '明朗男声'],
  ['bailian-Chelsie', '千雪', '轻柔女声'],
].map(([id, name, description]) => ({
  id: id!,
  name: name!,
  locale: 'zh-CN' as const,
  provider: 'BAILIAN_QWEN_TTS' as const,
  description: description!,
}))

export type BailianVoice = (typeof bailianVoices)[number]

const MOST_CHARACTERS = 600 // that the service speaks at once

export interface PublicCatalog {
  provider: 'BAILIAN_QWEN_TTS' | 'UNAVAILABLE' | 'LEGACY'
  maxCharacters?: number
  supportsReference?: boolean
  voices: BailianVoice[]
}

interface ReportedCatalog {
  provider?: string
  max_characters?: number
  supports_reference?: boolean
  voices?: { id?: string }[]
}

/** What of a reported catalogue can be offered: voices that are known here, each once, as they are described here. */
export function publicCatalog(reported: ReportedCatalog): PublicCatalog {
  const { provider, voices, max_characters, supports_reference } = reported
  if (provider !== 'BAILIAN_QWEN_TTS')
    return { provider: provider === 'UNAVAILABLE' ? 'UNAVAILABLE' : 'LEGACY', voices: [] }
  const ids = Array.isArray(voices) && max_characters === MOST_CHARACTERS ? voices.map(voice => voice?.id) : []
  const known = [...new Set(ids)].flatMap(id => bailianVoices.find(voice => voice.id === id) ?? [])
  if (!known.length) return { provider: 'UNAVAILABLE', voices: [] }
  const supportsReference = supports_reference === true
  return { provider, maxCharacters: MOST_CHARACTERS, supportsReference, voices: known }
}
