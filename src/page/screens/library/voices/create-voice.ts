import { html, nothing } from 'lit-html'
import { kestoErrors } from '../../../../shared/errors/error-texts.ts'
import { vc } from '../../../frame/product.ts'
import { render } from '../../../frame/render.ts'
import { kesto } from '../../../host/adapter.ts'
import { redraw, vcModal } from '../../../kit/dialog.ts'
import { fileZone } from '../../../kit/file-zone.ts'
import { status } from '../../../kit/notice.ts'
import { field } from '../../../kit/ui-components.ts'
import { library } from '../tab.ts'

const LONGEST_NAME = 40
const HINT = '支持 WAV、MP3、M4A、AAC、FLAC、OGG；参考人声 5–30 秒，最大25MB。请使用清晰的单人人声，无背景音乐。'

/** What was typed stays for the next opening, until a voice was made of it. */
let name = ''

/** Makes a voice of the user's own from a recording. */
export function openVoiceCreation(dropped?: File): void {
  let file = dropped
  let error = ''
  let busy = false

  const create = async (event: Event) => {
    event.preventDefault()
    if (busy) return
    error = file ? '' : '请拖入或选择参考录音'
    busy = !error
    redraw(dialog)
    if (!busy) return
    try {
      const id = await kesto.createVoice(name, file)
      if (!id) return
      name = ''
      vc.voice = id
      library.pages.voices = 0
      dialog.close()
      render()
      status('参考音色已保存', 'done')
    } catch (problem) {
      error = kestoErrors.message(problem)
    } finally {
      busy = false
      redraw(dialog)
    }
  }
  const dialog = vcModal(
    '创建我的音色',
    () => html`<form id="voice-create" @submit=${create}>
        ${field(
          '音色名称',
          html`<input id="user-voice-name" maxlength=${LONGEST_NAME} required placeholder="例如：我的日常旁白" .value=${name}
            ?disabled=${busy} @input=${(event: Event) => {
              name = (event.target as HTMLInputElement).value
            }}>`,
        )}
        ${fileZone({
          label: '拖入参考录音',
          held: file?.name,
          icon: 'mic',
          accept: 'audio/*',
          disabled: busy,
          take([chosen]) {
            file = chosen
            error = ''
            redraw(dialog)
          },
        })}
      </form>
      <small>使用本人或已授权的 5–30 秒清晰录音。创建后可试听，并用于口播配音。</small>
      <p id="voice-create-error" class=${busy ? nothing : 'error'} role="status">${busy ? '正在整理参考人声…' : error}</p>`,
    () => html`<button type="button" class="plain" data-vc-close>取消</button><button class="primary" form="voice-create"
      data-hint=${HINT} ?disabled=${busy} aria-busy=${busy || nothing}>创建音色</button>`,
    { id: 'voice-create-dialog' },
  )
  dialog.querySelector<HTMLInputElement>('#user-voice-name')!.focus()
}
