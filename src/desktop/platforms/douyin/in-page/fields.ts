/*
 * Finds the controls of the upload page by selector, hint text, accepted file type or button
 * label, and hands them back as lists, so that a caller can tell a missing control from an
 * ambiguous one. Title and description fields both come out of `candidates` and are told apart by
 * `hintOf`. Nothing here changes the page.
 */
import { all, plain, textOf, visible } from '../../engine/in-page/elements.ts'

// The fields of the upload page, found by what they say to the user.

const OWN_HINT = ['placeholder', 'data-placeholder', 'aria-label', 'data-text']
const VIDEO = /video|mp4|mov/i
const IMAGE = /image|png|jpg|jpeg/i

/** What a field says of itself while it is empty. */
export function hintOf(element: HTMLElement): string {
  const inner = all('[data-placeholder], [placeholder]', element)
  const hints = [
    ...OWN_HINT.map(name => element.getAttribute(name)),
    ...inner.map(one => one.dataset.placeholder ?? one.getAttribute('placeholder')),
  ]
  return hints.filter(Boolean).join(' ')
}

export const candidates = (): HTMLElement[] => [
  ...visible('input, textarea, [contenteditable=true]'),
  ...visible('select'),
]

export const titleFields = (): HTMLElement[] => candidates().filter(field => hintOf(field).includes('标题'))

export const descriptionFields = (): HTMLElement[] =>
  candidates().filter(field => {
    const hint = hintOf(field)
    const asks = /描述|作品介绍|作品简介|添加.*简介/s.test(hint)
    // A hint with 标题 rules a field out, so one that names both title and description counts as a
    // title field only. The class catches an editor whose hint says nothing of use.
    return !hint.includes('标题') && (asks || (field.isContentEditable && field.matches('.editor-comp-publish')))
  })

/**
 * An input without `accept` fits neither kind, and one that takes "video/mp4,image/png" fits both.
 */
const fileInputs = (kind: RegExp, within?: ParentNode) =>
  all('input[type=file]', within).filter(input => kind.test((input as HTMLInputElement).accept))
export const videoInputs = (): HTMLElement[] => fileInputs(VIDEO)
export const imageInputs = (within?: ParentNode): HTMLElement[] => fileInputs(IMAGE, within)

export const fieldText = (field?: HTMLElement): string =>
  (field && ((field as HTMLInputElement).value || textOf(field))) ?? ''

export const publishButtons = (): HTMLElement[] =>
  visible('button, [role=button]').filter(button => /^(发布|立即发布)$/.test(textOf(button)))

export const loginButtons = (): HTMLElement[] =>
  visible('button, [role=button]').filter(button => /^(登录|立即登录|扫码登录)$/.test(textOf(button)))

const TOPIC_LIKE =
  '[contenteditable=false], [data-topic-id], [data-type=topic], [data-entity-type=topic], [class*=topic], [class*=hashtag], a'

/** The topics that an editor has taken as such, without their "#". */
export function topicsIn(editor?: HTMLElement): string[] {
  const texts = editor ? all(TOPIC_LIKE, editor).map(element => plain(textOf(element))) : []
  // "#sun" gives "sun", while "#sun set" is dropped for its space. The set folds nested elements
  // that repeat the same topic.
  return [...new Set(texts.filter(text => /^#[^#\s]+$/.test(text)).map(text => text.slice(1)))]
}
