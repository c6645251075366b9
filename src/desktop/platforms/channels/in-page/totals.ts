import { only, textOf } from '../../engine/in-page/elements.ts'
import { named, platforms } from '../../engine/in-page/platforms.ts'
import { seen } from '../../engine/in-page/reading.ts'
import { agreed, at, labelled, type Total, type Totals, totalIn, WORKS } from '../../engine/in-page/totals.ts'
import { markup } from './markup.ts'

const { channels } = platforms

/** The card of the channel that the side names too. */
function channelCard(): HTMLElement | undefined {
  const card = at(/^\/platform(\/home)?\/?$/, channels) ? only(seen(named(markup.card))) : undefined
  const id = card && only(seen(named(markup.channelId), card))
  return id && textOf(id) ? card : undefined
}

function channelFans(): Total | undefined {
  const card = channelCard()
  const name = card && only(seen(named(markup.nickname), card))
  const side = only(seen(`${named(markup.sideAccount)} ${named(markup.sideName)}`))
  if (!name || !textOf(name) || (side && textOf(side) !== textOf(name))) return undefined
  const details = seen(named(markup.detail), card).filter(
    detail => seen('span', detail).filter(label => textOf(label) === '关注者').length === 1,
  )
  return agreed(
    details.map(detail => {
      const number = only(seen(named(markup.number), detail))
      return number && totalIn(textOf(number))
    }),
  )
}

export function totals(): Totals {
  const card = channelCard()
  return { fans: channelFans(), works: card && labelled(card, WORKS) }
}
