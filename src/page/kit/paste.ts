import { status } from './notice.ts'

/** A field takes no more of a text than it has room for; the browser itself doesn't tell. */
function tellWhatIsCut({ target, clipboardData }: ClipboardEvent): void {
  if (!(target instanceof HTMLTextAreaElement || target instanceof HTMLInputElement) || target.maxLength < 0) return
  const { maxLength, value, selectionStart, selectionEnd } = target
  const kept = value.length - ((selectionEnd ?? 0) - (selectionStart ?? 0))
  const pasted = clipboardData?.getData('text').replaceAll('\r\n', '\n') ?? ''
  const over = kept + pasted.length - maxLength
  if (over > 0) status(`此处最多 ${maxLength} 字，粘贴的内容末尾有 ${over} 字没有放入`, 'note')
}

export const startPasting = () => addEventListener('paste', tellWhatIsCut)
