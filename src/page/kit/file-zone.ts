import { html, type TemplateResult } from 'lit-html'
import { data } from './html.ts'
import { type IconName, icon } from './icon-runtime.ts'

// Where files are brought in: dropped, or chosen after a press.

export interface Wanted {
  /** As a file field has it: endings, kinds such as video/*, types. Empty takes everything. */
  accept: string
  several?: boolean
}

function accepts(types: string, { name, type }: Pick<File, 'name' | 'type'>): boolean {
  const entries = types.split(',').map(entry => entry.trim().toLowerCase())
  return entries.some(entry => {
    if (!entry) return entries.length === 1
    if (entry.startsWith('.')) return name.toLowerCase().endsWith(entry)
    return entry.endsWith('/*') ? type.startsWith(entry.slice(0, -1)) : type === entry
  })
}

/** What is wrong with files that were dropped; nothing when they are wanted. */
export function refusalOf(files: Pick<File, 'name' | 'type'>[], { accept, several }: Wanted): string {
  if (files.length > 1 && !several) return '请一次选择一个文件'
  return files.every(file => accepts(accept, file)) ? '' : '文件格式不支持，请重新选择'
}

export const holdsFiles = ({ dataTransfer }: DragEvent) => !!dataTransfer?.types.includes('Files')

/** What is let go beside every zone must not open in place of the page. */
export function keepFilesOut() {
  const refuse = (event: DragEvent) => {
    const opens = holdsFiles(event) || event.dataTransfer?.types.includes('text/uri-list')
    if (event.defaultPrevented || !opens) return
    event.preventDefault()
    event.dataTransfer!.dropEffect = 'none'
  }
  addEventListener('dragover', refuse)
  addEventListener('drop', refuse)
}

interface FileZoneOptions extends Wanted {
  label: string
  icon: IconName
  /** The name of the file that it holds. */
  held?: string
  data?: DOMStringMap
  disabled?: boolean
  take: (files: File[]) => unknown
}

export function fileZone(options: FileZoneOptions): TemplateResult {
  const { label, icon: picture, held, data: marks, accept, several = false, disabled = false, take } = options
  const part = (event: Event, selector: string) =>
    (event.currentTarget as HTMLElement).closest('.drop-zone')!.querySelector<HTMLInputElement>(selector)!
  const over = (event: DragEvent) => {
    if (!holdsFiles(event)) return
    event.preventDefault()
    event.dataTransfer!.dropEffect = disabled ? 'none' : 'copy'
    const zone = event.currentTarget as HTMLElement
    const left = event.type === 'dragleave' && !zone.contains(event.relatedTarget as Node | null)
    zone.classList.toggle('is-over', !disabled && !left)
  }
  const drop = (event: DragEvent) => {
    event.preventDefault()
    event.stopPropagation()
    ;(event.currentTarget as HTMLElement).classList.remove('is-over')
    const files = [...(event.dataTransfer?.files ?? [])]
    if (disabled || !files.length) return
    const refusal = refusalOf(files, options)
    part(event, '.error').textContent = refusal
    if (!refusal) take(files)
  }
  const chosen = (event: Event) => {
    const input = event.currentTarget as HTMLInputElement
    const files = [...input.files!]
    input.value = '' // so that the same file can be chosen again
    part(event, '.error').textContent = ''
    if (files.length) take(files)
  }
  const open = (event: Event) => {
    const input = part(event, 'input')
    if (event.target !== input) input.click() // a disabled one stays closed
  }
  return html`<div class="drop-zone" @click=${open} @dragenter=${over} @dragover=${over} @dragleave=${over} @drop=${drop}>
    ${icon(picture)}<h2>${held || label}</h2>
    <button type="button" ?disabled=${disabled} aria-label="${label}，或选择文件">${held ? '拖入替换，或点击选择' : '或点击选择文件'}</button>
    <p class="error" role="alert"></p>
    <input type="file" accept=${accept} ?multiple=${several} ?disabled=${disabled} hidden ${data(marks)} @change=${chosen}></div>`
}
