/*
 * Leads from a topic to a finished order in two steps, settings and storyboard, and `view` shows
 * one of them. The kept state holds just what the user entered, the plan, the step and the current
 * shot; `aiForm` works out the full form from these at each drawing. Whatever leaves for the
 * services goes through `readAI` and `readPlan`, which throw a message when a value doesn't fit.
 * Every edit passes through `change`, which stores it and draws again.
 */
import { html, nothing, type TemplateResult } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { actionButton } from '../../page/kit/component-runtime.ts'
import { status } from '../../page/kit/notice.ts'
import { field, tabs } from '../../page/kit/ui-components.ts'
import { ratioParts, suggestedRatio } from '../../shared/creation/output-format.ts'
import type { SubtitleStyle } from '../../shared/video/subtitle-types.ts'
import { creationEditStyle, shotStage } from './caption.ts'
import { bgmOptions, latestCreationVoice, offer, playable, type Studio } from './core.ts'
import { moved, subtitleOf } from './editor/edit.ts'
import { aside, captionFields, choice, ratio, ratioOf, resolution, typed, volume } from './fields.ts'
import type { CreationEditInput, CreationPlan } from './services.ts'
import { templateLibrary } from './template-library.ts'

// A video from a template in two steps: what it is about, then its shots one by one.

export interface AIForm extends CreationEditInput {
  brief: string
  /**
   * How many shots to ask for, not how many videos.
   */
  count: number
  templateId: string
  templateGroup: string
}

/** What a caption may look like. */
export const styleFits = ({ size = 0, color = '' }: Partial<SubtitleStyle>): boolean =>
  size >= 20 && size <= 96 && /^#[\da-f]{6}$/i.test(color)

/**
 * The ids are texts for the select, from '1' to '12'; the form turns the chosen one back into a
 * number.
 */
const COUNTS = Array.from({ length: 12 }, (_, at) => ({ id: String(at + 1), name: `${at + 1} 个镜头` }))

/** `submitted` is told when a video is on its way. */
export function createWizard(studio: Studio, submitted: () => Promise<void>) {
  const own = studio.kept(() => {
    const { plan } = studio.data
    // A saved plan is taken up only if it has shots and was made for the persona as it is now; one
    // without a noted version counts as current. Otherwise the wizard begins at the settings.
    const isOurs = !!plan?.shots.length && (plan.personaVersion ?? version()) === version()
    return { form: {} as Partial<AIForm>, plan: isOurs ? plan : undefined, isPlanning: !isOurs, shot: 0 }
  })
  const version = () => studio.persona?.updated_at
  // Writes into the object that `own` answers, so pass new values for `form` and `plan` instead of
  // altering the old ones.
  const change = (changes: Partial<ReturnType<typeof own>>) => {
    Object.assign(own(), changes)
    studio.show()
  }
  const set = (changes: Partial<AIForm>) => change({ form: { ...own().form, ...changes } })

  // Later entries win: defaults, then the plan, then what the user entered. With a plan of 5 shots
  // and a form that says 7, `count` is 7; with neither it is 3. Resolution, voice and caption
  // style stand after the spread, so a raw value in the form can't replace the resolved one.
  const aiForm = (): AIForm => {
    const { data, voices, persona } = studio
    const { form, plan } = own()
    // A voice id that is no longer in the list falls back to another voice; with no voices at all
    // the form gets an empty id, which keeps the settings from being ready.
    const voice = voices.find(({ id }) => id === (form.voice ?? persona?.voice)) ?? latestCreationVoice(voices)
    const { brief = '', count = 3, templateId = '' } = plan ?? {}
    return {
      brief,
      count,
      templateId,
      templateGroup: '',
      bgmId: '',
      voiceVolume: 1,
      bgmVolume: 0.2,
      ratio: plan?.outputRatio || suggestedRatio(data.assets),
      ...form,
      resolution: studio.resolution,
      voice: voice?.id ?? '',
      subtitleStyle: creationEditStyle(form.subtitleStyle ?? plan?.subtitleStyle ?? {}, data.subtitlePresets),
    }
  }
  /** The form as others may use it; throws what is wrong with it. */
  const readAI = (): AIForm => {
    const form = aiForm()
    // The check runs on the normalised ratio, and that same value is handed on in place of what
    // was typed.
    const shape = ratioOf(form.ratio)
    if (!ratioParts(shape)) throw new Error('画面比例请填写正整数，宽高比需在 1:4 到 4:1 之间')
    // Written as a negated range so that NaN is refused too: `NaN < 0 || NaN > 2` would let it
    // through.
    if ([form.voiceVolume, form.bgmVolume].some(value => !(value >= 0 && value <= 2)))
      throw new Error('音量请设置在 0–200%')
    return { ...form, ratio: shape }
  }
  /** The storyboard with what the form says of its picture. */
  const readPlan = (): CreationPlan => {
    const { plan } = own()
    if (!plan) throw new Error('请先生成分镜文案')
    // Goes through `readAI`, so a wrong ratio or volume stops the saving of a plan as well.
    const { ratio: outputRatio, subtitleStyle } = readAI()
    if (!styleFits(subtitleStyle)) throw new Error('字号应为 20–96，颜色请填写 #FFFFFF 这样的六位色值')
    // `count` follows the shots that are really there, which may differ from the number asked for.
    return { ...plan, outputRatio, subtitleStyle, count: plan.shots.length }
  }

  const makePlan = async () => {
    const { brief, templateId, count } = readAI()
    const { plan } = own()
    // With topic, template and number unchanged, the existing storyboard and the edits in it
    // survive, and nothing is generated. The topic is compared trimmed, as it is stored, so a
    // trailing space makes no difference.
    const isSame = plan?.brief === brief.trim() && plan.templateId === templateId && plan.count === count
    if (isSame) status('已保留现有分镜', 'note')
    else {
      status('正在构思文案与匹配画面…')
      const { services, projectId } = studio
      const made = await studio.mine(services.generatePlan(projectId, brief.trim(), { templateId, count }))
      // A ratio left in the form would win over the new plan's `outputRatio` in `aiForm`.
      const { ratio: _, ...form } = own().form // the new plan has its own
      // Spread over the answer, so the next comparison is against what was asked for; the version
      // lets `own` notice a persona that has changed since.
      const wish = { brief: brief.trim(), templateId, count, personaVersion: version() }
      // Back to the first shot, as the old index may lie beyond the end of the new plan.
      change({ plan: { ...made, ...wish }, shot: 0, form })
      status('分镜已准备好，请确认文案和对应视频', 'done')
    }
    // Reached for a kept and for a new plan, but not after a failure, which leaves the user at the
    // settings.
    change({ isPlanning: false })
  }
  const save = () => studio.mine(studio.services.savePlan(studio.projectId, readPlan()))
  const create = async () => {
    // The plan is saved before the task is ordered; if that fails, no task is made.
    await save()
    await studio.mine(studio.services.aiTask(studio.projectId, { ...readAI(), plan: readPlan() }))
    // Waits for the caller to move on to the queue before success is announced.
    await submitted()
    status('已加入创作队列', 'done')
  }

  const settings = (form: AIForm): TemplateResult => {
    // Template, topic and voice must all be there; a topic of mere spaces doesn't count.
    const isReady = form.templateId && form.brief.trim() && form.voice
    // `live` compares with what the text field holds at this moment instead of the last drawn
    // value, so typing isn't overwritten by the redraw that it causes. The family name 'wizard'
    // has to match the `wizard-` actions below.
    return html`${templateLibrary(studio.data.videoTemplates, form, 'wizard')}<section><div class="line"><h2>视频设置</h2></div>${field(
      '创作主题',
      html`<textarea id="wizard-brief" rows="3" maxlength="4000" placeholder="这次想讲什么？" .value=${live(form.brief)}
        @input=${(event: Event) => set({ brief: typed(event) })}></textarea>`,
    )}<div class="pairs">${choice('配音音色', studio.voices, form.voice, voice => set({ voice }))}${volume(
      '配音音量',
      form.voiceVolume,
      voiceVolume => set({ voiceVolume }),
    )}${choice('背景音乐', bgmOptions(studio, form.bgmId), form.bgmId, bgmId => set({ bgmId }))}${volume(
      '背景音乐音量',
      form.bgmVolume,
      bgmVolume => set({ bgmVolume }),
    )}${choice('镜头数量', COUNTS, String(form.count), count => set({ count: Number(count) }))}${resolution(form.resolution, studio.rememberCreationResolution)}</div><div class="line"><button type="button" class="plain" @click=${() =>
      studio.run(async () => {
        await studio.mine(studio.services.importMaterials(studio.projectId))
        await studio.refresh()
      })}>＋ 添加音乐</button><span class="end"></span>${actionButton('copy-create', '生成分镜 →', { kind: 'primary', ...offer(studio, 'generatePlan', !isReady) })}</div></section>`
  }

  const storyboard = (form: AIForm, plan: CreationPlan): TemplateResult => {
    const { shots } = plan
    const { shot } = own()
    // Needs a plan with at least one shot and an index inside it; the buttons that would step past
    // an end are switched off for that.
    const now = shots[shot]!
    const videos = playable(studio)
    // Undefined when the video of the shot can't be found among the playable ones; the shot stays
    // editable and another can be chosen.
    const asset = videos.find(({ id }) => id === now.assetId)
    const suggestion = suggestedRatio(studio.data.assets)
    // Replaces the whole style, so callers must pass the parts that are to stay.
    const styled = (subtitleStyle: Partial<SubtitleStyle>) => set({ subtitleStyle })
    // Answers a handler instead of acting at once, which is why the tabs call its result
    // themselves.
    const go = (to: number) => () => change({ shot: to })
    // The index moves along with the shot, so the same one stays selected: moving shot 1 up by one
    // makes it shot 0, and 0 is shown.
    const move = (by: number) => () => change({ plan: { ...plan, shots: moved(shots, shot, by) }, shot: shot + by })
    // `with` copies the list. The plan may be the very object from `studio.data`, which an edit in
    // place would alter.
    const edit = (changes: Partial<typeof now>) =>
      change({ plan: { ...plan, shots: shots.with(shot, { ...now, ...changes }) } })
    const { subtitlePresets: presets, subtitleFonts: fonts } = studio.data
    const button = (name: string, isOff: boolean, act: () => void) =>
      html`<button type="button" class="plain" ?disabled=${isOff} @click=${act}>${name}</button>`
    // A caption placed by hand gives up its preset id but keeps the rest of its look.
    const place = (x: number, y: number) => styled({ ...form.subtitleStyle, presetId: '', x, y })
    return html`${shotStage({
      asset,
      ratio: ratioOf(form.ratio),
      resolution: form.resolution,
      text: subtitleOf(now),
      style: form.subtitleStyle,
      place,
    })}
      <section>${tabs({
        name: '镜头',
        items: shots.map((_, at) => ({ id: String(at), name: `镜头 ${String(at + 1).padStart(2, '0')}` })),
        chosen: String(shot),
        choose: id => go(Number(id))(),
      })}<div class="line"><small>${asset?.name ?? '素材不可用'}</small><span class="end"></span>${button('↑ 上移', shot === 0, move(-1))}${button(
        '↓ 下移',
        shot + 1 === shots.length,
        move(1),
      )}</div>${field(
        '旁白文案',
        html`<textarea id="wizard-text" rows="3" maxlength="500" .value=${live(now.text)} @input=${(event: Event) => edit({ text: typed(event) })}></textarea>`,
      )}${choice('对应视频', videos, now.assetId, assetId => edit({ assetId }))}
      <div class="line">${button('← 上一镜头', shot === 0, go(shot - 1))}${button('下一镜头 →', shot + 1 === shots.length, go(shot + 1))}</div>
      ${ratio(form.ratio, ratio => set({ ratio }), {
        id: 'wizard-ratio',
        suggest: aside('ratio-suggest', `建议 ${suggestion}`, '使用建议比例'),
      })}${captionFields(form.subtitleStyle, styled, { id: 'wizard', presets, fonts })}
      <div class="line"><button type="button" class="plain" @click=${() => change({ isPlanning: true })}>← 返回设置</button><span class="end"></span>${actionButton(
        'plan-save',
        '保存修改',
      )}${actionButton('ai-create', '确认并生成作品', { kind: 'primary', ...offer(studio, 'aiTask') })}</div></section>`
  }

  return {
    readAI,
    readPlan,
    view(): TemplateResult {
      const { plan, isPlanning } = own()
      const form = aiForm()
      // Both are needed: going back to the settings sets `isPlanning` but keeps the plan, so an
      // unchanged form can return to it.
      const isSettled = !isPlanning && !!plan
      return html`<ol class="steps"><li aria-current=${isSettled ? nothing : 'step'}>${isSettled ? '✓' : '1'} 创作设置</li><li
        aria-current=${isSettled ? 'step' : nothing}>2 分镜与字幕</li></ol><div class="studio-columns">${isSettled ? storyboard(form, plan) : settings(form)}</div>`
    },
    actions: {
      'wizard-group': (templateGroup: string) => set({ templateGroup }),
      'wizard-template': (templateId: string) => set({ templateId }),
      'ratio-suggest': () => set({ ratio: suggestedRatio(studio.data.assets) }),
      'copy-create': makePlan,
      'plan-save': async () => {
        // Awaited, so that a refused or failed save throws before success is reported.
        await save()
        status('分镜修改已保存', 'done')
      },
      'ai-create': create,
    } satisfies Record<string, (id: string) => unknown>,
  }
}
