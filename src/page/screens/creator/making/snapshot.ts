import { emotionFields, speechRateFields } from '../../../../shared/narration/speech-emotion.ts'
import { vocaretLive } from '../../../host/live.ts'
import type { CreationSnapshot } from '../../../state/types.ts'
import { chosen, draft } from '../draft.ts'
import { effectiveMaterialIds, effectiveSubtitle } from '../style/packaging.ts'
import { vocaretCreations } from './records.ts'

/** A narration that is made on this machine has no emotions to choose from. */
export const speechIsLocal = () => vocaretLive.resources.routing?.capabilityRoutes.SPEECH?.executionMode === 'local'

/** What the draft asks of the narration besides its text and voice. */
export const speechFields = (choices = draft()) => ({
  ...(speechIsLocal() ? {} : emotionFields(choices)),
  ...speechRateFields(choices),
})

/** The choices of the open creation as they are now; what is made from them keeps them. */
export function snapshot(): CreationSnapshot {
  const choices = draft()
  const { p, a, voice } = chosen()
  const { style, visualElements, soundMode, soundVolume, disabledEffects } = choices
  const subtitlePreset = effectiveSubtitle()
  return {
    quality: choices.quality,
    resolution: choices.resolution,
    aspectRatio: choices.aspectRatio,
    personId: p?.id,
    appearanceId: a?.id,
    voiceId: voice,
    ...speechFields(),
    direction: choices.direction,
    script: choices.script,
    subtitle: subtitlePreset === 'none' ? 'none' : 'simple',
    subtitlePreset,
    subtitleCustom: { color: choices.color },
    title: vocaretCreations.title(choices),
    count: 1,
    packaging: {
      titleColor: getComputedStyle(document.documentElement).getPropertyValue('--ui-accent').trim(),
      style,
      visualElements,
      soundMode,
      soundVolume,
      materials: effectiveMaterialIds(),
      disabledEffects: [...disabledEffects],
    },
    musicId: choices.music,
    musicVolume: choices.volume,
  }
}
