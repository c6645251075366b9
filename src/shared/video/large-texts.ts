import { leadsOn, PAUSE, withoutTurns } from './line-breaks.ts'
import { aloneUntil, fromTheStart, headedUntil, inTurn, messageOfScene, OPENING } from './message.ts'
import { type Clause, clausesOf, withPauses } from './pauses.ts'
import type { RenderPlan, StoryboardScene } from './render-plan.ts'
import { cleanText } from './subtitle-text.ts'
import { fromCues } from './subtitle-track.ts'
import type { SubtitleCue } from './subtitle-types.ts'
import { talkWithin } from './talk-returns.ts'
import { hasAmounts, saysTheSame, tellsMostOf } from './typesetting.ts'

// A subtitle stays away while a large text of the picture says the same.

interface LargeText {
  start: number
  end: number
  text: string
}

/** The large texts of a video and when they show. */
function largeTexts(plan: RenderPlan, said: SubtitleCue[]): LargeText[] {
  const { title, duration, emphasis, graphics = [], scenes = [], inserts, cues } = plan
  return [
    ...(title ? [{ start: 0, end: Math.min(3, duration), text: title }] : []),
    ...emphasis.map(({ keyword, start, end }) => ({ start, end: Math.min(end, start + 3), text: keyword })),
    ...graphics.map(({ text, start, end }) => ({ start, end, text })),
    ...scenes.flatMap(textsOf),
    ...scenes.flatMap(scene => talkWithin(scene, plan.visualElements!, said).flatMap(({ says }) => says)),
    ...inserts.map(insert => {
      const { heading, cueIndex = -1, start } = insert
      const text = heading ?? emphasis.find(mark => mark.cueIndex === cueIndex)?.keyword ?? cues[cueIndex]?.text ?? ''
      return { start, end: headedUntil(insert), text }
    }),
  ]
}

/** Over the talk one item gives way to the next; beside it all stay. */
function textsOf(scene: StoryboardScene): LargeText[] {
  const { start, end, materialId, presenter } = scene
  const { heading, figure, items: said } = messageOfScene(scene)
  const title = { start, end, text: heading }
  // What is noted about a picture isn't written where there is no room for it.
  if (materialId) return [{ ...title, end: headedUntil(scene) }]
  const told = aloneUntil({ heading, items: said }, start < OPENING ? 0 : start, end)
  if (told === end) return [title]
  const items = fromTheStart(said, told)
  const stay = presenter === 'full' ? items.slice(0, figure ? 1 : 0) : items
  const pass = inTurn(items.slice(stay.length), end)
  const named = (text: string) => (text === figure ? heading + text : text) // 年卡原价 above 2999元
  return [title, ...stay.map(({ text, at }) => ({ text: named(text), start: at, end })), ...pass]
}

const EARLY = 0.6 // seconds: whoever hears something sees it so soon

/** Is a large text there when that is said? */
const isThere = ({ start, end }: LargeText, said: Clause): boolean =>
  start - EARLY <= said.start && (said.start + said.end) / 2 < end

/** So much of a sentence stands large before a scene takes over, which has a heading for the rest. */
export const MOST_SAID = 0.75

/** Seconds in which a sentence can be read. */
export const SENTENCE = 0.8

/** Beside a presenter who never fills the frame, everything that no scene covers is written large. */
export const sentencesAreLarge = ({ visualElements }: RenderPlan): boolean =>
  visualElements?.presenterMode === 'fixed' &&
  visualElements.presenter === 'circle' &&
  visualElements.information.includes('subtitles')

const letters = (text: string) => cleanText(text).replace(/[\p{P}\p{S}\p{Cf}\s]/gu, '')

/** All subtitles of a video as they are drawn. */
export const drawnSubtitles = ({ subtitleCues, cues, phrases = [] }: RenderPlan): SubtitleCue[] => {
  const turned = new Map(phrases.map(text => [withoutTurns(text), text]))
  const drawn = (subtitleCues ?? fromCues(cues)).map(cue => ({ ...cue, text: turned.get(cue.text) ?? cue.text }))
  return withPauses(drawn, cues)
}

/** What is said, as large texts write it: beside a list that says 14:00-16:30 nobody reads 14:00至16:30. */
export function largeSentences(plan: RenderPlan): SubtitleCue[] {
  const script = plan.cues.map(({ text }) => text).join('')
  const asWritten = (span: string, from: string) => (script.includes(span) ? span : `${from}-`)
  return drawnSubtitles(plan).map(cue => ({ ...cue, text: cue.text.replace(/(\d\D?)至(?=\D?\d)/g, asWritten) }))
}

/** The subtitles that are shown: not what can be read large, but always what the user has written. */
export function shownSubtitles(plan: RenderPlan): SubtitleCue[] {
  const cues = drawnSubtitles(plan)
  const { visualElements } = plan
  if (!visualElements) return cues
  const spoken = letters(plan.cues.map(({ text }) => text).join(''))
  const large = largeTexts(plan, cues)
  const allLarge = sentencesAreLarge(plan)
  const covered = [...(plan.scenes ?? []), ...plan.inserts, ...(plan.graphics ?? [])]
  const title = large.find(({ start }) => start < OPENING)
  const beside = cues.flatMap(cue => (title && spoken.includes(letters(cue.text)) ? besideTitle(cue, title) : cue))
  const unread = beside.filter(({ text, start, end }) => {
    const isAlone = !covered.some(scene => scene.start < end && scene.end > start)
    if (allLarge && isAlone && end - start >= SENTENCE) return false
    if (!spoken.includes(letters(text))) return true
    const readBy = start + MOST_SAID * (end - start)
    if (large.some(one => one.start <= start && one.end >= readBy && saysTheSame(one.text, text))) return false
    return !tellingClauses({ text, start, end }).every(clause =>
      large.some(one => isThere(one, clause) && saysTheSame(one.text, clause.text)),
    )
  })
  return unread.flatMap(cue => {
    if (!spoken.includes(letters(cue.text))) return [cue]
    const shown = untilLarge(cue, large)
    return title && cue.start < OPENING ? afterCover(shown) : [shown]
  })
}

/** What a title tells needs no subtitle while it stands there: neither a whole one nor a clause of it. */
function besideTitle(cue: SubtitleCue, title: LargeText): SubtitleCue[] {
  const isBeside = ({ start }: Clause) => start < title.end
  const textOf = (some: Clause[]) => some.map(({ text }) => text).join(PAUSE)
  const clauses = clausesOf(cue)
  const tells = (text: string) => tellsMostOf(title.text, text) && hasAmounts(title.text, text)
  const isTold = tells(textOf(clauses.filter(isBeside)))
  const left = clauses.filter(one => !isBeside(one) || !(isTold || tells(one.text)))
  if (left.length === clauses.length) return [cue]
  return left.length ? [{ ...cue, text: textOf(left), start: left[0]!.start, end: left.at(-1)!.end }] : []
}

const HEARD = 1.2 // seconds in which whoever hears a sentence has read it

/** Covers are made of the first second: a title stands there alone. */
const afterCover = (cue: SubtitleCue): SubtitleCue[] =>
  cue.end - OPENING < HEARD ? [] : [{ ...cue, start: Math.max(OPENING, cue.start) }]

/** A subtitle goes as soon as all that is left of it can be read large. */
function untilLarge(cue: SubtitleCue, large: LargeText[]): SubtitleCue {
  const taken = large.find(({ start, end, text }) => {
    const left = clausesOf(cue).filter(clause => clause.end > start)
    return (
      start >= cue.start + SENTENCE &&
      end >= cue.end &&
      left.length &&
      left.every(clause => saysTheSame(text, clause.text))
    )
  })
  return taken ? { ...cue, end: taken.start } : cue
}

/** What only counts or fills: nobody needs to read it. */
export const saysNothing = (part: string): boolean =>
  /^(?:第.[条步件点招批样关处句个]?|[\d一二三四五六七八九十啊哦嗯哎唉诶喂嘿嗨]|对了|哦对了|所以[啊呢]|你?记住|注意|最后|说实话|说白了|真的|你看|还有啊?|其实|怎么说呢|你知道吗|好[了吧]|没错|是的|[更最]?(?:要紧|重要|关键)的是)$/u.test(
    withoutTurns(part),
  )

/** The parts of a subtitle that tell something; all where none does. */
function tellingClauses(cue: Clause): Clause[] {
  const clauses = clausesOf(cue)
  const telling = clauses.filter(({ text }) => !saysNothing(text) && !(text.length < 3 && leadsOn(text)))
  return telling.length ? telling : clauses
}
