/*
 * Opens the subtitle editor on the finished video and sends corrections to the host. A video that
 * can't be edited yet is first turned into an editable one. Because several steps wait, the code
 * checks after them whether the user is still there before it opens the editor or stores a result.
 */
import type { TaskResult } from '../../../../shared/tasks/task.ts'
import type { SubtitleCue } from '../../../../shared/video/subtitle-types.ts'
import { render } from '../../../frame/render.ts'
import { host } from '../../../host/bridge.ts'
import { vocaretLive } from '../../../host/live.ts'
import { pausePreview } from '../../../player/player.ts'
import { subtitleDrawing } from '../../../player/subtitles.ts'
import { save } from '../draft.ts'
import { operation } from '../making/operation.ts'
import { snapshot } from '../making/snapshot.ts'
import { session, take } from '../session.ts'
import { owner, whileOpen } from '../state.ts'
import { captionOf, captions } from '../style/packaging.ts'
import { vocaretSubtitleEditor } from './subtitle-editor.ts'

const SUBTITLES = 4

/** Opens the subtitles of the finished video. They are drawn over it, so correcting them makes no new video. */
export async function editSubtitles(): Promise<void> {
  const own = session()
  if (!own.final) return
  pausePreview()
  const isOpen = whileOpen()
  const about = owner()
  // Taken before any waiting, so a new video is filed with the choices that held when editing
  // began.
  const choices = snapshot()
  const keep = (video: TaskResult) => take.render(about.creationId, video, choices)

  const { plan, final } = own
  const isEditable = plan?.subtitleEdited || plan?.subtitleVersion === SUBTITLES
  // Editing needs subtitles laid over the video and a plan that was either edited before or has
  // the expected subtitle version.
  if (final.subtitleMode !== 'overlay' || !isEditable) {
    const call = () => host.editablePreview({ ...about, planId: own.planTaskId })
    const prepared = await operation({ busy: 'subtitle-preview', call, keep, otherwise: '字幕暂时无法编辑，请重试' })
    if (!prepared || !isOpen()) return
  }
  const { fromCues, withFigures } = await subtitleDrawing()
  if (!isOpen()) return
  // Read only now, because keep may have filed a newly prepared video in the meantime.
  const { subtitleCues, cues, duration } = own.plan!
  const { revision } = own
  const kept = subtitleCues ?? fromCues(cues)
  const shown = withFigures(kept, cues)
  // Leads from the displayed text back to the kept one; both lists must have the same order. If
  // "A" is shown as "B", an untouched "B" is sent as "A", while a correction "C" is sent as "C".
  const keptAs = new Map(shown.map(({ text }, i) => [text, kept[i]!.text]))

  async function apply(corrected: SubtitleCue[]) {
    // What nobody has changed stays as it was: pictures that were drawn for it needn't be drawn again.
    const edits = {
      kind: 'subtitles',
      cues: corrected.map(cue => ({ ...cue, text: keptAs.get(cue.text) ?? cue.text })),
    }
    const video = await host.editPackaging({ ...about, planId: own.planTaskId, edits })
    // The answer is ignored if the user has left or the session's revision has moved on, so it
    // can't replace newer work.
    if (!isOpen() || own.revision !== revision) return
    keep(video)
    save()
    render()
  }
  vocaretSubtitleEditor.open({
    source: own.final.url!,
    cues: shown,
    duration,
    presets: captions(),
    fonts: vocaretLive.resources.fonts,
    preset: captionOf(),
    apply,
  })
}
