import { all, only, textOf } from '../../engine/in-page/elements.ts'
import { mark } from '../../engine/in-page/marks.ts'
import { seen, texts } from '../../engine/in-page/reading.ts'
import { AUTHORISED } from '../draft.ts'
import type { ShownSettings } from '../page-state.ts'

// How the form shows where a post is filed, what is declared of it, and who may see it.

const NAME = 'data-kesto-bili'
const STATEMENTS = '.creation-statement-container'

const textIn = (field?: HTMLElement) => (field as HTMLInputElement | undefined)?.value ?? ''

export function findSettings(): ShownSettings {
  const selector = mark(NAME, seen('.video-human-type .select-controller, .video-type .select-controller'), 'category')
  const more = moreSettings()
  return {
    partition: (selector && only(texts(seen('.select-item-cont', selector)))) ?? '',
    partitionOpen: selector?.matches('.select-controller-selected') === true,
    nested: !!selector?.closest('.video-type'),
    ...statement(),
    visibility: visibility(),
    moreClosed: !!mark(NAME, more, 'more-settings'),
    scheduled: seen('.time-container .time-switch-wrp .switch-container-active').length > 0,
    coverTest: seen('.cover-module-pk .cover-img').length > 0,
  }
}

function statement(): Pick<ShownSettings, 'statement' | 'statementOpen' | 'copyright' | 'source'> {
  const selector = mark(NAME, seen(`${STATEMENTS} .bcc-select`), 'statement')
  const field = selector && only(seen('.bcc-select-input-wrap input', selector))
  const isListed = selector !== undefined && seen('.bcc-select-list-wrap', selector).length > 0
  const isFocused = field?.matches('.is-focus') === true
  const entries = selector ? all('.bcc-select-list-wrap .auth-content', selector) : []
  mark(
    NAME,
    entries.filter(entry => entry.checkVisibility()),
    'original',
  )
  const isOriginal =
    entries.length === 1 &&
    !!entries[0]!.querySelector('.option-text-selected') &&
    entries[0]!.textContent?.includes(AUTHORISED) === true
  const source = mark(NAME, seen(`${STATEMENTS} .statement-source input.input-val`), 'source')
  return {
    statement: textIn(field),
    statementOpen: field && isListed === isFocused ? isListed : undefined,
    copyright: source ? 'repost' : isOriginal ? 'original' : '',
    source: textIn(source),
  }
}

const VISIBILITY = { 公开可见: 'public', 仅自己可见: 'private' } as const

function visibility(): ShownSettings['visibility'] {
  const radios = seen('.vu-only-self .check-radio-v2-container')
  const nameOf = (radio: HTMLElement) => VISIBILITY[texts(seen('.check-radio-v2-name', radio)).join() as '公开可见']
  for (const value of Object.values(VISIBILITY))
    mark(
      NAME,
      radios.filter(radio => nameOf(radio) === value),
      `visibility-${value}`,
    )
  const chosen = only(radios.filter(radio => radio.querySelector('.check-radio-v2-box-checked')))
  return radios.length === 2 && chosen ? (nameOf(chosen) ?? '') : ''
}

/** The heading behind which the rest lies, while that is closed. */
const moreSettings = () =>
  seen('.video-basic > .form > .title > span.label').filter(
    label => /^更多设置(\s|（|$)/.test(textOf(label)) && label.querySelector('.icon.pull'),
  )

const choices = {
  partition: ['.video-human-type .human-type-list .drop-list-v2-item', '.item-cont-main'],
  statement: [`${STATEMENTS} .bcc-select-list-wrap li.bcc-option:not(.is-disabled)`, ''],
} as const

/** Clicks what has exactly this name. False when that isn't the one thing. */
export function choose({ list, name }: { list: keyof typeof choices; name: string }): boolean {
  const [rows, part] = choices[list]
  const row = only(seen(rows).filter(row => (part ? texts(seen(part, row)).join() : textOf(row)) === name))
  row?.click()
  return !!row
}
