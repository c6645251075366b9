/*
 * Lists the open project's music a page at a time, next to the form for generating more. Tasks and
 * pieces are merged by `musicItems`, and the count, the pager, the view and the jump after an
 * import all go by that one list. A row with a piece can be played and has a menu; a row with only
 * a task shows how far it is and what can be done about it. The page number is kept in
 * `library.pages.bgm`.
 */
import { html, nothing, type TemplateResult } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { kestoErrors } from '../../../../shared/errors/error-texts.ts'
import * as musicDuration from '../../../../shared/library/music-duration.ts'
import { render } from '../../../frame/render.ts'
import { kesto } from '../../../host/adapter.ts'
import { actionButton } from '../../../kit/component-runtime.ts'
import { workDurationLabel } from '../../../kit/format.ts'
import { icon } from '../../../kit/icon-runtime.ts'
import { status } from '../../../kit/notice.ts'
import { soundRow } from '../../../kit/voice-player.ts'
import { shell } from '../../../state/shell-state.ts'
import { vocaretLocal } from '../../../state/store.ts'
import type { Asset, MusicJob } from '../../../state/types.ts'
import { noProject, projectAssets, titleOf } from '../project-assets.ts'
import { type LibraryTab, library, onPage } from '../tab.ts'
import { generateButton, generateMusic, musicForm } from './generate.ts'
import { type MusicItem, musicItems } from './music-list.ts'
import { musicMenuActions } from './music-menu.ts'

/**
 * Rows on a page. The pager and the jump after an import both use it, so they agree on where a
 * piece stands.
 */
const PAGE = 5

/**
 * The store's tasks may belong to other projects, so they are narrowed to the open one before
 * merging.
 */
const items = (): MusicItem[] =>
  musicItems(
    vocaretLocal.state.liveMusicJobs.filter(({ project }) => project === shell.projectId),
    projectAssets('音频'),
  )

/** The open project's music, and beside it the form that more is made with. */
export const musicTab: LibraryTab = {
  id: 'bgm',
  label: '背景音乐',
  // Tasks count too: one still running and two pieces make 3.
  count: () => items().length,
  view: renderMusic,
  pages: { action: 'music-page', size: () => PAGE, total: () => items().length, unit: '条' },
  drop: { label: '拖入背景音乐', accept: 'audio/*', several: true, take: importMusic },
  buttons:
    () => html`<button type="button" data-action="music-import" ?disabled=${!shell.projectId}>${icon('upload')}导入音乐</button>
    ${generateButton()}`,
  actions: {
    'music-import': () => importMusic(),
    'music-generate': generateMusic,
    'music-resume': kesto.resumeMusic,
    // This id is that of the failed task, taken from its row, not that of a piece.
    async 'music-forget'(id) {
      await kesto.removeAsset(id)
      render()
    },
    ...musicMenuActions,
  },
}

function renderMusic(): TemplateResult {
  if (!shell.projectId) return noProject('music', '背景音乐')
  const shown = onPage(musicTab, items())
  // The key is the piece's id, or the task's while there is none. When the piece arrives the key
  // changes, and the row is built anew instead of being turned into another kind.
  return html`<div class="two">${
    shown.length
      ? html`<ul class="sounds" aria-label="音乐库">${repeat(shown, ({ job, asset }) => asset?.id ?? job!.id, row)}</ul>`
      : html`<div class="ui-empty">${icon('music')}<h2>暂无背景音乐</h2></div>`
  }${musicForm()}</div>`
}

/**
 * A finished task comes with its piece and is drawn as a piece. Without one there must be a task,
 * as an item has at least one of the two.
 */
const row = ({ job, asset }: MusicItem): TemplateResult => (asset ? pieceRow(asset) : jobRow(job!))

function pieceRow(asset: Asset): TemplateResult {
  const { id, url, category = '未分类', tags = [], metadata } = asset
  const name = titleOf(asset) || '背景音乐'
  const kind = category === '未分类' ? '导入音乐' : category
  // Generated music counts as free of voices even without the tag, since the order asks for that.
  // For other music without the tag the row says only that voices are not marked.
  const isPure = category === 'AI 配乐' || tags.includes('纯音乐')
  const about = [kind, workDurationLabel(metadata?.duration), isPure ? '纯音乐' : '人声未标记'].join(' · ')
  const more = html`<button type="button" class="plain icon-only" data-action="music-menu" data-id=${id} aria-label="${name}更多操作"
    title="更多操作" aria-haspopup="dialog" aria-expanded="false">${icon('ellipsis')}</button>`
  return soundRow({ id, name, url, about, end: more })
}

/**
 * Success has no entry, because a successful task either has its piece or is left out of the list.
 * Any other status that reaches `jobRow` needs one, or taking the pair apart throws.
 */
const STATUSES = {
  running: ['running', '生成中…'],
  paused: ['unknown', '已暂停'],
  failed: ['failed', '生成未完成'],
} as const

function jobRow({ id, name = '背景音乐', targetDuration = 30, status, error }: MusicJob): TemplateResult {
  const isRunning = status === 'running'
  const [mark, label] = STATUSES[status as keyof typeof STATUSES]
  // Only a failed task puts its error in place of the line with the target length.
  const about = status === 'failed' ? kestoErrors.message(error) : ''
  return html`<li><button type="button" class="plain icon-only" disabled aria-busy=${isRunning} aria-label="${name}还没有生成">${icon('play')}</button>
    <span><b title=${name}>${name}</b><small title=${about || nothing}>${about || `AI 配乐 · 目标${musicDuration.label(targetDuration)} · 纯音乐`}</small></span>
    <span class="status" role="status" data-status=${mark} title=${error}>${label}</span>${
      status === 'paused' ? actionButton('music-resume', '获取结果', { id }) : nothing
    }${
      status === 'failed'
        ? html`<button type="button" class="plain icon-only" data-action="music-forget" data-id=${id} aria-label="移除${name}" title="移除">${icon('trash-2')}</button>`
        : nothing
    }</li>`
}

/** Without files the user chooses some. */
async function importMusic(files?: File[]): Promise<void> {
  // Noted before the import, so that the new pieces can be told from the old ones afterwards.
  const known = new Set(projectAssets('音频').map(({ id }) => id))
  const { imported } = await kesto.importMusic(shell.projectId, files)
  const first = items().findIndex(({ asset }) => asset && !known.has(asset.id))
  // Turns to the page with the first new piece: at index 7 with 5 rows that is page 1, shown as 2.
  // If nothing new came in, the page stays.
  if (first >= 0) library.pages.bgm = Math.floor(first / PAGE)
  render()
  // When nothing came in, only dropped files get a message; a user who chose none in the file
  // dialog is not told anything.
  if (imported) status(`已导入 ${imported} 条素材`, 'done')
  else if (files) status('文件已存在或格式暂不支持')
}
