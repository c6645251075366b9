/*
 * Lets the user set rate and emotion in a dialog that works on a copy of four draft fields. Each
 * control goes through set, which changes the copy, clears the error and redraws; the draft is
 * untouched until apply. There the old and new manner are compared as speech requests, which also
 * checks them, and the narration is given up only if it would sound different.
 */
import { html, nothing } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { emotionPresets, speechRatePresets } from '../../../../shared/narration/speech-emotion.ts'
import { redraw, vcModal } from '../../../kit/dialog.ts'
import { options, select } from '../../../kit/select.ts'
import { filled } from '../../../kit/ui.ts'
import { field, slider } from '../../../kit/ui-components.ts'
import type { CreatorDraft } from '../../../state/types.ts'
import { choose, draft } from '../draft.ts'
import { speechFields, speechIsLocal } from '../making/snapshot.ts'
import { whileOpen } from '../state.ts'
import { isLocked } from './quality.ts'

type Manner = Pick<CreatorDraft, 'emotionPreset' | 'emotionText' | 'emotionStrength' | 'durationFactor'>

/** Is a narration spoken alike with both? Throws what is wrong with either. */
function soundsAlike(one: CreatorDraft, other: CreatorDraft): boolean {
  // Compares what speechFields makes of each draft, so a change that doesn't reach those fields
  // counts as alike.
  return JSON.stringify(speechFields(one)) === JSON.stringify(speechFields(other))
}

/**
 * Shown when the slider stands between the presets. It can't be picked, since its id is no number
 * and would make the factor NaN.
 */
const OWN_RATE = { id: 'own', name: '自定义', disabled: true }
const rates = [...speechRatePresets.map(({ factor, name }) => ({ id: String(factor), name })), OWN_RATE]

/** The factor stretches time, so that its slider runs against it: slow is on the left. */
const mirrored = (factor: number) => Number((2 - factor).toFixed(2))

/** Sets in which manner the narration is spoken. */
export function openSpeechEmotion(): void {
  // A locked creation must not change, so the dialog doesn't even open.
  if (isLocked()) return
  const isOpen = whileOpen()
  const local = speechIsLocal()
  const { emotionPreset, emotionText, emotionStrength, durationFactor } = draft()
  const wish: Manner = { emotionPreset, emotionText, emotionStrength, durationFactor }
  let error = ''

  const set = (change: Partial<Manner>) => {
    Object.assign(wish, change)
    error = ''
    redraw(dialog)
  }
  const apply = () => {
    if (!isOpen()) return dialog.close()
    // Local speech shows no emotion controls, so the preset is set to 'original' whatever the
    // draft held.
    const preset = local ? 'original' : wish.emotionPreset
    const chosen = { ...wish, emotionPreset: preset, emotionText: wish.emotionText.trim() }
    try {
      // Must come before close and choose: a throw keeps the dialog open with its message, and
      // after choose the draft would already hold the new manner.
      const alike = soundsAlike(draft(), { ...draft(), ...chosen })
      dialog.close()
      choose(chosen, alike ? undefined : 'voice')
    } catch (failure) {
      error = (failure as Error).message
      redraw(dialog)
    }
  }

  // List and slider edit the same factor. A slider at 1.1 is mirrored to 0.9, shown as 1.11×; the
  // rounding in mirrored matters, because 2 - 1.1 is 0.8999999999999999 and would match no
  // preset's id.
  const rate = () => {
    const factor = wish.durationFactor
    const speed = (1 / factor).toFixed(2)
    const known = rates.find(({ id }) => id === String(factor)) ?? OWN_RATE
    return html`<div class="pairs">
      ${field(
        '语速',
        select(
          html`<select aria-label="配音语速" @change=${(event: Event) =>
            set({
              durationFactor: Number((event.target as HTMLSelectElement).value),
            })}>${options(rates, known.id)}</select>`,
        ),
      )}
      ${field(
        '精细调整',
        html`<input type="range" min="0.8" max="1.2" step="0.01" aria-label="精细调整语速" aria-valuetext="${speed}倍语速"
          .value=${live(String(mirrored(factor)))} ${filled()} @input=${(event: Event) =>
            set({ durationFactor: mirrored((event.target as HTMLInputElement).valueAsNumber) })}>
          <small class="scale" aria-hidden="true"><span>慢</span><span>正常</span><span>快</span></small>`,
        { count: `${speed}×` },
      )}</div>`
  }
  // Only 'custom' asks for a description, 'smart' has no strength, and 'original' shows it
  // disabled. Strength is kept as a fraction and shown in percent: 0.55 becomes 55, rounded
  // because the product isn't exact.
  const emotion = () => {
    const { emotionPreset: chosen, emotionText, emotionStrength } = wish
    return html`<div class="tiles" role="group" aria-label="情绪">${emotionPresets.map(
      ({ id, name }) =>
        html`<button type="button" aria-pressed=${id === chosen} @click=${() => set({ emotionPreset: id })}>${name}</button>`,
    )}</div>
    ${
      chosen !== 'custom'
        ? nothing
        : field(
            '情绪描述',
            html`<textarea rows="3" maxlength="200" placeholder="例如，温柔地安慰对方，结尾带着鼓励" .value=${emotionText}
              @input=${(event: Event) => set({ emotionText: (event.target as HTMLTextAreaElement).value })}></textarea>`,
          )
    }
    ${
      chosen === 'smart'
        ? nothing
        : slider({
            name: '情绪强度',
            value: Math.round(emotionStrength * 100),
            step: 5,
            disabled: chosen === 'original',
            change: percent => set({ emotionStrength: percent / 100 }),
          })
    }`
  }
  // The body is a function so that redraw can build it anew from the copy and the error.
  const dialog = vcModal(
    local ? '配音语速' : '情绪与语速',
    () =>
      html`${rate()}${local ? nothing : emotion()}${error ? html`<p class="error" role="alert">${error}</p>` : nothing}`,
    html`<button type="button" class="plain" data-vc-close>取消</button><button type="button" class="primary" @click=${apply}>应用</button>`,
    { width: '560px' },
  )
}
