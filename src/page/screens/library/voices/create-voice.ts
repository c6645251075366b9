/*
 * Opens a dialog that takes a name and a recording and has the host make a voice of them. The name
 * lives in the module and outlasts the dialog, while the file belongs to one opening. Submitting
 * goes through the `work` runner, whose `now` locks the inputs and whose `error` appears below the
 * form.
 */
import { html, nothing } from 'lit-html'
import { LONGEST_NAME } from '../../../../shared/library/library.ts'
import { vc } from '../../../frame/product.ts'
import { render } from '../../../frame/render.ts'
import { kesto } from '../../../host/adapter.ts'
import { vcModal } from '../../../kit/dialog.ts'
import { fileZone } from '../../../kit/file-zone.ts'
import { status } from '../../../kit/notice.ts'
import { field } from '../../../kit/ui-components.ts'
import { working } from '../../../kit/working.ts'
import { library } from '../tab.ts'

const HINT = '支持 WAV、MP3、M4A、AAC、FLAC、OGG；参考人声 5–30 秒，最大25MB。请使用清晰的单人人声，无背景音乐。'

/** What was typed stays for the next opening, until a voice was made of it. */
let name = ''

/** Makes a voice of the user's own from a recording. */
export function openVoiceCreation(made: () => void, dropped?: File): void {
  let file = dropped
  // `dialog` is declared further down, so this arrow must not be called before the dialog exists.
  const work = working(() => dialog)

  const create = (event: Event) => {
    // Without this the browser would submit the form itself and leave the page.
    event.preventDefault()
    return work.run(async () => {
      if (!file) throw new Error('请拖入或选择参考录音')
      const id = await kesto.createVoice(name, file)
      // Without an id the dialog stays open, and name and file are kept.
      if (!id) return
      name = ''
      vc.voice = id
      library.pages.voices = 0
      // The callback runs before `render`, so what it changes, such as the search text of the
      // voices tab, already counts in that render.
      made()
      dialog.close()
      render()
      status('参考音色已保存', 'done')
    })
  }
  const dialog = vcModal(
    '创建我的音色',
    () => html`<form id="voice-create" novalidate @submit=${create}>
        ${field(
          '音色名称',
          html`<input id="user-voice-name" maxlength=${LONGEST_NAME} required placeholder="例如：我的日常旁白" .value=${name}
            ?disabled=${!!work.now} @input=${(event: Event) => {
              name = (event.target as HTMLInputElement).value
            }}>`,
        )}
        ${fileZone({
          label: '拖入参考录音',
          held: file?.name,
          icon: 'mic',
          accept: 'audio/*',
          disabled: !!work.now,
          take([chosen]) {
            file = chosen
            work.error = ''
            work.show()
          },
        })}
      </form>
      <small>使用本人或已授权的 5–30 秒清晰录音。创建后可试听，并用于口播配音。</small>
      <p id="voice-create-error" class=${work.now ? nothing : 'error'} role="status">${work.now ? '正在整理参考人声…' : work.error}</p>`,
    () => html`<button type="button" class="plain" data-vc-close>取消</button><button class="primary" form="voice-create"
      data-hint=${HINT} ?disabled=${!!work.now} aria-busy=${!!work.now || nothing}>创建音色</button>`,
    { id: 'voice-create-dialog' },
  )
  dialog.querySelector<HTMLInputElement>('#user-voice-name')!.focus()
}
