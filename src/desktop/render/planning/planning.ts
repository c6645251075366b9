import type { Material } from '../../../shared/library/library.ts'
import type { ModelAnswer, Unread } from '../../../shared/model-answer.ts'
import { shapeOf } from '../../../shared/narration/talk-format.ts'
import { wasUseless } from '../../../shared/tasks/links.ts'
import type { Task } from '../../../shared/tasks/task.ts'
import { applyElementPace } from '../../../shared/video/element-pace.ts'
import { withPauses } from '../../../shared/video/pauses.ts'
import type { RenderPlan } from '../../../shared/video/render-plan.ts'
import type { ChatRequest } from '../../../shared/video/storyboard-chunks.ts'
import { fromCues } from '../../../shared/video/subtitle-track.ts'
import type { SubtitleCue } from '../../../shared/video/subtitle-types.ts'
import type { VisualElementSelection } from '../../../shared/video/visual-elements.ts'
import { resolveVisualTheme } from '../../../shared/video/visual-theme.ts'
import { chatRequest, parseModelJSON } from '../../models/language-model.ts'
import { endsAttempt, readAnswer } from '../../models/proof.ts'
import type { Engine } from '../../tasks/engine.ts'
import type { ResumeOptions } from '../../tasks/kinds.ts'
import { validatePlan } from '../composition/plan-validation.ts'
import { visualAssets } from '../sources.ts'
import { withoutGaps } from './gaps.ts'
import * as localStoryboard from './local-storyboard.ts'
import * as longStoryboard from './long-storyboard.ts'
import { anchorNamedMaterials } from './material-anchors.ts'
import { insertsOf, messages, validate } from './storyboard.ts'
import { askPlanner } from './storyboard-chunks.ts'
import { phrasesOf } from './turns.ts'
import { countedAsSaid, withoutRepeats } from './wording.ts'

// Has the language model plan the pictures of a narration. A question whose answer got lost is asked again at the user's
// word only: the same one under the same charge.

export const SUBTITLE_VERSION = 4

/** Subtitles that were cut by earlier rules are cut anew, unless the user has corrected them. */
export function refreshSubtitles(plan: RenderPlan, script: string): void {
  if (plan.subtitleCues && (plan.subtitleEdited || plan.subtitleVersion === SUBTITLE_VERSION)) return
  plan.subtitleCues = fromCues(plan.cues, script)
  plan.subtitleVersion = SUBTITLE_VERSION
}

interface Narration {
  cues: RenderPlan['cues']
  script: string
  duration: number
  materials: Material[]
}

export async function planRender(
  engine: Engine,
  task: Task<'render'>,
  narration: Narration,
  { retryUnsubmitted }: ResumeOptions = {},
): Promise<void> {
  const { payload, storyboardChunks } = task
  if (retryUnsubmitted) for (const chunk of storyboardChunks ?? []) if (chunk.state !== 'succeeded') chunk.state = 'new'
  if (task.planningAttempt && !storyboardChunks && payload.executionMode !== 'local' && !retryUnsubmitted) {
    const wayOn = wasUseless(task) ? '明确选择重新生成' : '查看原结果'
    throw new Error(`上次画面编排的响应未知，不能自动重复调用；请在任务详情中${wayOn}`)
  }
  await engine.gateway.admit() // a refusal must come before the question counts as sent
  task.planningAttempt = { startedAt: Date.now(), state: 'submitted' }
  await engine.notify(task, 'running', { stage: 'planning' })
  const segments = fromCues(narration.cues, narration.script)
  const request = planningRequest(task, narration, segments)
  task.modelRequest = request
  await engine.save()
  try {
    const reply = await ask(engine, task, request, segments, narration.duration)
    task.modelResponse = readAnswer(reply, ({ model = request.model, choices, usage }) => {
      return { model, content: choices?.[0]?.message?.content, usage }
    })
    await engine.save()
    task.plan = readAnswer(reply, answer => planOf(parseModelJSON(answer), payload, narration, segments))
  } catch (error) {
    task.needsNewCall ||= endsAttempt(error as Error)
    throw error
  }
  task.planningAttempt.state = 'succeeded'
  await engine.save()
}

function planningRequest(
  { payload }: Task<'render'>,
  { script, duration, materials }: Narration,
  segments: SubtitleCue[],
): ChatRequest {
  return chatRequest({
    temperature: 0.35,
    max_tokens: 8192,
    messages: messages({
      script,
      segments: segments.map((segment, index) => ({ ...segment, index })),
      materials: materials.map(({ id, title, name, duration, kind, description, analysis }) => ({
        id,
        name: title || name || '',
        duration,
        kind,
        description,
        segments: analysis?.segments ?? [],
      })),
      selection: payload.visualElements,
      duration,
      aspectRatio: shapeOf(payload.outputFrame.width, payload.outputFrame.height),
    }),
  })
}

function ask(
  engine: Engine,
  task: Task<'render'>,
  request: ChatRequest,
  segments: SubtitleCue[],
  duration: number,
): Promise<ModelAnswer | Unread<ModelAnswer>> {
  if (task.payload.executionMode === 'local') return localStoryboard.plan(engine, task, request, segments, duration)
  if (duration > 60) return longStoryboard.plan(engine, task, request, segments, duration)
  return askPlanner(engine, request)
}

/** The plan that a reply makes, with everything dropped that does not fit the narration. */
export function planOf(
  reply: Record<string, unknown>,
  { style, visualElements: selection, disabledEffects }: Task<'render'>['payload'],
  { cues, duration, materials }: Narration,
  segments: SubtitleCue[],
): RenderPlan {
  const planStyle = selection ? validationStyle(selection) : (style as RenderPlan['style'])
  let plan = validatePlan(reply, { cues, materials, duration, style: planStyle, disabledEffects })
  if (selection) {
    if (selection.theme === 'smart' && !reply.visualTheme) throw new Error('AI 配色方案不完整，请重新生成')
    plan = anchorNamedMaterials(plan, materials, disabledEffects)
    plan.visualAssets = visualAssets(materials)
    plan = applyElementPace(plan, selection)
    plan.style = 'elements'
    plan.visualTheme = resolveVisualTheme(selection, selection.theme === 'smart' ? reply.visualTheme : undefined)
  }
  plan.storyboardVersion = 2
  plan.subtitleVersion = SUBTITLE_VERSION
  plan.subtitleCues = segments
  if (reply.phrases) plan.phrases = phrasesOf(reply.phrases, segments)
  const scenes = validate(reply, { segments: withPauses(segments, cues), duration, materials, selection })
  plan.scenes = scenes.map(scene => countedAsSaid(withoutRepeats(scene), cues))
  return plan.scenes.length ? withScenes(plan) : plan
}

function validationStyle({ information }: VisualElementSelection): RenderPlan['style'] {
  if (information.includes('keywords')) return 'highlight'
  return information.includes('title') ? 'title' : 'clean'
}

/** Scenes carry what titles, marks and single inserts would say. */
function withScenes(plan: RenderPlan): RenderPlan {
  const scenes = withoutGaps(plan)
  return { ...plan, scenes, title: '', emphasis: [], graphics: [], inserts: insertsOf(scenes) }
}
