// Numbers as people say them, written so that a glance is enough: 一万五 is 1.5万, 二十分钟 is 20分钟.

const DIGITS = '零一二三四五六七八九'
const PLACES: Record<string, number> = { 十: 10, 百: 100, 千: 1000, 万: 10_000 }

/** What a numeral is worth; nothing for 七八 and for years that are said digit by digit. */
function worthOf(numeral: string): number | undefined {
  let [whole, part, digit, last] = [0, 0, 0, 1]
  for (const char of numeral.replace(/^十/, '一十').replaceAll('两', '二')) {
    const place = PLACES[char]
    if (char === '零') last = 10
    else if (!place) {
      if (digit) return undefined
      digit = DIGITS.indexOf(char)
    } else {
      if (place === 10_000) whole = (part + digit) * place
      part = place === 10_000 ? 0 : part + digit * place
      digit = 0
      last = place
    }
  }
  return whole + part + digit * (last > 10 ? last / 10 : 1) // 两百八 is 280
}

export const UNIT =
  '(?:%|％|℃|°C|块钱?|元|秒|分钟|小时|天|周|个月?|年|岁|倍|折|次|斤|克|米|公里|平米?|升|毫升|勺|瓣|根|片|杯|碗|遍|种|张|条|步|件|度|号|GB|TB|MB|mAh|W|Hz|kg|cm|mm)'
const COUNTED = new RegExp(`^${UNIT}`)

/** One of something stays 一个, and what counts nothing stays a word. */
export const withFigures = (text: string): string =>
  text.replace(/[一二两三四五六七八九十][零一二两三四五六七八九十百千万]*/g, (numeral, at: number) => {
    const rest = text.slice(at + numeral.length)
    const isAmount = /.[千万]/.test(numeral) || (/.[十百]|十./.test(numeral) && !/^\p{Script=Han}/u.test(rest))
    const value = text[at - 1] === '第' || !(isAmount || COUNTED.test(rest)) ? 0 : (worthOf(numeral) ?? 0)
    if (value < 2) return numeral
    return value < 10_000 || value % 1000 ? String(value) : `${value / 10_000}万`
  })
