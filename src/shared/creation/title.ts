export const UNNAMED = '未命名创作'

interface Named {
  title?: string
  script?: string
  subject?: string
}

/** Until the user names a creation, it goes by the first sentence of its script, and before that by its subject. */
export function creationTitle({ title = '', script = '', subject = '' }: Named = {}): string {
  const given = title.trim()
  if (given && given !== UNNAMED) return given
  const [sentence = ''] = script.trim().split(/[。！？!?\n]/)
  return [...sentence].slice(0, 24).join('') || subject || UNNAMED
}
