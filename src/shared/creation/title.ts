export const UNNAMED = '未命名创作'

const LETTERS = '\\da-z０-９零一二两三四五六七八九十百千万亿点'
const SIGNS = '¥￥$€%.,:~～+/-'
const TORN = new RegExp(`[，、；：\\s]*[${LETTERS}${SIGNS}]+$`, 'iu')
const GOES_ON = new RegExp(`^(?:%|[${SIGNS}]*[${LETTERS}])`, 'iu')
const LACKS_ITS_UNIT = /\d\|\p{L}/u // 打5|折

/** The beginning of a text as a title, which ends within no amount and no Latin word: 只要5999元 never becomes 只要599. */
export function beginningOf(text: string, most: number): string {
  const start = [...text].slice(0, most).join('')
  const rest = text.slice(start.length)
  const isTorn = GOES_ON.test(rest) || LACKS_ITS_UNIT.test(`${start.slice(-1)}|${rest}`)
  return isTorn ? start.replace(TORN, '') || start : start
}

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
  return beginningOf(sentence, 24) || subject || UNNAMED
}
