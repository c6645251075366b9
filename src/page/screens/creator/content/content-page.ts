/*
 * Builds the page of the first step from the shared draft, the session and the chosen presenter
 * and voice; it keeps no state of its own. A button names its action in data-creator and a list or
 * text box its draft field in data-creator-field, while the two sliders of the voice player call
 * the audition directly. While the session is busy or an older standard video is pending, isLocked
 * greys out the inputs that would change the draft. Both actions exported at the end change the
 * script through choose with 'voice', so that a narration of the old text doesn't stay in use.
 */
import { html, nothing } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { speechCharacters } from '../../../../shared/account/pricing.ts'
import { emotionPresets, speechRatePresets } from '../../../../shared/narration/speech-emotion.ts'
import { LONGEST_SCRIPT } from '../../../../shared/narration/speech-request.ts'
import { mayDiscard } from '../../../kit/confirm.ts'
import { vcModal } from '../../../kit/dialog.ts'
import { clock } from '../../../kit/format.ts'
import { icon } from '../../../kit/icon-runtime.ts'
import { type Choice, options, select } from '../../../kit/select.ts'
import { filled } from '../../../kit/ui.ts'
import { field } from '../../../kit/ui-components.ts'
import { vocaretLocal } from '../../../state/store.ts'
import { choose, chosen, draft } from '../draft.ts'
import { errorMarkup } from '../error-markup.ts'
import { affordable, cost, qualityFees, speechFee, talkFee } from '../fees.ts'
import { footer, playerMarkup, stepPage } from '../frame-parts.ts'
import { canBeFilmed } from '../making/generate.ts'
import { speechIsLocal } from '../making/snapshot.ts'
import { phaseOf } from '../phases.ts'
import { voiceIsPossible } from '../primary.ts'
import { hasSpoken, session } from '../session.ts'
import { whileOpen } from '../state.ts'
import { mainDeliveryActions } from '../works.ts'
import { seekAudition, setAuditionVolume } from './audition.ts'
import {
  isLocked,
  pendingStandardMigration,
  qualityHardwareState,
  standardQualityAvailable,
  talkAbility,
} from './quality.ts'

/** The first step: what is said, by whom, and how the video is made. */
export function contentPage() {
  const { main, busy, mainActionError } = session()
  const { a } = chosen()
  // Shown only once there is a main video, since the footer gets main && again. It stays disabled
  // while anything runs, when filming isn't possible or when the fee can't be paid.
  const again = html`<button type="button" data-creator="main"
    ?disabled=${!!busy || !canBeFilmed() || !affordable('main')}>重新生成口播视频${cost(talkFee())}</button>`
  // The finished video wins over the presenter's own one for address and size, but the poster
  // stays the presenter's in both cases. An error of mainActionError is shown beside the one
  // errorMarkup gives, so neither hides the other.
  return stepPage(
    playerMarkup({
      label: main ? '口播视频' : '出镜形象',
      about: presenterTrigger(),
      url: main?.url ?? a?.video,
      poster: a?.poster,
      size: main ?? a,
    }),
    html`<section class="editor" aria-label="文案与配音">${script()}${narration()}${videoFormatFields()}${errorMarkup()}${
      mainActionError ? html`<p class="error" role="alert">${mainActionError}</p>` : nothing
    }</section>`,
    footer({ back: mainDeliveryActions(), others: main && again }),
  )
}

const presenterTrigger = () => html`<button type="button" class="plain end" data-creator="choose-appearance"
  aria-label="搜索并选择出镜形象" ?disabled=${isLocked()}>${icon('search')}<span class="cut">${chosen().a?.name ?? '搜索出镜形象'}</span>${icon('chevron-down')}</button>`

/**
 * The seconds are an estimate at four characters each, stretched by the factor: 120 characters at
 * 1.2 give 120 / 4 × 1.2 = 36. The text box uses live because typing changes its value behind
 * lit-html's back; without it, a script set from outside could be skipped as already rendered.
 */
function script() {
  const { script, previousScript, durationFactor } = draft()
  const locked = isLocked()
  // A blank script gives an empty string here, which is falsy, so no fee is shown for it.
  const fee = script.trim() && speechFee()
  // Other work locks the fields too, but just this one turns the writer's button into a progress
  // label.
  const writing = session().busy === 'write'
  return html`<section class="grow">
    <header class="line"><h2>口播文案</h2><div class="end">${
      !previousScript
        ? nothing
        : html`<button type="button" class="plain" data-creator="restore-script" ?disabled=${locked}>恢复上一稿</button>`
    }<button type="button" class="plain" data-creator="open-writer" ?disabled=${locked}
        aria-busy=${writing || nothing}>${writing ? '正在写文案' : html`${icon('sparkles')}AI 写文案`}</button></div></header>
    <div class="with-button">
      <textarea class="script" data-creator-field="script" maxlength=${LONGEST_SCRIPT} aria-label="口播文案"
        placeholder="输入或粘贴口播文案，也可以用 AI 起草。" ?disabled=${locked} .value=${live(script)}></textarea>
      <button type="button" class="plain icon-only" data-creator="expand-script" aria-label="放大编辑文案" title="放大编辑"
        ?disabled=${locked}>${icon('expand')}</button>
    </div>
    <small class="line"><span>${speechCharacters(script)} 字</span><span>约 ${Math.ceil((script.trim().length / 4) * durationFactor)} 秒</span>${
      fee ? html`<span class="end">配音${fee}</span>` : nothing
    }</small>
  </section>`
}

/**
 * The list shows chosen().voice rather than the draft's own field, because the two can differ;
 * selectAppearance also picks between them. The button is the primary one only until a narration
 * exists or is being made, and it follows voiceIsPossible instead of isLocked.
 */
function narration() {
  const { busy, voiceURL } = session()
  const voices = vocaretLocal.state.voices.map(({ id, name }) => ({ id, name }))
  const making = busy === 'voice'
  return html`<section>
    <div class="thirds">
      ${choiceField('voice', '口播音色', [{ id: '', name: '请选择音色' }, ...voices], { value: chosen().voice })}
      ${speechEmotionControl()}
      <button type="button" class=${voiceURL || making ? '' : 'primary'} data-creator="voice" ?disabled=${!voiceIsPossible()}
        aria-busy=${making || nothing}>${making ? '正在生成' : html`${icon('sparkles')}${voiceURL ? '重新生成配音' : '生成配音'}`}</button>
    </div>
    ${voicePlayer()}
  </section>`
}

/**
 * What choiceField may be told. A value left out is read from the draft field of the same name,
 * and disabled falls back to isLocked().
 */
interface FieldOptions {
  value?: string
  disabled?: boolean
  about?: unknown
}

/** A list whose choice goes into the draft under its field's name. */
const choiceField = (
  name: 'voice' | 'quality' | 'resolution' | 'aspectRatio',
  label: string,
  choices: Choice[],
  { value = draft()[name], disabled = isLocked(), about }: FieldOptions = {},
) =>
  field(
    html`${label}${about ?? nothing}`,
    select(
      html`<select data-creator-field=${name} aria-label=${label} ?disabled=${disabled}>${options(choices, value)}</select>`,
    ),
  )

/**
 * Sums up the manner of speaking on the button that opens its dialog. Local speech has no emotion
 * to choose, so the label then speaks of the rate alone.
 */
function speechEmotionControl() {
  const { emotionPreset, durationFactor } = draft()
  const local = speechIsLocal()
  const emotion = local ? '参考音色语气' : (emotionPresets.find(({ id }) => id === emotionPreset)?.name ?? '跟随音色')
  // Only an exact factor has a preset's name. Any other is shown as speed, the inverse of the
  // stretch: 0.8 reads 1.25×.
  const rate =
    speechRatePresets.find(({ factor }) => factor === durationFactor)?.name ?? `${(1 / durationFactor).toFixed(2)}×`
  return html`<div class="field"><span>${local ? '语速' : '情绪与语速'}</span><button type="button" class="select-trigger"
    data-creator="speech-emotion" aria-haspopup="dialog" ?disabled=${isLocked()}><span class="select-value">${emotion} · ${rate}</span>${icon('chevron-down', 'select-chevron')}</button></div>`
}

const slidTo = (event: Event) => (event.target as HTMLInputElement).valueAsNumber

/**
 * The order of the cases matters: a narration in the making hides the older one, and only then
 * does it count whether there is one to play. Without one, hasSpoken tells a narration that no
 * longer fits from one that was never made.
 */
function voicePlayer() {
  const own = session()
  const { voiceURL, voiceDuration, voicePosition, playing, audioMuted, audioVolume } = own
  if (own.busy === 'voice')
    return html`<div class="task"><span>正在生成配音</span><small>${phaseOf(own, '提交中')}</small><progress aria-label="配音生成进度"></progress></div>`
  if (!voiceURL)
    return html`<p class="line player">${hasSpoken() ? '文案或音色已修改，请重新生成配音' : '配音未生成'}</p>`
  // The slider works in percent, so 15 of 60 seconds is 25, and seekAudition turns 25 back into
  // 15. An unknown length gives 0 instead of a division by zero, and a position past the end stays
  // at 100.
  const at = voiceDuration > 0 ? Math.min(100, (voicePosition / voiceDuration) * 100) : 0
  const listening = playing ? '暂停配音' : '播放配音'
  const sound = audioMuted ? '开启配音声音' : '关闭配音声音'
  // Muted sound shows as 0 on the loudness slider while audioVolume keeps its number, so that
  // unmuting brings it back. Both sliders use live, as dragging moves them without lit-html
  // knowing.
  return html`<div class="player">
    <button type="button" class="plain icon-only" data-creator="listen" aria-label=${listening} title=${listening}>${icon(playing ? 'pause' : 'play')}</button>
    <time>${clock(voicePosition)} / ${voiceDuration > 0 ? clock(voiceDuration) : '--:--'}</time>
    <input type="range" data-vcc-voice-seek min="0" max="100" step="0.1" .value=${live(String(at))} aria-label="配音播放进度"
      ${filled()} @input=${(event: Event) => seekAudition(slidTo(event))}>
    <button type="button" class="plain icon-only" data-creator="audio-mute" aria-label=${sound} title=${sound} aria-pressed=${audioMuted}>${icon(audioMuted ? 'volume-x' : 'volume-2')}</button>
    <input type="range" class="loudness" data-vcc-audio-volume min="0" max="100" .value=${live(String(audioMuted ? 0 : audioVolume))}
      aria-label="配音试听音量" ${filled()} @input=${(event: Event) => setAuditionVolume(slidTo(event))}>
  </div>`
}

const RATIOS = [
  { id: 'source', name: '跟随出镜形象' },
  { id: '9:16', name: '9:16 竖屏' },
  { id: '16:9', name: '16:9 横屏' },
  { id: '3:4', name: '3:4 竖屏' },
  { id: '4:3', name: '4:3 横屏' },
]
const STANDARD_NEEDS = '标准质量需满足本地配置要求并完成资源包安装。'

/**
 * Offers quality, resolution and ratio. All three wait until the device is known: while it is
 * checked, or the check failed, they are disabled even if the creation isn't locked.
 */
function videoFormatFields() {
  const device = qualityHardwareState()
  const disabled = isLocked() || device === 'checking' || device === 'error'
  // Standard is left out only when the device can't make it, it isn't available otherwise and no
  // older standard video is pending. While the device is still being checked it stays listed.
  const standard = device !== 'unsupported' || standardQualityAvailable() || !!pendingStandardMigration()
  const qualities = [...(standard ? [{ id: 'standard', name: '标准质量' }] : []), { id: 'high', name: '高质量' }]
  // High quality has a fixed pair of resolutions. For standard all four are listed, and those
  // missing from the last answer are greyed out rather than hidden.
  const resolutions =
    draft().quality === 'high'
      ? ['768p', '2k'].map(id => ({ id, name: id.toUpperCase() }))
      : ['720p', '1080p', '2k', '4k'].map(id => ({
          id,
          name: id.toUpperCase(),
          disabled: !talkAbility.resolutions.includes(id),
        }))
  const help = talkAbility.qualities?.cloud_standard ? qualityFees() : STANDARD_NEEDS
  const about = html`<button type="button" class="plain help" data-help=${help} aria-label="口播质量说明">${icon('circle-help')}</button>`
  return html`<section class="thirds">
    ${choiceField('quality', '口播质量', qualities, { disabled, about })}
    ${choiceField('resolution', '视频清晰度', resolutions, { disabled })}
    ${choiceField('aspectRatio', '视频比例', RATIOS, { disabled })}
  </section>`
}

/** Writes in a larger box; what was made from the old text is dropped when the new one is taken. */
function expandScript() {
  // Taken on opening and asked again in apply, so a dialog that outlives its creation changes
  // nothing.
  const isOpen = whileOpen()
  // mayClose reads text and before, which are set only after vcModal has returned; it may
  // therefore run only on a later close. It asks before closing just when the text was edited.
  const dialog = vcModal(
    '口播文案',
    html`<textarea class="script" rows="16" maxlength=${LONGEST_SCRIPT} aria-label="放大编辑口播文案">${draft().script}</textarea>`,
    html`<button type="button" class="plain" data-vc-close>取消</button><button type="button" class="primary" @click=${apply}>应用文案</button>`,
    { width: '860px', mayClose: () => text.value === before || mayDiscard('放弃文案修改？') },
  )
  const text = dialog.querySelector('textarea')!
  // Read back from the box, not from the draft, because a text box normalises line breaks and that
  // must not count as an edit.
  const before = text.value
  text.focus()

  function apply() {
    dialog.close()
    // An unchanged text is not passed on, as choosing it with 'voice' would give up a narration
    // that still fits.
    if (isOpen() && text.value !== draft().script) choose({ script: text.value }, 'voice')
  }
}

/**
 * Swaps the two drafts, so a second press undoes the first: B with A before it becomes A with B
 * before it. If the current script was empty, there is nothing to go back to and the button
 * disappears.
 */
function restoreScript() {
  const { script, previousScript } = draft()
  if (previousScript) choose({ script: previousScript, previousScript: script }, 'voice')
}

/**
 * The keys must equal the data-creator names on the buttons in script().
 */
export const contentActions = { 'expand-script': expandScript, 'restore-script': restoreScript }
