import { html, nothing, type TemplateResult } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { platformCopyIssues } from '../../../shared/publishing/issues.ts'
import {
  type PlatformDraft,
  resolveAccountPlatformDraft,
  resolvePlatformDraft,
} from '../../../shared/publishing/platform-draft.ts'
import {
  MAIN_TITLE_LIMIT,
  type PlatformId,
  platformIds,
  platformMetadata,
} from '../../../shared/publishing/platforms.ts'
import { render } from '../../frame/render.ts'
import { kesto } from '../../host/adapter.ts'
import { status } from '../../kit/notice.ts'
import { tabs } from '../../kit/ui-components.ts'
import { working } from '../../kit/working.ts'
import { shell } from '../../state/shell-state.ts'
import { workDisplayName } from '../works/work-facts.ts'
import { chosenAccounts } from './accounts.ts'
import { openDialog } from './dialogs.ts'
import { formOf, keep, markEdited, platformRow, topicsIn, write } from './drafts.ts'
import { topicsOf } from './editor.ts'
import { helpButton, publishRule } from './field-help.ts'
import { leftovers } from './leftovers.ts'
import { platformLogo } from './pictures.ts'
import { scheduleSection } from './schedule-section.ts'
import { showOutcome } from './sync.ts'

// When a work is published, and the words that single platforms get instead of the work's own. What is not written here
// follows the work.

/** Stays from one work to the next. */
let shown: PlatformId | undefined

/** What a platform gets: through the first of the chosen accounts there, whose settings count. */
function draftFor(workId: string, platform: PlatformId): PlatformDraft {
  const { draft } = formOf(workId)
  const account = chosenAccounts().find(account => account.platform === platform)
  return account ? resolveAccountPlatformDraft(draft, account) : resolvePlatformDraft(draft, platform)
}

export function openPlatformPublishModal(workId: string): void {
  const form = formOf(workId)
  const { draft } = form
  shown =
    shell.data.platformAccounts.find(({ id }) => chosenAccounts().some(chosen => chosen.id === id))?.platform ??
    platformIds[0]
  const doing = working<'refresh' | 'save'>(() => dialog)

  const changed = () => {
    doing.error = ''
    keep(form)
    render()
  }
  const writeRow = (key: 'title' | 'description' | 'tags', value: string | string[]) => {
    if (key === 'tags' && platformMetadata[shown!].words.topicsOfWork)
      write(form, 'tags', value as string[]) // it takes the work's own
    else {
      Object.assign(platformRow(form, shown!), { [key]: value })
      markEdited(form, `platform:${shown!}:${key}`)
    }
    changed()
  }
  const typed = (key: 'title' | 'description') => (event: Event) =>
    writeRow(key, (event.target as HTMLInputElement).value)

  const labelled = (
    key: string,
    name: string,
    count: string,
    over: boolean,
    control: (id: string) => TemplateResult,
  ) => {
    const id = `platform-${key}`
    const rule = publishRule(key, shown!, { sharedCopy: draft.copySchemaVersion === 1 })
    return html`<div class="field"><span><label for=${id}>${name}</label>${helpButton(rule, name)}<small
      class=${over ? 'warning' : ''}>${count}</small></span>${control(id)}</div>`
  }

  const words = (platform: PlatformId) => {
    const own = draftFor(workId, platform)
    const { limits, words, hasPartitions } = platformMetadata[platform]
    const { title: most, description: longest, tags, tagLength } = limits
    const title = draft.settings.platforms?.[platform]?.title ?? draft.title
    const { topics } = words
    const described = [...own.description].length
    const problem = doing.error || platformCopyIssues(platform, own).join('；')
    return html`${labelled(
      'title',
      '平台标题',
      `${title.length}/${most} 字（超限时使用备用短标题）`,
      title.length > most,
      id => html`<input id=${id} maxlength=${MAIN_TITLE_LIMIT} .value=${live(title)} @input=${typed('title')}>`,
    )}
      <p role="status">实际发布标题：<b>${own.title}</b>${own.usedShortTitle ? ' · 已使用备用短标题' : ''}</p>
      ${labelled(
        'tags',
        topics,
        `最多 ${tags} 个${topics} · 每个 ${tagLength} 字`,
        own.tags.length > tags || own.tags.some(tag => tag.length > tagLength),
        id => html`<input id=${id} maxlength="800" ${topicsOf(own.tags)}
          @input=${(event: Event) => writeRow('tags', topicsIn((event.target as HTMLInputElement).value))}>`,
      )}
      ${labelled(
        'description',
        words.description,
        `${described}/${longest} 字`,
        described > longest,
        id => html`<textarea id=${id} rows="3" maxlength=${longest} .value=${live(draft.settings.platforms?.[platform]?.description ?? draft.description)}
          @input=${typed('description')}></textarea>`,
      )}
      ${hasPartitions && own.settings.bilibili.copyright === 'repost' ? source(own) : nothing}
      <small>可见范围、下载及投稿偏好使用平台账号中自动保存的发布设置。</small>
      ${problem ? html`<p class="error" role="alert">${problem}</p>` : nothing}
      ${leftovers(form, platform, changed)}`
  }

  const source = (own: PlatformDraft) =>
    labelled(
      'source',
      '转载来源',
      '',
      false,
      id =>
        html`<input id=${id} maxlength="200" .value=${live(own.settings.bilibili.source)} @input=${(event: Event) => {
          platformRow(form, shown!).source = (event.target as HTMLInputElement).value
          changed()
        }}>`,
    )

  const refreshOptions = () =>
    doing.run(async () => {
      await kesto.refreshBilibiliPartitions()
      await showOutcome()
      status('投稿选项已刷新', 'done')
    }, 'refresh')
  const save = () =>
    doing.run(async () => {
      const issues = platformCopyIssues(shown!, draftFor(workId, shown!))
      if (issues.length) throw new Error(issues.join('；'))
      await form.save()
      if (!dialog.open) return
      dialog.close()
      status('平台设置已保存', 'done')
    }, 'save')

  const work = shell.data.works.find(({ id }) => id === workId)!
  const dialog = openDialog(
    '文案与定时发布',
    () => html`${scheduleSection(form, changed)}
      ${tabs({
        name: '各平台发布设置',
        items: platformIds.map(id => ({
          id,
          name: platformMetadata[id].name,
          picture: platformLogo(id),
          ...(chosenAccounts().some(({ platform }) => platform === id) && { mark: chosenMark }),
        })),
        chosen: shown!,
        choose(id) {
          shown = id as PlatformId
          doing.error = ''
          doing.show()
        },
      })}${words(shown!)}`,
    () =>
      html`<small>修改后自动保存</small>${
        platformMetadata[shown!].hasPartitions
          ? html`<button type="button" class="plain" ?disabled=${!!doing.now} aria-busy=${doing.now === 'refresh' || nothing} @click=${refreshOptions}>刷新投稿选项</button>`
          : nothing
      }<button type="button" class="primary end" ?disabled=${!!doing.now} @click=${save}>保存设置</button>`,
    {
      id: 'platform-publish',
      closeLabel: '关闭发布设置',
      width: '760px',
      head: (title, closer) =>
        html`${title}<small class="cut" title=${workDisplayName(work)}>${workDisplayName(work)}</small>${closer}`,
    },
  )
}

const chosenMark = html`<span class="status" role="img" aria-label="已选择此平台" title="已选择此平台"></span>`
