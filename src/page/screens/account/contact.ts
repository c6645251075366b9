import { shell } from '../../state/shell-state.ts'

// How the user reaches the maker. What comes from elsewhere is taken whole or not at all: a link with a foreign mail
// address beside it would lead people to a stranger.

interface Contact {
  email: string
  /** The code that leads to a conversation, and where; without them the one that ships is shown. */
  qrDataUrl?: string
  url?: string
  source: 'built-in' | 'remote'
}

export const builtInContact = (): Contact => ({
  email: shell.data.supportEmail,
  source: 'built-in',
})

const HOST = 'work.weixin.qq.com'
const PATH = /^\/kfid\/kfc[a-z\d]+$/
const EMAIL = /^[\w.%+-]+@[A-Za-z\d.-]+\.[A-Za-z]{2,}$/
const PICTURE = /^data:image\/png;base64,[A-Za-z\d+/]+=*$/
const LONGEST = { email: 254, picture: 180_000 }

function linkOf(text: unknown): string | undefined {
  if (typeof text !== 'string' || !URL.canParse(text)) return undefined
  const link = new URL(text)
  const isPlain = link.href === `https://${HOST}${link.pathname}` // no port, user, query or fragment
  return isPlain && PATH.test(link.pathname) ? link.href : undefined
}

/** A contact that somebody else has told, if it is what it should be; else the one that ships. */
export function normalize(candidate: unknown): Contact {
  const { url, email, qrDataUrl, source } = Object(candidate) as Record<string, unknown>
  const link = linkOf(url)
  const isMail = typeof email === 'string' && email.length <= LONGEST.email && EMAIL.test(email)
  const isPicture = typeof qrDataUrl === 'string' && qrDataUrl.length < LONGEST.picture && PICTURE.test(qrDataUrl)
  return link && isMail && isPicture && source === 'remote' ? { url: link, email, qrDataUrl, source } : builtInContact()
}
