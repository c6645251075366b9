// Subtitles have no marks. Where one ends its sentence, the script says with which.

const lettersOf = (text: string): string => text.replace(/[^\p{L}\p{N}。！？!?]/gu, '')

/** The mark with which each subtitle ends a sentence of the script; nothing within one. What the user wrote ends one. */
export function sentenceMarks(subtitles: readonly { text: string }[], script: string): string[] {
  const spoken = `${lettersOf(script)}。`
  let from = 0
  return subtitles.map(({ text }) => {
    const letters = lettersOf(text)
    const at = spoken.indexOf(letters, from)
    if (at < 0) return '。'
    from = at + letters.length
    return /[。！？!?]/.exec(spoken[from]!)?.[0] ?? ''
  })
}
