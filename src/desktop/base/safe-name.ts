const DEVICE = /^(con|prn|aux|nul|com[1-9]|lpt[1-9])(\.|$)/i
/** A point in front would hide the file, one behind gets lost. */
const bare = (name: string) => name.replace(/^[. ]+|[. ]+$/g, '').trim()

/** A file name made of a title, which every file system takes. `budget` is its length in bytes. */
export function safeName(
  title: string,
  extension: string,
  { suffix = '', budget = 240, otherwise = '作品' } = {},
): string {
  const clean = title.normalize('NFC').replace(/[\p{Cc}\p{Cf}\p{Cs}<>:"/\\|?*]/gu, '_')
  const base = bare(clean) || otherwise
  const letters = [...(DEVICE.test(base) ? `_${base}` : base)]
  while (Buffer.byteLength(letters.join('') + suffix + extension) > budget) letters.pop()
  const name = bare(letters.join(''))
  if (!name) throw new Error('工程路径过长，无法命名作品文件')
  return name + suffix + extension
}
