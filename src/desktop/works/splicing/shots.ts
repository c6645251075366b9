// A video of several shots: each has its narration and says what should be seen.

export interface Shot {
  text: string
  keywords: string[]
  assetId?: string
  id?: string
  subtitleText?: string
}

export function shotCount(value: unknown): number {
  const count = Number(value)
  if (!Number.isInteger(count) || count < 1 || count > 12) throw new Error('镜头数量应为 1–12')
  return count
}

export function cleanShots(shots: unknown, count: number): Shot[] {
  if (!Array.isArray(shots) || shots.length !== count) throw new Error('文案数量与镜头数量不一致')
  return shots.map(cleanShot)
}

function cleanShot({ text, keywords, subtitleText, assetId, id }: Record<string, unknown>): Shot {
  const isText = typeof text === 'string' && text.trim() && text.length <= 500
  if (!isText || !Array.isArray(keywords)) throw new Error('每个镜头需填写 1–500 字文案和画面关键词')
  if (subtitleText !== undefined && (typeof subtitleText !== 'string' || subtitleText.length > 1000))
    throw new Error('字幕文字最多 1000 字')
  const words = keywords.map(word => String(word).trim().slice(0, 40)).filter(Boolean)
  return {
    text: text.trim(),
    keywords: words.slice(0, 12),
    ...(assetId !== undefined && { assetId: String(assetId) }),
    ...(id !== undefined && { id: String(id).slice(0, 80) }),
    ...(subtitleText !== undefined && { subtitleText: subtitleText.trim() }),
  }
}

/** What a model wrote, joined or split until there are as many shots as were asked for. */
export function normalizeGeneratedShots(answer: unknown, count: number): Shot[] {
  if (!Array.isArray(answer) || !answer.length || answer.length > 100) throw new Error('模型未返回可用分镜文案')
  const shots = answer.map(cleanShot)
  while (shots.length > count) joinShortest(shots)
  while (shots.length < count) splitLongest(shots)
  return shots
}

function joinShortest(shots: Shot[]): void {
  const lengths = shots.slice(1).map(({ text }, at) => shots[at]!.text.length + 1 + text.length)
  const shortest = Math.min(...lengths)
  if (shortest > 500) throw new Error('分镜文案过长，请缩短创作要求')
  const at = lengths.indexOf(shortest)
  const [one, other] = [shots[at]!, shots[at + 1]!]
  const keywords = [...new Set([...one.keywords, ...other.keywords])].slice(0, 12)
  shots.splice(at, 2, { ...one, text: `${one.text}\n${other.text}`, keywords })
}

function splitLongest(shots: Shot[]): void {
  const at = shots.reduce((longest, { text }, i) => (text.length > shots[longest]!.text.length ? i : longest), 0)
  const shot = shots[at]!
  const letters = [...shot.text]
  const middle = letters.length / 2
  const ends = letters.flatMap((letter, i) => (/[。！？!?；;\s]/.test(letter) ? i + 1 : []))
  const near = ends.filter(end => end >= letters.length / 4 && end <= (letters.length * 3) / 4)
  const cut = near.sort((a, b) => Math.abs(a - middle) - Math.abs(b - middle))[0] ?? Math.floor(middle)
  const texts = [letters.slice(0, cut), letters.slice(cut)].map(part => part.join('').trim())
  if (!texts.every(Boolean)) throw new Error('模型返回的文案过短，无法拆分镜头')
  shots.splice(at, 1, ...texts.map(text => ({ ...shot, text })))
}
