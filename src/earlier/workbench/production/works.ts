/*
 * Draws the succeeded tasks of the session as cards and answers the buttons on them. The ticked
 * ids live in bench.selected, which the checkboxes, the publish label and selectedWorks share. A
 * card's button carries the task's id in its action name, and the handlers look the task up again
 * by that id. There they part: a single creation goes to bench.creator, an entry of a batch gets a
 * demonstration picture or the export dialog.
 */
import { html, nothing } from 'lit-html'
import { choice } from '../../../page/kit/ui.ts'
import type { Actions } from '../actions.ts'
import type { Workbench } from '../bench.ts'
import { saveFile } from '../creator/single.ts'
import { button, emptyState, type Markup, onAction, pageHeading, statusMark } from '../kit.ts'
import { showPicture } from './preparation-actions.ts'
import type { ProductionTask } from './tasks.ts'

// What has been made in this visit. A single narration is a video; an entry of a batch stands for one.

const worksOf = ({ session }: Workbench) => session.tasks.filter(({ state }) => state === 'succeeded')
/**
 * Goes through worksOf, so a ticked id whose task is not succeeded drops out. The order is that of
 * the session's tasks, not that of ticking.
 */
export const selectedWorks = (bench: Workbench) => worksOf(bench).filter(({ id }) => bench.selected.has(id))

const publishLabel = (bench: Workbench) => `发布准备${bench.selected.size ? ` · ${bench.selected.size}条` : ''}`

function card({ selected, library }: Workbench, task: ProductionTask): Markup {
  const { id, title, snapshot, outputURL, outputPoster } = task
  // The defaults stand in for undefined alone; an empty personName would be shown as empty.
  const { outputFrame: frame, personName = '人物', appearanceName, allocation } = snapshot
  // Used when the task has no outputURL: the card then shows this video's poster, or the presenter
  // picture if the allocation chose none.
  const video = allocation?.selected?.video
  return html`<article class="lib-card" data-single-snapshot=${task.singleCreation ? JSON.stringify(snapshot) : nothing}>
    <label class="choice">${choice(html`<input type="checkbox" data-work=${id} ?checked=${selected.has(id)}>`)}选择作品 ${statusMark('演示', 'info')}</label>
    ${outputURL ? html`<video controls playsinline src=${outputURL} poster=${outputPoster ?? nothing}></video>` : html`<img src=${video ? library.posterFor(video.id) : 'assets/presenter.jpg'} alt="作品封面">`}
    <small>${personName}${appearanceName ? ` · ${appearanceName}` : ''}</small><h3>${title}</h3>${frame ? html`<small>${frame.width}×${frame.height} · ${frame.ratio}</small>` : nothing}
    <footer class="line">${button('预览视频', { action: `work-${id}`, small: true })}${button('导出视频', { action: `export-${id}`, small: true, variant: 'ghost', icon: 'download' })}</footer></article>`
}

export function worksPage(bench: Workbench): Markup {
  const works = worksOf(bench)
  if (!works.length)
    return html`${pageHeading('我的作品')}${emptyState('还没有完成的作品', '完成口播制作后，在这里预览、导出和发布。', button('去创作', { action: 'go-editor', variant: 'primary' }))}`
  return html`${pageHeading('我的作品', '', button(html`<span data-publish-label>${publishLabel(bench)}</span>`, { action: 'prepare-publish', variant: 'primary', icon: 'right' }))}
    <div class="line"><span>${works.length} 条作品</span>${button('全选作品', { action: 'select-works', small: true, variant: 'ghost' })}</div>
    <div class="vc-works lib-grid">${works.map(work => card(bench, work))}</div>`
}

/**
 * The ids form a set, so ticking the same work twice counts once. The label is written by the same
 * function that the page uses, which keeps both wordings equal.
 */
export function tickWork(bench: Workbench, id: string, isChosen: boolean) {
  if (isChosen) bench.selected.add(id)
  else bench.selected.delete(id)
  const label = document.querySelector('[data-publish-label]')
  if (label) label.textContent = publishLabel(bench)
}

/**
 * Searches all tasks of the session, finished or not, and gives undefined for an id that is gone;
 * the handlers below allow for that.
 */
const find = ({ session }: Workbench, id: string) => session.tasks.find(task => task.id === id)

function exportSettings(bench: Workbench) {
  // These rows are there to be read. Of them only the resolution depends on the draft, and the
  // download below saves the same test film whatever they say.
  const rows = [
    ['格式', 'MP4 · H.264 + AAC'],
    ['帧率', '30fps'],
    ['分辨率', bench.draft.ratio === 'portrait' ? '1080×1920' : '1920×1080'],
    ['命名', '项目 / 批次 / 序号'],
  ]
  const dialog = bench.dialog(
    '导出设置',
    html`<p>${statusMark('演示', 'info')} 批量条目没有成片，导出的是一段测试视频。</p>
      <dl>${rows.map(([name, value]) => html`<div class="line"><dt>${name}</dt><dd class="end">${value}</dd></div>`)}</dl>
      <label class="choice">${choice(html`<input type="checkbox" checked>`)}另存封面</label>`,
    button('下载视频', { action: 'export-download', variant: 'primary', icon: 'download' }),
  )
  // Bound to this dialog, which is why the action isn't listed in worksActions.
  onAction(dialog, 'export-download', () => {
    saveFile('assets/codec-test.mp4', '岚音-视频演示.mp4')
    bench.notify('下载已开始')
  })
}

export const worksActions: Actions<Workbench> = {
  'select-works'(bench) {
    // Adds to what is ticked already; ids that are in the set stay as they are.
    for (const { id } of worksOf(bench)) bench.selected.add(id)
    bench.render()
  },
  'prepare-publish'(bench) {
    // With nothing ticked the user stays on this page and gets a word about it.
    if (bench.selected.size) bench.go('publish')
    else bench.notify('请先勾选要发布的作品')
  },
  'work-'(bench, id) {
    const task = find(bench, id)
    // Without a task the picture still opens, under a general title.
    if (task?.singleCreation) bench.creator.showResult(task)
    else showPicture(bench, task ? `${task.title} · 演示` : '人物视频预览')
  },
  'source-': bench => showPicture(bench, '人物视频预览'),
  cover: bench => showPicture(bench, '封面检查'),
  'export-'(bench, id) {
    const task = find(bench, id)
    // A single creation downloads at once; an entry of a batch, and an unknown id too, gets the
    // settings dialog first.
    if (task?.singleCreation) bench.creator.download(task)
    else exportSettings(bench)
  },
  'test-film': bench =>
    void bench.dialog('视频预览', html`<video controls playsinline src="assets/codec-test.mp4"></video>`),
  'selected-works': bench =>
    void bench.dialog(
      '已选作品',
      html`<ul class="vc-list">${selectedWorks(bench).map(({ title }) => html`<li class="vc-item">${title}</li>`)}</ul>`,
    ),
}
