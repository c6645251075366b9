import type { TaskView } from '../../../../shared/tasks/task.ts'
import { planForms, type RenderConfig } from '../../../../shared/video/render-config.ts'
import type { SubtitlePreset } from '../../../../shared/video/subtitle-types.ts'
import {
  materialPresentationEnabled,
  normalizeVisualElements,
  type VisualElementSelection,
} from '../../../../shared/video/visual-elements.ts'
import { vocaretLive } from '../../../host/live.ts'
import { shell } from '../../../state/shell-state.ts'
import { vocaretLocal } from '../../../state/store.ts'
import type { Asset } from '../../../state/types.ts'
import { draft } from '../draft.ts'
import { inputOf } from '../making/records.ts'
import { creator, liveTasks, projectOf } from '../state.ts'

// What the choices of a draft come to when a video is composed from them.

/** The look in effect; drafts from before there were elements have it from their one style. */
export function elementSelection({ visualElements, style, subtitle } = draft()): VisualElementSelection {
  const selection = normalizeVisualElements(visualElements, style)
  if (!visualElements && subtitle === 'none')
    selection.information = selection.information.filter(kind => kind !== 'subtitles')
  return selection
}

/** The caption preset in effect, or "none". */
export const effectiveSubtitle = ({ visualElements, subtitle } = draft()): string =>
  visualElements && !visualElements.information.includes('subtitles') ? 'none' : subtitle

const isAudio = ({ kind }: Asset) => kind === '音频'
const assets = (): Asset[] => vocaretLocal.state.assets[shell.projectId] ?? []

export const musicList = () => assets().filter(isAudio)

/** Pictures and videos of the open project that a plan can use, because it is known what they show. */
export const analysedMaterials = () =>
  assets().filter(
    asset => !isAudio(asset) && asset.url && asset.description?.trim() && asset.analysisStatus === 'success',
  )

/** The materials that may appear in the video. */
export function effectiveMaterialIds(choices = draft()): string[] {
  if (!materialPresentationEnabled(elementSelection(choices))) return []
  return choices.materialMode === 'manual' ? [...choices.materials] : analysedMaterials().map(({ id }) => id)
}

/** Caption presets to choose from: those that ship, then the user's own. */
export const captions = (): SubtitlePreset[] => vocaretLive.resources.captions

export const captionOf = (id = effectiveSubtitle()) => captions().find(preset => preset.id === id)

/** What the back end is asked to compose from the talking video. */
export function renderConfig(mainId: string): RenderConfig {
  const choices = draft()
  return {
    projectId: projectOf(creator.creationId),
    creationId: creator.creationId,
    mainId,
    subtitlePreset: effectiveSubtitle(choices),
    musicId: choices.music.replace(/^bgm-/, ''),
    volume: choices.volume,
    style: choices.style,
    visualElements: choices.visualElements && elementSelection(choices),
    soundMode: choices.soundMode,
    soundVolume: choices.soundVolume,
    materials: effectiveMaterialIds(choices),
    disabledEffects: [...choices.disabledEffects],
  }
}

const same = (one: unknown, other: unknown) => JSON.stringify(one ?? null) === JSON.stringify(other ?? null)

/** Was this render planned for exactly these choices? Only then may its plan be used again. */
export function packagingMatches(task: TaskView, wanted: RenderConfig): boolean {
  const input = inputOf(task)
  const made: Partial<RenderConfig> = {
    soundMode: 'off',
    soundVolume: 50,
    ...input,
    materials: input.requestedMaterials ?? input.materials ?? [],
    disabledEffects: input.disabledEffects ?? [],
  }
  return (
    task.operation === 'render' &&
    !input.previewSeconds &&
    (input.compositionVersion ?? 0) >= planForms.usable &&
    (Object.keys(wanted) as (keyof RenderConfig)[]).every(field => same(made[field], wanted[field]))
  )
}

const STORYBOARD = 2

/** The task whose plan the next composition goes on from, the given one if it can: planning anew costs. */
export function reusablePlan(mainId = '', planTaskId = ''): string {
  const wanted = renderConfig(mainId)
  const usable = liveTasks().filter(
    task =>
      task.operation === 'render' &&
      task.payload.mainId === mainId &&
      task.plan?.storyboardVersion === STORYBOARD &&
      packagingMatches(task, wanted),
  )
  return (usable.find(({ id }) => id === planTaskId) ?? usable[0])?.id ?? ''
}
