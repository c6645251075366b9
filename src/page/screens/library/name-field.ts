import { html, type TemplateResult } from 'lit-html'
import { LONGEST_NAME } from '../../../shared/library/library.ts'
import { icon } from '../../kit/icon-runtime.ts'
import { endedByKey, takenByLeaving } from '../../kit/name-in-place.ts'

// The name in the head of a dialog, which can be changed there.

export interface NameField {
  view(disabled?: boolean): TemplateResult
  /** What stands in the field; undefined while the name is only shown. */
  typed(): string | undefined
}

interface NameFieldOptions {
  name: () => string
  /** Takes the name that was typed, or refuses it by answering false. */
  rename: (name: string) => unknown
  redraw: () => void
}

export function nameField({ name, rename, redraw }: NameFieldOptions): NameField {
  let field: HTMLInputElement | undefined
  let editing = false
  const end = () => {
    editing = false
    field = undefined
    redraw()
  }
  const begin = (event: Event) => {
    const head = (event.currentTarget as HTMLElement).closest('header')!
    editing = true
    redraw()
    field = head.querySelector('input')!
    field.focus()
    field.select()
  }
  const confirm = () => {
    if (editing && rename(field!.value.trim()) !== false) end()
  }
  const keys = endedByKey(keep => (keep ? confirm() : end()))
  const leave = takenByLeaving('.named', confirm)
  return {
    typed: () => field?.value.trim(),
    view: (disabled = false) =>
      editing
        ? html`<div class="line named" @focusout=${leave}><input maxlength=${LONGEST_NAME} aria-label="形象名称" value=${name()} @keydown=${keys}>
          <button type="button" class="plain icon-only" aria-label="确认名称" title="确认名称" @click=${confirm}>${icon('check')}</button>
          <button type="button" class="plain icon-only" aria-label="取消修改名称" title="取消修改名称" @click=${end}>${icon('x')}</button></div>`
        : html`<div class="line named"><span class="cut">${name()}</span><button type="button" class="plain icon-only" aria-label="编辑形象名称"
          title="编辑形象名称" ?disabled=${disabled} @click=${begin}>${icon('pencil')}</button></div>`,
  }
}
