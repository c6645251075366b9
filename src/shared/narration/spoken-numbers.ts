// How numbers and signs are read aloud in Chinese.

const digits = [...'零一二三四五六七八九']
const measures = /^[个只位条件次种天张本块元倍步点台份页句遍家杯小分周岁]/u
export const signs: Record<string, string> = {
  '℃': '摄氏度',
  '+': '加',
  '=': '等于',
  '&': '和',
  '×': '乘',
  '÷': '除以',
  '°': '度',
  '～': '到',
}
/** A number at the start of a text: its whole part, its decimals, a percent sign. */
export const NUMBER = /^(\d{1,3}(?:,\d{3})+(?!\d)|\d+)(\.\d+)?(%)?/

/** What each digit of a whole number is spoken as: 2024 is 两千, 零, 二十, 四. */
function wholeNumber(text: string): string[] {
  if (text.length > 12 || (text.length > 1 && text[0] === '0')) return [...text].map(d => digits[Number(d)]!)
  const last = text.length - 1
  let zero = false
  let spoken = false
  return [...text].map((d, i) => {
    const place = last - i
    const unit = ['', '十', '百', '千'][place % 4]!
    const closesGroup = place % 4 === 0 && place > 0 && /[1-9]/.test(text.slice(Math.max(0, i - 3), i + 1))
    const group = !closesGroup ? '' : place === 4 ? '万' : '亿'
    if (d === '0') {
      zero = true
      return (last === 0 ? '零' : '') + group
    }
    const pair = d === '2' && (/[百千]/.test(unit) || (i === 0 && group))
    const digit = pair ? '两' : d === '1' && unit === '十' && !spoken ? '' : digits[Number(d)]!
    const said = (zero && spoken ? '零' : '') + digit + unit + group
    zero = false
    spoken = true
    return said
  })
}

/** A number that NUMBER has taken apart, for each of its digits what is said; `after` is what follows it. */
export function sayNumber(whole: string, part: string, percent: boolean, after: string): string[] {
  const oneByOne = !part && ((whole.length === 4 && after.startsWith('年')) || /^1[3-9]\d{9}$/.test(whole))
  const say = oneByOne ? [...whole].map(d => digits[Number(d)]!) : wholeNumber(whole.replaceAll(',', ''))
  for (let i = 0; i < whole.length; i++) if (whole[i] === ',') say.splice(i, 0, '')
  if (whole === '2' && !part && measures.test(after)) return ['两']
  if (part) say.push('点', ...[...part.slice(1)].map(d => digits[Number(d)]!))
  return percent ? [`百分之${say.join('')}`] : say
}

/** Letters and digits as wide as Chinese characters become plain ones. */
export const narrow = (c: string) => (/[０-９Ａ-Ｚａ-ｚ％]/.test(c) ? String.fromCharCode(c.charCodeAt(0) - 0xfee0) : c)
