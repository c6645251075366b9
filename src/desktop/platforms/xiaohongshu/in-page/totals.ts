import { only, textOf } from '../../engine/in-page/elements.ts'
import { named, platforms } from '../../engine/in-page/platforms.ts'
import { seen, texts } from '../../engine/in-page/reading.ts'
import { at, labelled, type Total, type Totals, totalIn, WORKS } from '../../engine/in-page/totals.ts'
import { markup } from './markup.ts'

const { xiaohongshu } = platforms

/** The card of the person in the header; the page lists other people as well. */
function personalCard(): HTMLElement | undefined {
  const card = at(/^\/new\/home$/, xiaohongshu) ? only(seen(named(markup.card))) : undefined
  const name = card && only(texts(seen(named(markup.cardName), card)))
  return name && name === only(texts(seen(`${named(markup.userInfo)} ${named(markup.nameBox)}`))) ? card : undefined
}

function noteFans(): Total | undefined {
  const card = personalCard()
  const isOwn = card && texts(seen(named(markup.cardAccount), card)).some(text => /小红书账号\s*[:：]\s*\S/.test(text))
  const labels = isOwn ? seen(`${named(markup.cardStatistics)} span`, card).filter(one => textOf(one) === '粉丝数') : []
  const number = only(labels) && only(seen(named(markup.number), labels[0]!.parentElement!))
  return number && totalIn(textOf(number))
}

export function totals(): Totals {
  const card = personalCard()
  return { fans: noteFans(), works: card && labelled(card, WORKS) }
}
