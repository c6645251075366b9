import { html, nothing, type TemplateResult } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import type { PlatformAccount } from '../../../shared/publishing/account.ts'
import type { CopyField } from '../../../shared/publishing/draft-fields.ts'
import { resolveAccountPlatformDraft } from '../../../shared/publishing/platform-draft.ts'
import { type PlatformId, platformMetadata } from '../../../shared/publishing/platforms.ts'
import { kestoMedia } from '../../../shared/publishing/publishing-media.ts'
import { render } from '../../frame/render.ts'
import { actionButton } from '../../kit/component-runtime.ts'
import { drawn } from '../../kit/html.ts'
import { field } from '../../kit/ui-components.ts'
import { shell } from '../../state/shell-state.ts'
import type { Work } from '../../state/types.ts'
import { chosenAccounts, platformName } from './accounts.ts'
import { coverOf } from './adopt.ts'
import { openForm, topicsIn, type WorkForm, write } from './drafts.ts'
import { helpButton } from './field-help.ts'
import { generationMessage, isGenerating, writingFee, writingLabel } from './generation.ts'
import { type FieldNote, fieldNotes, platformWarnings } from './limits.ts'

// What a work goes out with: its words, its covers, and what its platforms say to them.

const SHORT_TITLE_RULE =
  '当某个平台的发布标题超过字数限制时，将自动使用此短标题。未超限的平台保持原标题。短标题也须符合对应平台要求。'

export function renderWorkPublishing(work: Work): TemplateResult {
  const form = openForm(work.id)
  const accounts = chosenAccounts()
  const platforms = [...new Set(accounts.map(({ platform }) => platform))]
  const warnings = platformWarnings(form.draft, platforms)
  const message = generationMessage(work.id)
  return html`<section class="publish" aria-labelledby="publish-title">
    <header class="line">
      <h2 id="publish-title">发布内容</h2>
      <div class="end">${actionButton('publish-platform-settings', '文案与定时发布', { kind: 'plain', id: work.id })}${actionButton(
        'publish-ai-current',
        writingLabel('填写当前作品', []),
        {
          kind: 'plain',
          id: work.id,
          title: `生成一套文案供五个平台使用 · ${writingFee([work])}`,
          disabled: isGenerating(),
          busy: isGenerating(),
        },
      )}</div>
    </header>
    ${copyFields(form, platforms)}
    ${warnings.length ? html`<p class="warning" role="status">${warnings.join('；')}</p>` : nothing}
    <div class="covers">${coverTile(form, 'portrait', '竖')}${coverTile(form, 'landscape', '横')}</div>
    ${declarations(form, accounts)}
    ${message ? html`<p class="line" role="status"><small class="cut" title=${message}>${message}</small></p>` : nothing}
    ${nameSync(work.id)}
  </section>`
}

function copyFields(form: WorkForm, platforms: PlatformId[]): TemplateResult {
  const { draft, titleWarning } = form
  const notes = fieldNotes(draft, platforms)
  const typed = (key: Exclude<CopyField, 'tags'>) => (event: Event) => {
    write(form, key, (event.target as HTMLInputElement).value)
    render()
  }
  const typedTopics = (event: Event) => {
    write(form, 'tags', topicsIn((event.target as HTMLInputElement).value))
    render()
  }
  const { title, shortTitle, description, tags } = notes
  return html`${field(
    '标题',
    html`<input maxlength=${title.longest!} placeholder="一句话，让人想点开" aria-invalid=${wrong(title)}
      .value=${live(draft.title)} @input=${typed('title')}>`,
    title,
  )}${titleWarning ? html`<small class="warning" role="status">${titleWarning}</small>` : nothing}
    <div class="field"><span><label for="publish-short-title">备用短标题</label>${helpButton(SHORT_TITLE_RULE, '备用短标题')}<small
        class=${shortTitle.over ? 'warning' : ''}>${shortTitle.count}</small></span>
      <input id="publish-short-title" maxlength=${shortTitle.longest!} placeholder="原标题超出平台限制时使用" aria-invalid=${wrong(shortTitle)}
        .value=${live(draft.shortTitle ?? '')} @input=${typed('shortTitle')}>
      ${shortTitle.error ? html`<small class="error" role="alert">${shortTitle.error}</small>` : nothing}</div>
    ${field(
      '描述',
      html`<textarea rows="3" maxlength=${description.longest!} placeholder="写下作品简介" aria-invalid=${wrong(description)}
        .value=${live(draft.description)} @input=${typed('description')}></textarea>`,
      description,
    )}${field(
      '话题',
      html`<input placeholder="用空格分隔话题" aria-invalid=${wrong(tags)} @input=${typedTopics} ${topicsOf(draft.tags)}>`,
      tags,
    )}`
}

const wrong = ({ error, over }: FieldNote) => (error || over ? 'true' : nothing)

/** Shows topics, and leaves a text alone that says the same: a space at its end is the beginning of the next one. */
export const topicsOf = (tags: string[]) =>
  drawn<HTMLInputElement>(input => {
    const text = tags.join(' ')
    if (topicsIn(input.value).join(' ') !== text) input.value = text
  })

function coverTile({ workId, draft }: WorkForm, kind: 'portrait' | 'landscape', name: string): TemplateResult {
  const id = coverOf(draft, kind)
  return html`<button type="button" class="card ${kind}" data-action="publish-cover-preview" data-id=${workId} data-kind=${kind} aria-label="设置${name}封面">${
    id ? html`<img src=${kestoMedia('cover', id)} alt="">` : html`<span class="swatch">自动选帧</span>`
  }<span>${name}封面 <small>封面设置</small></span></button>`
}

/** Platforms ask for a label on what was made by AI; which accounts set it is part of what goes out. */
function declarations({ draft }: WorkForm, accounts: PlatformAccount[]): TemplateResult | typeof nothing {
  const able = accounts.filter(({ platform }) => {
    const { declaration, hasPartitions } = platformMetadata[platform]
    return hasPartitions || declaration.includes('ai')
  })
  if (!able.length) return nothing
  const declares = (account: PlatformAccount) => {
    const { declaration, bilibili } = resolveAccountPlatformDraft(draft, account).settings
    if (!platformMetadata[account.platform].hasPartitions) return declaration === 'ai'
    // There it is one of the platform's own statements.
    const chosen = shell.data.bilibiliCreationStatements?.find(({ id }) => String(id) === bilibili.creationStatementId)
    return /AI|人工智能/.test(chosen?.name ?? '')
  }
  const names = (some: PlatformAccount[]) => [...new Set(some.map(({ platform }) => platformName(platform)))].join('、')
  const [yes, no] = [able.filter(declares), able.filter(account => !declares(account))].map(names)
  const text = [yes && `${yes}标明“AI 生成”`, no && `${no}不标明`].filter(Boolean).join('，')
  return html`<p class="line"><small>AI 声明：${text}</small><button type="button" class="plain end" data-route="platforms">发布设置</button></p>`
}

/** A work whose file has not yet got the name of its new title. */
function nameSync(workId: string): TemplateResult | typeof nothing {
  const row = shell.data.workNameSync?.find(receipt => receipt.workId === workId)
  if (!row) return nothing
  return html`<p class="line" role="status"><small>${row.message || '作品名称待同步'}</small>${actionButton(
    'publish-name-retry',
    '重试同步名称',
    { kind: 'plain end', id: row.operationId },
  )}</p>`
}
