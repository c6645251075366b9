/** The text that is sent to a speech service. What the user reads keeps the script's own spelling. */
export const spokenText = (text: string, version?: number): string =>
  version === 1 ? text.replace(/\b(iPhone\s+)Duo\b/gi, '$1杜欧') : text
