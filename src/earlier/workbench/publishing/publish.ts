/*
 * Takes chosen works from a form through a confirmation to a queue of simulated posts. The page
 * draws the form from bench.session, updatePublishSummary reads it back from the document, and
 * reviewPublication validates it and turns each pair of work and account into a queued
 * publication. The queue page offers one action according to a publication's state, and
 * publishActions moves it on. Nothing is sent: publications live in the session, and a move
 * changes the object there and renders again.
 */
import { html, nothing } from 'lit-html'
import { choice } from '../../../page/kit/ui.ts'
import { platformMetadata } from '../../../shared/publishing/platforms.ts'
import type { Actions } from '../actions.ts'
import type { Publication, PublishForm, Workbench } from '../bench.ts'
import {
  button,
  dataTable,
  emptyState,
  field,
  type Markup,
  onAction,
  pageHeading,
  segment,
  statusMark,
  type Tone,
  textOf,
} from '../kit.ts'
import { publicationPairs } from '../production/tasks.ts'
import { selectedWorks } from '../production/works.ts'
import { platformOf } from './account-list.ts'

// Posts as a demonstration: no platform hears of any of it, and every state says so.

export const firstForm = (): PublishForm => ({
  title: '',
  workId: '',
  description: '把日常过成自己喜欢的样子。',
  tags: '#生活日常 #花店日记',
  time: 'now',
  schedule: '',
  review: true,
  accounts: [],
})
/**
 * Clears the sample description and tags but keeps the other starting values, so posting is
 * immediate and the manual check stays on.
 */
export const emptyForm = (): PublishForm => ({ ...firstForm(), description: '', tags: '' })

/**
 * The limit belongs to the platform that platformOf finds for an account's name, so accounts in
 * one selection can differ in it.
 */
const titleLimit = (name: string) => platformMetadata[platformOf(name)].limits.title
const demo = (text: string) => `${text} · 演示`
/**
 * Turns the T of a datetime-local value into a space. An empty schedule stays empty, which lets
 * callers put their own words after ||.
 */
const shown = (schedule: string) => schedule.replace('T', ' ')

/**
 * Serves both the switch and the section headings. section() expects to find its id here and would
 * throw on one that is missing.
 */
const SECTIONS = [
  ['time', '发布时间'],
  ['accounts', '发布账号'],
  ['content', '发布内容'],
] as const

export function publishPage(bench: Workbench): Markup {
  const works = selectedWorks(bench)
  const { publishForm: form } = bench.session
  // Returns without the form, so updatePublishSummary finds no summary element and leaves the
  // stored form as it was.
  if (!works.length)
    return html`${pageHeading('发布准备', '先在作品中选择要发布的成片。')}${emptyState('尚未选择作品', '', button('选择作品', { action: 'go-works', variant: 'primary' }))}`
  const radio = (value: string, name: string) =>
    html`<label class="choice">${choice(html`<input type="radio" name="publish-time" value=${value} ?checked=${form.time === value}>`, 'radio')}${name}</label>`
  // All three sections are in the page whichever is chosen, and data-chosen only marks one.
  // updatePublishSummary depends on this, as it reads fields from each of them at once.
  const section = (id: string, content: Markup) =>
    html`<section class="lib-details" data-publish-section=${id} data-chosen=${id === bench.publishTab}><h2>${SECTIONS.find(([tab]) => tab === id)![1]}</h2>${content}</section>`
  // An account that isn't connected is drawn disabled and unticked even if the form lists it, so
  // the next reading of the page drops it from the form. The stored title is used only while the
  // first work is the one it was typed for; after that the work's own title shows.
  return html`${pageHeading('发布准备', '核对作品、账号与发布时间；确认后才创建发布任务。', button('返回作品', { action: 'go-works' }))}
    <p data-publish-summary>${works.length} 条作品 · 选择目标账号并核对时间</p><p role="alert" class="error" id="publish-error"></p>
    ${segment('发布配置分区', bench.publishTab, SECTIONS, publishTab => ({ publishTab }))}
    ${section(
      'time',
      html`<div class="line">${radio('now', '立即发布')}${radio('scheduled', '定时发布')}</div>
        <div data-schedule ?hidden=${form.time !== 'scheduled'}>${field({ id: 'schedule-at', label: '计划时间（Asia/Shanghai）', type: 'datetime-local', value: form.schedule })}</div>
        <p>准备与提交需客户端联网；平台受理后的定时按平台规则执行。</p>
        <label class="choice">${choice(html`<input type="checkbox" id="platform-review" ?checked=${form.review}>`)}上传后人工检查，再确认正式提交</label>`,
    )}
    ${section(
      'accounts',
      html`${bench.accounts.map(
        ({ id, alias, name, connected }) =>
          html`<label class="choice">${choice(html`<input type="checkbox" name="publish-account" value=${id} ?disabled=${!connected} ?checked=${connected && form.accounts.includes(id)}>`)}<span><b>${alias}</b><small>${connected ? '已连接' : '请先绑定平台账号'} · 标题最多${titleLimit(name)}字</small></span><span class="end">${connected ? statusMark(demo('已连接'), 'success') : statusMark('未绑定')}</span></label>`,
      )}<p id="pair-count">选定账号后显示作品 × 账号任务数量。</p>`,
    )}
    ${section(
      'content',
      html`<p>已选 ${works.length} 条作品。下方展示第一条，其他作品保留各自标题。</p>
        ${field({ id: 'publish-title', label: '第一条作品标题', value: (form.workId === works[0]!.id && form.title) || works[0]!.title })}
        ${field({ id: 'publish-description', label: '简介', multiline: true, value: form.description })}${field({ id: 'publish-tags', label: '话题', value: form.tags })}
        <div class="line">${button('检查封面', { action: 'cover', small: true })}${button('查看已选作品', { action: 'selected-works', small: true })}</div>
        <details><summary>已选作品与封面</summary>${works.map(({ title }) => html`<p class="line"><img class="thumb" src="assets/presenter.jpg" alt=""><span>${title}<small>成片版本1</small></span></p>`)}</details>`,
    )}`
}

export const publishFooter = ({ selected }: Workbench): Markup =>
  html`<footer class="dock vc-commandbar"><span>${selected.size}条作品 · 发布前核对目标账号与内容</span><span class="end">${button('核对发布范围', { action: 'review-publication', variant: 'primary' })}</span></footer>`

/** Takes over what the form says, so that it outlives a drawing, and tells what it would come to. */
export function updatePublishSummary(bench: Workbench) {
  // The fields are read without further checks below, so both the route and the summary element
  // must confirm that the form is on the page.
  const summary = document.querySelector('[data-publish-summary]')
  if (bench.route !== 'publish' || !summary) return
  const picked = (name: string) =>
    Array.from(document.querySelectorAll<HTMLInputElement>(`[name="${name}"]:checked`), ({ value }) => value)
  // A new object each time, never an edit of the old one, so a confirmation dialog that is open
  // keeps the form it was opened with. workId is stored beside the title to tell which work the
  // typed title belongs to.
  const form: PublishForm = {
    title: textOf('#publish-title'),
    workId: selectedWorks(bench)[0]?.id ?? '',
    description: textOf('#publish-description'),
    tags: textOf('#publish-tags'),
    time: picked('publish-time')[0] === 'scheduled' ? 'scheduled' : 'now',
    schedule: textOf('#schedule-at'),
    review: document.querySelector<HTMLInputElement>('#platform-review')!.checked,
    accounts: picked('publish-account'),
  }
  bench.session.publishForm = form
  // Each work goes to each account: 3 works and 2 accounts come to 6 tasks.
  const [works, accounts] = [selectedWorks(bench).length, form.accounts.length]
  const time = form.time === 'scheduled' ? `${shown(form.schedule) || '待选择时间'} 北京时间` : '立即发布'
  summary.textContent = `${works} 条作品 · ${accounts} 个账号 · ${works * accounts} 条任务 · ${time}`
  document.getElementById('pair-count')!.textContent =
    `${works} 条作品 × ${accounts} 个账号 = ${works * accounts} 条发布任务`
  // Hidden and not removed, so a time already typed survives a switch to immediate posting and
  // back.
  document.querySelector<HTMLElement>('[data-schedule]')!.hidden = form.time !== 'scheduled'
}

/** What is typed means Beijing time, wherever the machine is. */
const isFuture = (schedule: string, now = Date.now()) => Date.parse(`${schedule.slice(0, 16)}:00+08:00`) > now

function reviewPublication(bench: Workbench) {
  // Reads the page first, so that the checks below see the latest typing and not the form of an
  // earlier update.
  updatePublishSummary(bench)
  const works = selectedWorks(bench)
  const { publishForm: form } = bench.session
  const title = form.title.trim()
  // The title field edits only the first work; the others keep their own titles, both in the
  // length check and in the publications made.
  const titleOf = (workId: string, own: string) => (workId === works[0]?.id ? title : own)
  // Follows the order of bench.accounts, not the order in which boxes were ticked.
  const chosen = bench.accounts.filter(({ id }) => form.accounts.includes(id))

  let pairs: ReturnType<typeof publicationPairs>
  // Failed checks are thrown as messages for the user, so the first one ends the review and is the
  // one shown. Nothing has been created by then.
  try {
    pairs = publicationPairs(works, bench.accounts, form.accounts)
    // The typed time is cut to minutes and read at +08:00, so 09:30 means 01:30 UTC. An empty
    // schedule parses to NaN, which isn't greater than now, and so gets this same message.
    if (form.time === 'scheduled' && !isFuture(form.schedule)) throw new Error('请选择未来的计划时间（北京时间）。')
    if (!title) throw new Error('请填写标题。')
    // Checks each work against each chosen account, so the strictest platform decides. Length
    // counts UTF-16 units: many emoji take two, and a title exactly at the limit passes.
    for (const { name } of chosen)
      if (works.some(work => titleOf(work.id, work.title).length > titleLimit(name)))
        throw new Error(`${name}标题最多${titleLimit(name)}字，请精简对应作品标题。`)
  } catch (error) {
    document.getElementById('publish-error')!.textContent = (error as Error).message
    return
  }
  // The form may still hold a time typed before the switch to immediate posting. It is dropped
  // here, because from now on an empty schedule is what means "at once".
  const schedule = form.time === 'scheduled' ? form.schedule : ''
  const dialog = bench.dialog(
    '核对发布范围',
    html`<p>${works.length} 条作品 × ${chosen.length} 个账号 = <b>${pairs.length} 条发布任务</b></p><p>${chosen.map(({ alias }) => alias).join('、')}</p>
      <p>${schedule ? `${shown(schedule)} · Asia/Shanghai` : '立即发布'} · ${form.review ? '上传后人工检查' : '由已选内容直接提交'}</p><p>这是交互演示，不发往真实平台。</p>`,
    button('创建发布任务', { action: 'create-publications', variant: 'primary' }),
  )
  // Works with the pairs, title and accounts captured when the dialog opened, so what is created
  // matches what was shown.
  onAction(dialog, 'create-publications', () => {
    const made = pairs.map(({ workId, accountId, title: own }): Publication => {
      // Alias and platform name are copied into the publication, so the queue can show them
      // without looking up the account.
      const { alias, name: platform } = chosen.find(({ id }) => id === accountId)!
      const { review } = form
      const id = crypto.randomUUID()
      return { id, workId, accountId, alias, platform, title: titleOf(workId, own), schedule, review, state: 'queued' }
    })
    bench.session.publications.push(...made)
    dialog.close()
    bench.go('publishqueue')
  })
}

// ---------- Queue ----------

const STATES: Record<Publication['state'], [text: string, tone: Tone, action: string, next: string]> = {
  queued: ['待执行', 'info', 'start', '开始上传'],
  review: ['待上传检查', 'info', 'review', '检查并提交'],
  processing: ['平台处理中', 'info', 'query', '查询平台结果'],
  unknown: ['结果待核对', 'warning', 'query', '核对原投稿'],
  published: ['已发布', 'success', '', ''],
}

export function publishQueuePage({ session }: Workbench): Markup {
  const { publications } = session
  const next = ({ id, state, schedule }: Publication) => {
    // The state alone selects the action and its label. An empty action marks the end of the path,
    // and the cell then shows plain text instead of a button.
    const [, , action, text] = STATES[state]
    if (!action) return '已完成'
    // A scheduled task has another label but the same start action, whose handler looks at the
    // schedule again. The name before the id has to equal a key of publishActions, including its
    // closing dash.
    return button(state === 'queued' && schedule ? '查看定时条件' : text, {
      action: `publication-${action}-${id}`,
      small: true,
    })
  }
  return html`${pageHeading('发布队列', '平台处理中、结果待核对和已发布分别显示。', button('查看作品', { action: 'go-works' }))}${
    publications.length
      ? html`<p>任务范围以提交时的快照为准</p>${dataTable<Publication>(
          '发布任务',
          [
            { label: '作品', render: ({ title }) => title },
            { label: '目标账号', render: ({ alias, platform }) => html`${alias}<small>${platform}</small>` },
            { label: '时间', render: ({ schedule }) => shown(schedule) || '立即发布' },
            { label: '状态', render: ({ state }) => statusMark(demo(STATES[state][0]), STATES[state][1]) },
            { label: '操作', render: next },
          ],
          publications,
        )}`
      : emptyState(
          '没有发布任务',
          '自动制作不会发起发布。请从作品选择成片和账号。',
          button('去作品选择', { action: 'go-works', variant: 'primary' }),
        )
  }`
}

/**
 * Changes the publication that the session holds, not a copy, so the render that follows already
 * shows the new state.
 */
const move = (bench: Workbench, publication: Publication, state: Publication['state']) => {
  publication.state = state
  bench.render()
}

/** For what the user does to one post. */
const on = (work: (bench: Workbench, publication: Publication) => unknown) => (bench: Workbench, id: string) => {
  // An id that is no longer in the session is passed over silently.
  const publication = bench.session.publications.find(publication => publication.id === id)
  if (publication) work(bench, publication)
}

/**
 * The dialog is closed before the work runs, as the work may render the page again. Unless the
 * button is pressed, nothing changes.
 */
function confirmIn(bench: Workbench, title: string, content: Markup, text: string, work: () => void) {
  const dialog = bench.dialog(title, content, button(text, { action: 'publication-confirm', variant: 'primary' }))
  onAction(dialog, 'publication-confirm', () => {
    dialog.close()
    work()
  })
}

/**
 * A queued task goes to review if the manual check is on, otherwise straight to processing; review
 * leads to processing, and processing or unknown to published.
 */
export const publishActions: Actions<Workbench> = {
  'review-publication': reviewPublication,
  'publication-start-': on((bench, publication) => {
    // With a schedule only the condition is shown and the task stays queued.
    const { schedule, review } = publication
    if (schedule) bench.dialog('定时执行条件', html`<p>计划：${shown(schedule)} · Asia/Shanghai</p>`, nothing)
    else move(bench, publication, review ? 'review' : 'processing')
  }),
  'publication-review-': on((bench, publication) =>
    confirmIn(
      bench,
      '上传后检查',
      html`<p>账号：${publication.alias}</p><p>标题：${publication.title}</p>`,
      '确认本条提交',
      () => move(bench, publication, 'processing'),
    ),
  ),
  'publication-query-': on((bench, publication) => {
    // Two states share this action. A processing task is published at once, while an unknown one
    // needs the user's confirmation and remains the same task.
    if (publication.state === 'processing') {
      move(bench, publication, 'published')
      return bench.notify('已取得平台受理结果（演示）')
    }
    const text = '原投稿结果尚未确认。保留本条任务，不自动重发或创建新投稿。'
    confirmIn(bench, '核对原投稿', html`<p>${text}</p>`, '确认已受理', () => move(bench, publication, 'published'))
  }),
  'publication-unknown'(bench) {
    const { publications } = bench.session
    // Takes the first unfinished task, or the very first when all are published, so a finished one
    // can become unknown again. An empty queue does nothing.
    const publication = publications.find(({ state }) => state !== 'published') ?? publications[0]
    if (!publication) return
    move(bench, publication, 'unknown')
    bench.notify('投稿结果未知，请先核对原任务')
  },
}
