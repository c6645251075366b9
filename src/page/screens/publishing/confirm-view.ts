import { html, nothing, type TemplateResult } from 'lit-html'
import type { BilibiliChoice, PlatformAccount } from '../../../shared/publishing/account.ts'
import { topicLine } from '../../../shared/publishing/copy.ts'
import type { DraftContent } from '../../../shared/publishing/draft.ts'
import { platformCopyIssues } from '../../../shared/publishing/issues.ts'
import { platformMetadata, visibilityName } from '../../../shared/publishing/platforms.ts'
import { postText } from '../../../shared/publishing/post-text.ts'
import { nameOfChoice } from '../../../shared/publishing/settings.ts'
import { selectWorkForPublishing } from '../../frame/works.ts'
import { shell } from '../../state/shell-state.ts'
import { openAccountDefaults } from '../platforms/defaults-dialog.ts'
import { thumbnail } from '../works/thumbnail.ts'
import { accountLabel, byPlatform, platformName } from './accounts.ts'
import { accountAvatar } from './pictures.ts'

// What will appear where, and when: the last thing to read before it does.

export interface Posting {
  workId: string
  /** The words of the work, as it has them for all platforms, for the accounts that take it. */
  draft: DraftContent
  /** What each account gets of it. */
  posts: Post[]
}

interface Post {
  account: PlatformAccount
  draft: DraftContent
  /** Why it isn't taken there. */
  issues: string[]
  /** The work has gone there before, or is on its way: then it would stand there twice. */
  isRepeated?: boolean
}

/**
 * What is sent of a work: its words as the platforms' services take them, or as their forms do, or whatever stands on a
 * page that its user has checked.
 */
export type Source = 'services' | 'form' | 'page'

const isHeld = ({ issues }: Post) => issues.length > 0

/** How much of it goes out, and how much doesn't. */
export function departure(postings: Posting[]) {
  const going = postings.filter(({ draft }) => draft.accountIds.length)
  const posts = going.flatMap(({ posts }) => posts.filter(post => !isHeld(post)))
  const accounts = [...new Map(posts.map(({ account }) => [account.id, account])).values()]
  const held = postings.flatMap(({ posts }) => posts.filter(isHeld)).length
  return { going, accounts, tasks: posts.length, held, allToAll: posts.length === going.length * accounts.length }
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

const AS_SHOWN = '按平台页面上现在的标题、正文、封面和设置发布'

function work({ workId, draft, posts }: Posting, source: Source): TemplateResult {
  const { title, description, tags } = draft
  const words = [description || '无描述', topicLine(tags)].filter(Boolean).join(' ')
  const known = shell.data.works.find(({ id }) => id === workId)
  const picture = known ? thumbnail(known) : html`<span class="thumb">${title[0] ?? '作'}</span>`
  if (source === 'page') return html`<li>${picture}<div><b>${AS_SHOWN}</b></div></li>`
  const heldFirst = posts.toSorted((one, other) => Number(isHeld(other)) - Number(isHeld(one))) // texts are long
  return html`<li>${picture}<div><b title=${title}>${title}</b><small title=${words}>${words}</small>
    <dl>${heldFirst.map(post => html`<dt>${platformName(post.account.platform)}</dt>${isHeld(post) ? unready(post, workId) : ready(post, posts, source === 'form')}`)}</dl></div></li>`
}

/** All accounts of a platform get the same text: it is shown once. */
function ready(post: Post, posts: Post[], byForm: boolean): TemplateResult {
  const { platform } = post.account
  const facts = postFacts(post)
  const isFirst = posts.find(other => other.account.platform === platform && !other.issues.length) === post
  const text = isFirst && postText(platform, post.draft, { byForm })
  return html`<dd title="${accountLabel(post.account)} · ${facts}">${facts}${
    post.isRepeated ? html` <b class="warning">这个作品已发往此账号，将再发一次</b>` : nothing
  }${text ? html`<p class="lines">${text}</p>` : nothing}</dd>`
}

/** Where it can be put right is one press away: a text in the work, all else with the account. */
function unready({ account, draft, issues }: Post, workId: string): TemplateResult {
  const ofText = platformCopyIssues(account.platform, draft)
  const isText = issues.every(issue => ofText.includes(issue))
  const open = (event: Event) => {
    ;(event.target as Element).closest('dialog')!.close()
    if (isText) selectWorkForPublishing(workId)
    else openAccountDefaults(account)
  }
  return html`<dd><b class="warning">暂不发布：${issues.join('；')}</b> <button type="button" class="link" @click=${open}>${isText ? '修改作品文案' : '打开发布设置'}</button></dd>`
}

export function postingList(postings: Posting[], source: Source): TemplateResult {
  const { going, accounts, tasks, held, allToAll } = departure(postings)
  const [times, equals] = allToAll ? ['×', '='] : ['，', '，']
  return html`<p class="line numbers"><span><b>${going.length}</b>个作品</span>${times}<span><b>${accounts.length}</b>个账号</span>${equals}<span><b>${tasks}</b>条发布任务</span>${held ? html`<span class="warning">另有 ${held} 条暂不发布</span>` : nothing}</p>
    <section><h3>发布作品</h3><ul class="rows">${postings.map(posting => work(posting, source))}</ul></section>
    <aside><h3>发布到 ${accounts.length} 个账号</h3><ul class="rows">${byPlatform(accounts).flatMap(([platform, own]) =>
      own.map(account => {
        const name = accountLabel(account)
        return html`<li>${accountAvatar(account)}<div><b title=${name}>${name}</b><small>${platformName(platform)}</small></div></li>`
      }),
    )}</ul></aside>`
}
