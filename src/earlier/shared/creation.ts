// The shots of a video that is put together from clips. Each is a passage of the narration with words for its picture.

export interface Shot {
  text: string
  keywords: string[]
  assetId?: string // the material that was chosen for it
  id?: string
  subtitleText?: string // where it differs from the narration
}

const LONGEST = 500
const MOST_KEYWORDS = 12

export function shotCount(value: unknown): number {
  const count = Number(value)
  if (!Number.isInteger(count) || count < 1 || count > 12) throw new Error('镜头数量应为 1–12')
  return count
}

export function cleanShots(shots: unknown, count: unknown): Shot[] {
  if (!Array.isArray(shots) || shots.length !== shotCount(count)) throw new Error('文案数量与镜头数量不一致')
  return shots.map(cleanShot)
}

function cleanShot(shot: unknown): Shot {
  const { text, keywords, assetId, id, subtitleText }: Record<string, unknown> = { ...Object(shot) }
  if (typeof text !== 'string' || !text.trim() || text.length > LONGEST || !Array.isArray(keywords))
    throw new Error('每个镜头需填写 1–500 字文案和画面关键词')
  if (subtitleText !== undefined && (typeof subtitleText !== 'string' || subtitleText.length > 1000))
    throw new Error('字幕文字最多 1000 字')
  const words = keywords.map(keyword => String(keyword).trim().slice(0, 40)).filter(Boolean)
  return {
    text: text.trim(),
    keywords: words.slice(0, MOST_KEYWORDS),
    ...(assetId ? { assetId: String(assetId) } : {}),
    ...(id ? { id: String(id).slice(0, 80) } : {}),
    ...(subtitleText !== undefined && { subtitleText: subtitleText.trim() }),
  }
}

/** Makes exactly so many shots of those that a language model wrote, by joining short ones or dividing long ones. */
export function normalizeGeneratedShots(value: unknown, count: unknown): Shot[] {
  const wanted = shotCount(count)
  if (!Array.isArray(value) || !value.length || value.length > 100) throw new Error('模型未返回可用分镜文案')
  const shots = value.map((shot: Partial<Shot> | null) =>
    cleanShot({ ...shot, keywords: Array.isArray(shot?.keywords) ? shot.keywords : [] }),
  )
  while (shots.length > wanted) joinShortest(shots)
  while (shots.length < wanted) divideLongest(shots)
  return cleanShots(shots, wanted)
}

function joinShortest(shots: Shot[]): void {
  const lengths = shots.slice(1).map(({ text }, i) => shots[i]!.text.length + 1 + text.length)
  const shortest = Math.min(...lengths)
  if (shortest > LONGEST) throw new Error('分镜文案过长，请缩短创作要求')
  const at = lengths.indexOf(shortest)
  const [first, second] = shots.slice(at, at + 2) as [Shot, Shot]
  const keywords = [...new Set([...first.keywords, ...second.keywords])].slice(0, MOST_KEYWORDS)
  shots.splice(at, 2, { text: `${first.text}\n${second.text}`, keywords })
}

/** Divides at the end of a sentence or word near the middle, else in the middle. */
function divideLongest(shots: Shot[]): void {
  const lengths = shots.map(({ text }) => [...text].length)
  const length = Math.max(...lengths)
  const at = lengths.indexOf(length)
  const { text, keywords } = shots[at]!
  const chars = [...text]
  const middle = Math.floor(length / 2)
  const ends = chars.flatMap((char, i) => (/[。！？；.!?;\s]/.test(char) ? [i + 1] : []))
  const cut = ends
    .filter(end => end >= length * 0.25 && end <= length * 0.75)
    .reduce((best, end) => (Math.abs(end - middle) < Math.abs(best - middle) ? end : best), Number.POSITIVE_INFINITY)
  const place = Number.isFinite(cut) ? cut : middle
  const halves = [chars.slice(0, place), chars.slice(place)].map(half => half.join('').trim())
  if (halves.includes('')) throw new Error('模型返回的文案过短，无法拆分镜头')
  shots.splice(at, 1, ...halves.map(half => ({ text: half, keywords: [...keywords] })))
}
