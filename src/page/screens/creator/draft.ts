import { UNNAMED } from '../../../shared/creation/title.ts'
import { emotionFields, speechRateFields } from '../../../shared/narration/speech-emotion.ts'
import {
  createDefaultVisualElements,
  normalizeVisualElements,
  upgradeImplicitVisualDefaults,
} from '../../../shared/video/visual-elements.ts'
import { vcProjectPeople, vcSelected } from '../../frame/product.ts'
import { render } from '../../frame/render.ts'
import { vocaretLocal } from '../../state/store.ts'
import type { Appearance, CreatorDraft } from '../../state/types.ts'
import { type Level, reconsider } from './invalidation.ts'
import { ownerOf } from './making/records.ts'
import { creator, liveTasks, recordOf } from './state.ts'

/** What a new creation begins with: the presenter that was chosen last. */
export function newDraft(): CreatorDraft {
  const { p, a } = vcSelected()
  return { ...defaults(), person: p?.id ?? '', appearance: a?.id ?? '' }
}

export const defaults = (): CreatorDraft => ({
  schema: 9,
  title: UNNAMED,
  quality: 'standard',
  resolution: '1080p',
  aspectRatio: 'source',
  formatChosen: false,
  planId: '',
  step: 0,
  person: '',
  appearance: '',
  voice: '',
  emotionPreset: 'smart',
  emotionText: '',
  emotionStrength: 0.55,
  durationFactor: 1,
  direction: '',
  script: '',
  subtitle: 'clean',
  color: '#FFFFFF',
  music: '',
  volume: 15,
  style: 'elements',
  materialMode: 'smart',
  materials: [],
  disabledEffects: [],
  soundMode: 'light',
  soundVolume: 50,
  visualDefaultsVersion: 4,
  visualElements: createDefaultVisualElements(),
  openSection: 'subtitles',
})

/** Fills in what a draft of any age lacks, so that its videos still come out as they were meant. */
export function completeDraft(stored: Partial<CreatorDraft>): CreatorDraft {
  const older: Partial<CreatorDraft> = {
    quality: stored.resolution === '768p' ? 'high' : 'standard',
    emotionPreset: 'original',
    materialMode: !stored.visualElements && stored.materials?.length ? 'manual' : 'smart',
    visualDefaultsVersion: 1,
  }
  const draft = Object.assign(stored, { ...defaults(), ...older, ...known(stored) })
  // Choices that nothing can read any more would stop every drawing of the page.
  orElse({ visualElements: createDefaultVisualElements() }, () => {
    upgradeImplicitVisualDefaults(draft)
    if (draft.visualElements) normalizeVisualElements(draft.visualElements, draft.style)
  })
  orElse({ emotionPreset: 'original' }, () => emotionFields(draft))
  orElse({ durationFactor: 1 }, () => speechRateFields(draft))
  return draft

  function orElse(sound: Partial<CreatorDraft>, read: () => unknown) {
    try {
      read()
    } catch {
      Object.assign(draft, sound)
    }
  }
}

const known = <T extends object>(fields: T) =>
  Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined)) as T

/** The choices of the open creation. Opening it has completed them. */
export const draft = () => vocaretLocal.state.creatorDrafts[creator.creationId] as CreatorDraft

/** The person, the appearance and the voice that the open creation is made with. */
export function chosen() {
  const { person, appearance, voice } = draft()
  const people = vcProjectPeople()
  const isChosen = ({ id }: Appearance) => id === appearance
  // Who has lost one of several appearances may go on as a copy of themselves.
  const p = people.find(({ id }) => id === person) ?? people.find(({ appearances }) => appearances.some(isChosen))
  const a = p?.appearances.find(isChosen)
  return { p, a, voice: voice || (a?.voiceId ?? p?.voice ?? '') }
}

/** The presenter as the back end knows it. Who has left the library is told by the last video of them. */
export function characterOf(): string {
  const { a } = chosen()
  if (a) return a.sourceCharacterId ?? a.id
  const last = liveTasks().find(task => task.operation === 'talk' && ownerOf(task) === creator.creationId)
  return last?.payload.characterId ?? draft().appearance
}

let soon: ReturnType<typeof setTimeout> | undefined

/** Keeps what was changed in a creation. */
export function save(owner = creator.creationId): void {
  clearTimeout(soon)
  const record = recordOf(owner)
  if (record) record.updatedAt = Date.now()
  vocaretLocal.persist()
}

/** Saves when the typing pauses. */
export function saveSoon(): void {
  clearTimeout(soon)
  soon = setTimeout(() => save(), 200)
}

/** Takes a choice for the open creation; what was made from the old one is dropped with it. */
export function choose(choices: Partial<CreatorDraft>, dropped?: Level): void {
  Object.assign(draft(), choices)
  if (dropped) reconsider(dropped)
  save()
  render()
}
