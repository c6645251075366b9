import { isVisible, textOf, visible } from './elements.ts'
import { videoName } from './receipts.ts'

// What the platform itself says. Its pages are full of what people wrote, this user among them, and nobody's title may be
// taken for a request to log in again.

const names = ['modal', 'dialog', 'popup', 'toast', 'message', 'notice', 'notification', 'verif', 'captcha', 'slider']
const LAYERS = [
  ...['dialog', 'alertdialog', 'alert'].map(role => `[role=${role}]`),
  ...names.map(name => `[class*="${name}" i]`),
].join(', ')
const WRITTEN = 'textarea, [contenteditable=true], [contenteditable=""]'
/** Where such a thing is, people write, or look at what they made. */
export const WORKS = `${WRITTEN}, article, video, table`

const holdsContent = (element: Element) => !!element.closest(WRITTEN) || !!element.querySelector(WORKS)

/** Whatever lies over the middle of the page. */
function onTop(): HTMLElement[] {
  const found: HTMLElement[] = []
  for (
    let element = document.elementFromPoint(innerWidth / 2, innerHeight / 2);
    element;
    element = element.parentElement
  )
    if (element instanceof HTMLElement && getComputedStyle(element).position === 'fixed') found.push(element)
  return found
}

/** Notices, questions and checks that lie over the page. */
const saidOver = (): string[] =>
  [...new Set([...visible(LAYERS), ...onTop()])].filter(layer => !holdsContent(layer)).map(textOf)

const LONGEST = 1500

/**
 * All of that, and a page that says nothing else: one for logging in, or for a check. `isOwn` when the page is known to
 * show what people wrote.
 */
export function platformWords({ isOwn }: { isOwn: boolean }): string {
  const { body } = document
  const text = isOwn || !isVisible(body) || body.querySelector(WORKS) ? '' : textOf(body)
  return [...saidOver(), text.length <= LONGEST ? text : ''].join('\n')
}

/**
 * All the words of a page but those that stand in its fields, and those that are known to be the user's wherever it
 * repeats them. For what a page for one post says of that post.
 */
export function pageWords(written: string[] = []): string {
  const lines = written.flatMap(text => text.split('\n').map(line => line.trim())).filter(Boolean)
  return lines.reduce((words, line) => words.replace(alone(line), ''), wordsIn(document.body))
}

/**
 * What the platform says on its page for one post, over it or in it: not what the user wrote there, nor what they and
 * their video are called.
 */
export const formWords = (written: string[]): string => [...saidOver(), pageWords([...written, videoName()])].join('\n')

/** Where it stands by itself: a short line may also be a part of what the platform says. */
const alone = (line: string) => new RegExp(`(?<!\\S)${line.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&')}(?!\\S)`, 'g')

function wordsIn(element: HTMLElement): string {
  if (element.matches(WRITTEN) || !element.checkVisibility()) return ''
  if (!element.querySelector(WRITTEN)) return textOf(element)
  const parts = [...element.childNodes].map(node => (node instanceof HTMLElement ? wordsIn(node) : nodeText(node)))
  return parts.filter(Boolean).join('\n')
}

const nodeText = (node: Node) => (node instanceof Text ? node.data.trim() : '')
