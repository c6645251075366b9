/** A text as it compares with another one, whatever an editor did to its blanks and lines. */
export const flatText = (text: string): string =>
  text
    .replace(/[\u200b\ufeff]/g, '')
    .replace(/\s+/g, ' ')
    .trim()
