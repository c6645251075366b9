/*
 * Has a script written by AI in a dialog with two views, one for the request and one for the text.
 * Both work on the writer object inside the draft, which set changes and saves as the user goes.
 * generate sends the request and puts the answer into that object, whether or not the dialog is
 * still open. The script itself changes only in adopt, which also gives up the narration of the
 * old one.
 */
import { html, nothing } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { writingDurations, writingTemplates, writingTones } from '../../../../shared/creation/writing-request.ts'
import { LONGEST_SCRIPT } from '../../../../shared/narration/speech-request.ts'
import { host } from '../../../host/bridge.ts'
import { vocaretLive } from '../../../host/live.ts'
import { redraw, vcModal } from '../../../kit/dialog.ts'
import { icon } from '../../../kit/icon-runtime.ts'
import { options, select } from '../../../kit/select.ts'
import { field } from '../../../kit/ui-components.ts'
import type { WriterState } from '../../../state/types.ts'
import { choose, draft, saveSoon } from '../draft.ts'
import { affordable, cost, fee } from '../fees.ts'
import { operation } from '../making/operation.ts'
import { inputOf, uselessAttempt } from '../making/records.ts'
import { session } from '../session.ts'
import { creator, liveTasks, projectOf, whileOpen } from '../state.ts'

const newWriter = (direction: string): WriterState => ({
  direction,
  templateId: 'free',
  duration: 30,
  tone: 'natural',
  text: '',
  view: 'config',
})

/**
 * An unknown or missing id falls back to the first template, so callers needn't handle its
 * absence.
 */
const templateOf = (id?: string) => writingTemplates.find(template => template.id === id) ?? writingTemplates[0]!
/**
 * Ids are strings because a select deals in strings. Under a minute the name counts seconds, from
 * there minutes: 90 becomes 1.5 分钟.
 */
const lengths = writingDurations.map(seconds => ({
  id: String(seconds),
  name: seconds < 60 ? `${seconds} 秒` : `${seconds / 60} 分钟`,
}))

/** What a text was asked for with. */
function summary({ resultOptions, ...current }: WriterState): string {
  // resultOptions is the request the text came from. The settings beside it may have been changed
  // since, so they count only when there is no such request.
  const { templateId, duration, tone } = resultOptions ?? current
  const manner = writingTones.find(({ id }) => id === tone) ?? writingTones[0]!
  return [templateOf(templateId ?? '').name, `${duration} 秒`, manner.name].join(' · ')
}

/**
 * Has a script written. Request and text stay in the draft as they are left, so that closing the dialog loses nothing,
 * nor a text that comes later.
 */
export function openWriter(): void {
  const isOpen = whileOpen()
  const creationId = creator.creationId
  const choices = draft()
  const own = session()
  // Created in the draft on first use and then changed in place. Everything below holds this same
  // object, so replacing it would cut a running request off from the draft.
  const writer = (choices.writer ??= newWriter(choices.direction))
  // Without a text the result view would be an empty box, for instance after the user had cleared
  // it and closed the dialog.
  if (!writer.text) writer.view = 'config'
  let error = ''

  const set = (change: Partial<WriterState>) => {
    Object.assign(writer, change)
    error = ''
    saveSoon()
    redraw(dialog)
  }
  // The description is kept in the draft as well as in the writer, since newWriter starts from the
  // draft's.
  const describe = (direction: string) => {
    choices.direction = direction
    set({ direction })
  }
  const focusText = () => dialog.querySelector('textarea')?.focus()

  async function generate() {
    // The session does one thing at a time, and a dialog whose creation is no longer open must not
    // start anything.
    if (own.busy || !isOpen()) return
    const { direction, templateId, duration, tone, text } = writer
    if (!direction.trim()) {
      error = '写下这次想讲的内容，也可以先填入示例'
      redraw(dialog)
      return focusText()
    }
    // Fixed before the call and later stored as resultOptions, so the summary names what was
    // really asked for. fresh is set once a text is there.
    const request = {
      projectId: projectOf(creationId),
      creationId,
      direction,
      templateId,
      duration,
      tone,
      fresh: !!text,
    }
    const same = { creationId, direction: direction.trim(), templateId, duration, tone }
    // Looks for an earlier writing task of this creation that uselessAttempt picks out and whose
    // five inputs are all strictly equal; changing the tone alone is enough to find none. If there
    // is one, the request names it in retryOf and is always fresh.
    const useless = uselessAttempt(
      liveTasks(),
      task =>
        task.operation === 'write' &&
        Object.entries(same).every(([name, value]) => Reflect.get(inputOf(task), name) === value),
    )
    error = ''
    const work = operation({
      busy: 'write',
      pays: 'write',
      call: () => host.write(useless ? { ...request, fresh: true, retryOf: useless.id } : request),
      // Writes to the writer object, not to the dialog, so an answer that comes after closing is
      // found on the next opening.
      keep: answer => Object.assign(writer, { text: answer.text, resultOptions: request, view: 'result' }),
      failed: message => (error = message),
      otherwise: '文案创作未完成，请重试',
    })
    // Between start and await, so that the dialog shows the work as running and the old error is
    // gone.
    redraw(dialog)
    const written = await work
    // The user may have closed the dialog meanwhile; the answer is kept all the same.
    if (dialog.open) redraw(dialog)
    if (written) focusText()
    // Not waited for, and a failure is ignored, because the text is already in place.
    vocaretLive.refreshTasks().catch(() => {})
  }
  const adopt = () => {
    dialog.close()
    const script = writer.text.trim()
    const { script: previousScript } = choices
    // Taking over the same script again would needlessly drop its narration.
    if (!isOpen() || script === previousScript) return
    // A blank script isn't worth going back to: the spread of an empty string adds nothing, so
    // previousScript is left out of the change.
    choose({ script, ...(previousScript.trim() && { previousScript }) }, 'voice')
  }

  // Used in both views. Any work of the session disables it, not only writing, and so does a fee
  // that can't be paid.
  const generator = (label: string, kind: string) => {
    const busy = !!own.busy
    const content = busy ? '正在创作…' : html`${icon('sparkles')}${label}${cost(fee('SCRIPT'))}`
    return html`<button type="button" class="kx-ai-action ${kind}" aria-busy=${busy || nothing} ?disabled=${busy || !affordable('write')}
      @click=${generate}>${content}</button>`
  }
  const typed = (event: Event) => (event.target as HTMLTextAreaElement).value
  const alert = () => (error ? html`<p class="error" role="alert">${error}</p>` : nothing)

  // The pressed tile follows the template found, not the stored id, so one is marked even if that
  // id is unknown. Filling in the example replaces the description; live makes the box follow
  // although the user has typed in it.
  const request = () => {
    const { templateId, direction, duration, tone } = writer
    const template = templateOf(templateId)
    const example = html`<button type="button" class="link" @click=${() => {
      describe(template.example)
      focusText()
    }}>填入示例</button>`
    return html`<section aria-label="口播模板"><h3>口播模板</h3>
        <div class="tiles">${writingTemplates.map(
          ({ id, name }) =>
            html`<button type="button" aria-pressed=${id === template.id} @click=${() => set({ templateId: id })}>${name}</button>`,
        )}</div><small>${template.structure}</small></section>
      <div class="field"><span>创作描述<small>${example}</small></span><textarea rows="4" maxlength="1000" aria-label="创作描述"
        placeholder=${template.example} .value=${live(direction)} @input=${(event: Event) => describe(typed(event))}></textarea></div>
      <div class="pairs">
        ${field(
          '预计时长',
          select(
            html`<select aria-label="预计时长" @change=${(event: Event) =>
              set({
                duration: Number((event.target as HTMLSelectElement).value),
              })}>${options(lengths, String(duration))}</select>`,
          ),
        )}
        ${field(
          '表达风格',
          select(
            html`<select aria-label="表达风格" @change=${(event: Event) =>
              set({ tone: (event.target as HTMLSelectElement).value })}>${options(writingTones, tone)}</select>`,
          ),
        )}</div>${alert()}`
  }
  // Edits go straight into the writer's text. The estimate is four characters a second without the
  // speech rate, so 90 characters read 23 seconds.
  const result = () => html`<p>${summary(writer)}</p>
    ${field(
      '文案预览',
      html`<textarea class="script" rows="12" maxlength=${LONGEST_SCRIPT} aria-label="文案预览" .value=${live(writer.text)}
        @input=${(event: Event) => set({ text: typed(event) })}></textarea>`,
      { count: `${writer.text.length} 字 · 约 ${Math.ceil(writer.text.length / 4)} 秒` },
    )}${alert()}`

  // Body and buttons are both functions, as redraw must switch them together when the view
  // changes. The fieldset locks all inputs while work runs, so the request can't drift from what
  // was sent.
  const dialog = vcModal(
    'AI 写文案',
    () => html`<fieldset ?disabled=${!!own.busy}>${writer.view === 'result' ? result() : request()}</fieldset>`,
    () =>
      writer.view === 'result'
        ? html`<button type="button" class="plain" ?disabled=${!!own.busy} @click=${() => set({ view: 'config' })}>修改要求</button>
            <span class="end"></span>${generator('重新生成', '')}<button type="button" class="primary"
              ?disabled=${!writer.text.trim() || !!own.busy} @click=${adopt}>采用文案</button>`
        : html`${
            writer.text
              ? html`<button type="button" class="plain" ?disabled=${!!own.busy} @click=${() => set({ view: 'result' })}>查看文案</button>`
              : html`<button type="button" class="plain" data-vc-close>取消</button>`
          }${generator('生成文案', 'primary')}`,
    { width: '640px' },
  )
  focusText()
}
