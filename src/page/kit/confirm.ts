import { html, nothing } from 'lit-html'
import { vcModal } from './dialog.ts'

export interface ConfirmOptions {
  title?: string
  subject?: string // what it is about, by its name
  message?: string
  detail?: string
  type?: string // 'warning' and 'error' warn by the colour of the answers
  buttons?: string[]
  cancelId?: number
}

let last: Promise<unknown> = Promise.resolve()

/** Asks a question; questions asked meanwhile wait for their turn. Closing the dialog counts as cancelling. */
export function kestoConfirm(options?: ConfirmOptions | null): Promise<{ response: number }> {
  const answer = last.then(() => ask(options ?? {}))
  last = answer.catch(() => {}) // a question that can't be asked must not keep the others waiting
  return answer
}

/** For a dialog that is closed before what was written in it is applied; `title` is the question. */
export async function mayDiscard(title: string): Promise<boolean> {
  const message = '修改尚未应用，关闭后不会保留。'
  const { response } = await kestoConfirm({ title, message, buttons: ['继续编辑', '放弃修改'], type: 'warning' })
  return response === 1
}

function ask({ title, subject, message = '', detail = '', type, buttons = [], cancelId = 0 }: ConfirmOptions) {
  const answers = buttons.length ? buttons : ['确定']
  const cancel = answers[cancelId] === undefined ? 0 : cancelId
  const kind = type === 'warning' || type === 'error' ? 'danger' : 'primary'
  return new Promise<{ response: number }>(resolve => {
    let response = cancel
    const dialog = vcModal(
      title || '请确认',
      html`${subject ? html`<h3>${subject}</h3>` : nothing}<p class="lines" id="app-confirm-message">${message}</p>${detail ? html`<small>${detail}</small>` : nothing}`,
      html`${answers.map(
        (
          text,
          index,
        ) => html`<button type="button" id="app-confirm-button-${index}" class=${index === cancel && answers.length > 1 ? 'plain' : kind}
          @click=${() => {
            response = index
            dialog.close()
          }}>${text}</button>`,
      )}`,
      {
        id: 'app-confirm-dialog',
        titleId: 'app-confirm-title',
        describedBy: 'app-confirm-message',
        closeId: 'app-confirm-close',
        closeLabel: '关闭确认弹窗',
        closed: () => resolve({ response }),
      },
    )
  })
}
