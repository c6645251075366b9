export const UNNAMED = '未命名创作'

/** Tells the videos of a batch apart in the user's own lists; those who watch them read the title without it. */
export const numbered = (title: string, place: number): string => `${title} · ${place}`
export const withoutNumber = (title: string): string => title.replace(/ · \d+$/, '')

/** Until the user names a creation, it goes by the first sentence of its script. */
export function creationTitle({ title = '', script = '' }: { title?: string; script?: string } = {}): string {
  const given = title.trim()
  if (given && given !== UNNAMED) return given
  const [sentence = ''] = script.trim().split(/[。！？!?\n]/)
  return [...sentence].slice(0, 24).join('') || UNNAMED
}
