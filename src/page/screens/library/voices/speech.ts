/*
 * Opens the dialog that speaks a typed text and lists earlier narrations below the form. What is
 * typed goes into a module-wide `form`, so it outlasts the dialog until `forgetSpeech` resets it.
 * Generating runs through `work`, which the list shares, so speaking, resuming and deleting lock
 * one another's buttons. While the dialog is open its redraw is registered with the task
 * listeners, and closing takes it out again.
 */
import { html, nothing } from 'lit-html'
import type { HostFailure } from '../../../../shared/contract.ts'
import { LONGEST_SCRIPT } from '../../../../shared/narration/speech-request.ts'
import { failureTakers } from '../../../frame/run.ts'
import { readAccount } from '../../../host/account.ts'
import { host } from '../../../host/bridge.ts'
import { liveListeners } from '../../../host/live.ts'
import { redraw, vcModal } from '../../../kit/dialog.ts'
import { icon } from '../../../kit/icon-runtime.ts'
import { status } from '../../../kit/notice.ts'
import { options, select } from '../../../kit/select.ts'
import { field } from '../../../kit/ui-components.ts'
import { working } from '../../../kit/working.ts'
import { shell } from '../../../state/shell-state.ts'
import { vocaretLocal } from '../../../state/store.ts'
import { speechFee } from '../../creator/fees.ts'
import { narrationList } from './narrations.ts'

const fresh = () => ({ name: '我的配音', voice: '', text: '' })

/** Stays as it was typed while the page lives. */
const form = fresh()

/**
 * Writes the fresh values into the existing object, because `form` is a constant that the dialog's
 * handlers hold on to.
 */
export const forgetSpeech = (): void => void Object.assign(form, fresh())

/** Speaks a text with any voice, without a creation around it. */
export function openSpeech(): void {
  const { voices } = vocaretLocal.state
  if (!voices.length) throw new Error('音色暂时不可用，请稍后刷新')
  // The remembered voice may have been deleted since, and a fresh form has none that matches; the
  // first voice then takes its place.
  if (!voices.some(({ id }) => id === form.voice)) form.voice = voices[0]!.id
  let told = ''
  const work = working(() => dialog, {
    // Offers the failure to the application's takers, and `some` stops at the first that accepts
    // it. The answer is false either way, so this dialog's runner does not count the failure as
    // taken.
    takes(failure) {
      failureTakers.some(takes => takes(failure as HostFailure)) // such as the way to more credits
      return false
    },
  })

  const speak = async (event: Event) => {
    event.preventDefault()
    const { name, voice: voiceId, text } = form
    // A press is the user's word: what came to nothing the last time is tried again.
    const way = { segmentation: 'semantic-v1', pronunciationVersion: 1, alone: true, retryAnalysis: true } as const
    // Set before the job starts, so that a redraw during it already shows the progress.
    told = '正在生成配音…'
    // The name is checked inside the job, so that a missing one is reported in the same way as a
    // failure of the host.
    const isMade = await work.run(async () => {
      if (!name.trim()) throw new Error('请填写配音名称')
      await host.speech({ text, voiceId, projectId: shell.projectId, name, ...way })
      if (!dialog.open) status('配音已生成并保存', 'done')
    })
    // Emptied when nothing was made, so the progress text does not linger. An error outranks this
    // text in the status line anyway.
    told = isMade ? '配音已保存，可在下方播放。' : ''
    work.show()
    // Read again after either outcome. Nobody waits for it, and its own failure is swallowed
    // because it says nothing about the narration.
    readAccount().catch(() => {})
  }
  const dialog = vcModal(
    '生成配音',
    () => html`<form id="speech" novalidate @submit=${speak}>
        ${field(
          '配音名称',
          html`<input id="sound-name" maxlength="80" required .value=${form.name} ?disabled=${!!work.now} @input=${(
            event: Event,
          ) => {
            form.name = (event.target as HTMLInputElement).value
          }}>`,
        )}
        ${field(
          '配音音色',
          select(
            html`<select id="voice-select" ?disabled=${!!work.now} @change=${(event: Event) => {
              form.voice = (event.target as HTMLSelectElement).value
            }}>${options(voices, form.voice)}</select>`,
          ),
        )}
        ${field(
          '配音文案',
          html`<textarea id="speech-text" rows="4" maxlength=${LONGEST_SCRIPT} required placeholder="输入要朗读的文案" .value=${form.text}
            ?disabled=${!!work.now} @input=${(event: Event) => {
              form.text = (event.target as HTMLTextAreaElement).value
              redraw(dialog)
            }}></textarea>`,
          { count: `${form.text.length}/${LONGEST_SCRIPT}` },
        )}
      </form>
      <p id="speech-result-status" class=${work.error ? 'error' : nothing} role="status">${work.error || told}</p>
      ${narrationList(work)}`,
    () => html`<button type="button" class="plain" data-vc-close>关闭</button><button class="primary kx-ai-action" id="speech-generate"
      form="speech" ?disabled=${!!work.now} aria-busy=${!!work.now || nothing}>${icon('mic')}生成配音<span class="cost">· ${speechFee(
        {
          script: form.text,
          durationFactor: 1,
        },
      )}</span></button>`,
    {
      id: 'speech-dialog',
      width: '560px',
      // Must remove the very function that is pushed below. For one that is not in the list
      // `indexOf` gives -1, and `splice(-1, 1)` would take out the last listener, which may be
      // somebody else's.
      closed: () => liveListeners.tasks.splice(liveListeners.tasks.indexOf(work.show), 1),
    },
  )
  // Lets a change of the tasks redraw the dialog, and with it the list of narrations.
  liveListeners.tasks.push(work.show)
}
