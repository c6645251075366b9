import { html } from 'lit-html'
import { kestoErrors } from '../../shared/errors/error-texts.ts'
import { host } from '../host/bridge.ts'
import { vcModal } from '../kit/dialog.ts'
import { icon } from '../kit/icon-runtime.ts'
import { status } from '../kit/notice.ts'
import type { Work } from '../state/types.ts'

// A finished video leaves the application: as a file, or with all that belongs to it.

/** Runs an export. The user may think better of it, which is no failure; a failure is told. */
async function exported(answer: Promise<{ saved: boolean }>, message = ''): Promise<void> {
  try {
    const { saved } = await answer
    if (saved && message) status(message, 'done')
  } catch (error) {
    status(kestoErrors.message(error) || '导出未完成，请重试')
  }
}

export const exportVideo = ({ outputId }: Work) => exported(host.exportMedia(outputId!), '视频已导出')

export const exportSound = (outputId: string, name: string) => exported(host.exportMedia(outputId, name), '配音已导出')

export const exportBundle = ({ id, title }: Work) =>
  exported(host.exportBundle({ taskId: id, title }), '成片、封面、字幕和检查报告已导出')

const PARTS = { cover: '封面', srt: 'SRT 字幕', vtt: 'VTT 字幕', report: '检查报告' }

export function showExportPicker({ outputId, artifacts = {} }: Work): void {
  const parts = Object.entries(PARTS).map(([kind, name]) => [kind, name, artifacts[kind]])
  const cards = [['video', '成片', outputId], ...parts].filter(([, , media]) => media)
  vcModal(
    '单独导出',
    html`<div class="settings">${cards.map(
      ([kind, name, media]) => html`<button type="button" class="setting" data-kind=${kind}
        @click=${() => exported(host.exportMedia(media!))}>${icon('download')}<span>${name}</span></button>`,
    )}</div>`,
  )
}
