// What an idea asks for, and what it already tells.

/** Wishes for the making of a video say nothing about its subject. */
const WISH =
  /^(不要|不编|不|别|用|以|像|适合|面向|针对|风格|语气|字数|时长|要求|让|邀请|结尾|开头|突出|控制|大约|大概|约)|口播|文案|视频|脚本|语气|风格|观众|分钟|[0-9一二三四五六十]+[字秒]/

const LEAD =
  /^(请|麻烦)?你?((帮我|帮忙|给我|我想|我要|想要?)?(写|做|来|拍|录|生成)(一?[段篇条个期支])?|(给|为|向|和|对)[^，。,]{1,10}?(?=讲|介绍|分享|聊|说))?(关于|有关|介绍|分享|讲讲|讲解|讲|聊聊|聊|说说|说|科普|推荐)*(一下|一款|一个|一种)?/
const TAIL = /(的?(口播|文案|视频|脚本|内容|故事))+$/

const clauses = (idea: string) => idea.split(/[，。；！？,.;!?\n]+/).map(clause => clause.trim())
const plain = (clause: string) => clause.replace(LEAD, '').replace(TAIL, '').trim()

const LONGEST = 18

/** A phrase that fits behind "说到". */
export function topicOf(idea: string): string {
  const all = clauses(idea)
  // "写一条关于……的视频" names the subject; else it is the first clause that tells something.
  const named = all.filter(clause => plain(clause) !== clause)
  const phrases = [...named, ...all.filter(clause => !WISH.test(clause)), ...all].map(plain)
  const topic = phrases.find(phrase => phrase.length > 1 && phrase.length <= LONGEST)
  return (
    topic ??
    phrases
      .find(phrase => phrase.length > 1)
      ?.split('的')
      .at(-1)
      ?.slice(-LONGEST) ??
    '这件事'
  )
}

/** What somebody has told about their subject, as sentences. */
export const factsIn = (idea: string): string[] =>
  clauses(idea)
    .filter(clause => clause.length >= 5 && clause.length <= 40 && !WISH.test(clause) && plain(clause) === clause)
    .filter(clause => clause !== topicOf(idea))
    .slice(0, 4)
    .map(clause => `${clause}。`)

const COUNTS = ['两', '三', '四', '五']

/** How many things an idea asks for: "三个方法". */
export function countIn(idea: string): number | undefined {
  const [, count = ''] = /([两三四五2345])[个种条招点件步]/.exec(idea) ?? []
  return COUNTS.includes(count) ? COUNTS.indexOf(count) + 2 : Number(count) || undefined
}
