export const UNNAMED = '未命名创作'

/** Until the user names a creation, it goes by the first sentence of its script. */
export function creationTitle({ title = '', script = '' }: { title?: string; script?: string } = {}): string {
  const given = title.trim()
  if (given && given !== UNNAMED) return given
  const [sentence = ''] = script.trim().split(/[。！？!?\n]/)
  return [...sentence].slice(0, 24).join('') || UNNAMED
}
