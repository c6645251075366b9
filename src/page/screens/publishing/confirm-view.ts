import { html, nothing, type TemplateResult } from 'lit-html'
import type { BilibiliChoice, PlatformAccount } from '../../../shared/publishing/account.ts'
import { topicLine } from '../../../shared/publishing/copy.ts'
import type { DraftContent } from '../../../shared/publishing/draft.ts'
import { platformMetadata, visibilityName } from '../../../shared/publishing/platforms.ts'
import { postText } from '../../../shared/publishing/post-text.ts'
import { nameOfChoice } from '../../../shared/publishing/settings.ts'
import { shell } from '../../state/shell-state.ts'
import { thumbnail } from '../works/thumbnail.ts'
import { accountLabel, byPlatform, platformName } from './accounts.ts'
import { accountAvatar } from './pictures.ts'

// What will appear where, and when: the last thing to read before it does.

export interface Posting {
  workId: string
  /** The words of the work, as it has them for all platforms. */
  draft: DraftContent
  /** What each account gets of it. */
  posts: Post[]
}

interface Post {
  account: PlatformAccount
  draft: DraftContent
  /** The work has gone there before, or is on its way: then it would stand there twice. */
  isRepeated?: boolean
}

/** What a post is filed under. */
function bilibiliNote({ settings }: DraftContent): string[] {
  const { copyright, partitionId, creationStatementId } = settings.bilibili
  const find = (list: BilibiliChoice[] = [], id: string) => list.find(one => String(one.id) === id)
  const partition = find(shell.data.bilibiliPartitions, partitionId)
  const statement = find(shell.data.bilibiliCreationStatements, creationStatementId)
  const place = [partition?.parentName, partition?.name].filter(Boolean).join(' / ')
  return [nameOfChoice('copyright', copyright)!, place, statement?.name ?? ''].filter(Boolean)
}

function postFacts({ account, draft }: Post): string {
  const { title, usedShortTitle, titleSource, settings } = draft
  const short = usedShortTitle || titleSource === 'fallback-short' ? '（已使用备用短标题）' : ''
  const time = settings.scheduleAt ? `定时 ${new Date(settings.scheduleAt).toLocaleString('zh-CN')}` : '立即发布'
  const more = platformMetadata[account.platform].hasPartitions ? bilibiliNote(draft) : []
  return [`${title}${short}`, visibilityName(account.platform, settings.visibility), time, ...more].join(' · ')
}

function work({ workId, draft, posts }: Posting, byForm: boolean): TemplateResult {
  const { title, description, tags } = draft
  const words = [description || '无描述', topicLine(tags)].filter(Boolean).join(' ')
  const known = shell.data.works.find(({ id }) => id === workId)
  return html`<li>${known ? thumbnail(known) : html`<span class="thumb">${title[0] ?? '作'}</span>`}<div><b title=${title}>${title}</b><small title=${words}>${words}</small>
    <dl>${posts.map((post, at) => {
      const { platform } = post.account
      const facts = postFacts(post)
      // All accounts of a platform get the same text.
      const isSaid = posts.findIndex(other => other.account.platform === platform) < at
      return html`<dt>${platformName(platform)}</dt><dd title="${accountLabel(post.account)} · ${facts}">${facts}${
        post.isRepeated ? html` <b class="warning">这个作品已发往此账号，将再发一次</b>` : nothing
      }${isSaid ? nothing : html`<p class="lines">${postText(platform, post.draft, { byForm })}</p>`}</dd>`
    })}</dl></div></li>`
}

/** `byForm` when the posts go through the platforms' forms, which may take a text otherwise. */
export function postingList(postings: Posting[], accounts: PlatformAccount[], byForm: boolean): TemplateResult {
  const tasks = postings.length * accounts.length
  return html`<p class="line numbers"><span><b>${postings.length}</b>个作品</span>×<span><b>${accounts.length}</b>个账号</span>=<span><b>${tasks}</b>条发布任务</span></p>
    <section><h3>发布作品</h3><ul class="rows">${postings.map(posting => work(posting, byForm))}</ul></section>
    <aside><h3>发布到 ${accounts.length} 个账号</h3><ul class="rows">${byPlatform(accounts).flatMap(([platform, own]) =>
      own.map(account => {
        const name = accountLabel(account)
        return html`<li>${accountAvatar(account)}<div><b title=${name}>${name}</b><small>${platformName(platform)}</small></div></li>`
      }),
    )}</ul></aside>`
}
