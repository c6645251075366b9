/*
 * Draws the form for a batch of videos and acts on its buttons. What the user changes is kept as a
 * partial form in `own().chosen`, and each drawing lays it over the defaults, so a setting that
 * nobody has touched goes on following the studio. `set` records a change and has the studio draw
 * again. `submit` takes the same merged form, has it checked and sends it, while a flag beside the
 * choices keeps the button disabled.
 */
import { html, type TemplateResult } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { actionButton } from '../../../page/kit/component-runtime.ts'
import { vcModal } from '../../../page/kit/dialog.ts'
import { status } from '../../../page/kit/notice.ts'
import { field } from '../../../page/kit/ui-components.ts'
import { suggestedRatio } from '../../../shared/creation/output-format.ts'
import { bgmOptions, offer, playable, type Studio } from '../core.ts'
import { aside, choice, ratio, resolution, typed, volume } from '../fields.ts'
import type { CreationBatchForm } from '../services.ts'
import { templateLibrary } from '../template-library.ts'
import {
  creationBatchBillingRules,
  creationBatchCostSummary,
  creationBatchDefaults,
  creationBatchReadiness,
  groupOf,
  isWhole,
  readCreationBatchForm,
} from './form.ts'

/**
 * The ids are text because a choice hands back an id; `settings` turns it into a number again.
 */
const COUNTS = Array.from({ length: 12 }, (_, at) => ({ id: String(at + 1), name: `${at + 1} 个` }))

/** Many videos at once from one template. `submitted` is told when they are on their way. */
export function createBatch(studio: Studio, submitted: () => Promise<void>) {
  const own = studio.kept(() => ({ chosen: {} as Partial<CreationBatchForm>, isSubmitting: false }))
  const form = () => creationBatchDefaults(studio, own().chosen)

  const set = (change: Partial<CreationBatchForm>) => {
    // The merge is shallow: a new subtitleStyle replaces the old one whole.
    Object.assign(own().chosen, change)
    studio.show()
  }
  const submit = async () => {
    // Throws on a form that can't be sent, and does so before the flag is set, so nothing has to
    // be undone.
    const wanted = readCreationBatchForm(studio, form())
    // Held for the whole run, so that the flag is cleared on the very object on which it was set.
    const now = own()
    now.isSubmitting = true
    studio.show()
    try {
      const answer = await studio.mine(studio.services.createAIBatch(studio.projectId, wanted))
      // Without an answer the run ends quietly, with neither `submitted` nor a notice; the flag is
      // still cleared below.
      if (!answer) return
      // Awaited before the notice, so the button stays disabled until this is done, and if it
      // fails no success is announced.
      await submitted()
      status(`已加入 ${answer.taskIds.length} 条创作任务`, 'done')
    } finally {
      // Runs after a failure too, which then passes on to the caller; otherwise the button would
      // stay disabled.
      now.isSubmitting = false
      studio.show()
    }
  }
  const openCreationBatchCost = () =>
    void vcModal(
      '计费规则',
      html`<dl>${creationBatchBillingRules(studio.data).map(({ name, price }) => html`<dt>${name}</dt><dd>${price}</dd>`)}</dl>
        <small>仅按实际调用结算；按字数、时长计费的步骤逐次向上取整。</small>`,
      undefined,
      { closeLabel: '关闭计费说明' },
    )

  const settings = (now: CreationBatchForm): TemplateResult => {
    const { persona, data, voices, services } = studio
    const { videoCount } = now
    const { isSubmitting } = own()
    const missing = creationBatchReadiness(studio)
    // A count outside 1–100 or with a fraction, such as 0 or 101, shows as a dash in the button's
    // label, and the same dash disables the button below.
    const count = isWhole(videoCount, 100) ? videoCount : '—'
    const suggestion = suggestedRatio(data.assets)
    const suggest = aside('creation-batch-ratio', `建议 ${suggestion}`, '使用建议比例', '根据工程视频推荐比例')
    const voiceName = html`配音音色 ${aside('creation-batch-voices', '刷新', '刷新配音音色')}`
    // The empty id of this entry matches the empty voice that the form has while none are loaded.
    const offered = voices.length ? voices : [{ id: '', name: '音色未加载' }]
    // `live` compares with what a field holds now rather than with the value last drawn, so a
    // changed setting also reaches a field that the user has typed in. The note beside the button
    // gives a refusal of the service first, then what is missing, and the cost only when there is
    // neither.
    return html`<section><div class="line"><h2>创作设置</h2><small class="end" title=${persona?.name ?? '尚未设置人设信息'}>${
      persona?.name ?? '人设信息'
    } · ${playable(studio).length} 个视频素材</small></div>
      <p>先确定条数和镜头，其余可沿用当前设置</p>
      <div class="thirds">${field(
        '视频条数',
        html`<input type="number" id="batch-video-count" min="1" max="100" step="1" .value=${live(String(videoCount))}
          @input=${(event: Event) => set({ videoCount: Number(typed(event)) })}>`,
      )}${choice('每条镜头', COUNTS, String(now.shotCount), id => set({ shotCount: Number(id) }), { id: 'batch-shot-count' })}${resolution(
        now.resolution,
        studio.rememberCreationResolution,
        { id: 'batch-resolution', name: '分辨率' },
      )}</div>
      <div class="pairs">${ratio(now.ratio, ratio => set({ ratio }), { id: 'batch-ratio', suggest })}${choice(
        '字幕模板',
        data.subtitlePresets,
        now.subtitleStyle.presetId ?? '',
        presetId => set({ subtitleStyle: { presetId } }),
        { id: 'batch-subtitle' },
      )}
      ${choice(voiceName, offered, now.voice, voice => set({ voice }), { id: 'batch-voice', label: '配音音色' })}
      ${choice('背景音乐', bgmOptions(studio, now.bgmId), now.bgmId, bgmId => set({ bgmId }), { id: 'batch-bgm' })}
      ${volume('配音音量', now.voiceVolume, voiceVolume => set({ voiceVolume }), { id: 'batch-voice-volume' })}
      ${volume('背景音乐音量', now.bgmVolume, bgmVolume => set({ bgmVolume }), { id: 'batch-bgm-volume' })}</div>
      ${field(
        '创作主题',
        html`<textarea id="batch-brief" rows="3" maxlength="4000" placeholder="留空，根据人设信息和视频模板自动创作" .value=${live(now.brief)}
          @input=${(event: Event) => set({ brief: typed(event) })}></textarea>`,
        { count: '可选' },
      )}
      <div class="line"><small id="batch-credit-note" role="status">${services.refusals.createAIBatch ?? (missing || creationBatchCostSummary(now))}</small>${actionButton(
        'creation-batch-cost',
        '计费详情',
        { kind: 'link' },
      )}<span class="end"></span>${actionButton(
        'creation-batch-submit',
        isSubmitting ? '正在加入队列…' : `一键生成 ${count} 条视频`,
        { kind: 'primary', ...offer(studio, 'createAIBatch', !!missing || count === '—' || isSubmitting) },
      )}</div></section>`
  }

  return {
    view: (): TemplateResult => {
      // Taken once, so that the library and the settings are drawn from the same values.
      const now = form()
      return html`<div class="studio-columns">${templateLibrary(studio.data.videoTemplates, now, 'creation-batch')}${settings(now)}</div>`
    },
    /** What its buttons do; those that are missing here are nobody's. */
    actions: {
      // Changes the group alone; the chosen template stays until another is picked.
      group: (templateGroup: string) => set({ templateGroup }),
      template: (templateId: string) => {
        // An id that no group holds is ignored. The group is set together with the template, so
        // that the two agree.
        const group = groupOf(studio.data.videoTemplates, templateId)
        if (group) set({ templateId, templateGroup: group.id })
      },
      // Stores the suggestion as a choice: from then on the ratio no longer follows the assets.
      ratio: () => set({ ratio: suggestedRatio(studio.data.assets) }),
      cost: openCreationBatchCost,
      voices: () => studio.loadVoices(),
      submit,
    } satisfies Record<string, (id: string) => unknown>,
  }
}
