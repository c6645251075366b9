import { html, nothing } from 'lit-html'
import { repeat } from 'lit-html/directives/repeat.js'
import { kestoErrors } from '../../shared/errors/error-texts.ts'
import { kesto } from '../host/adapter.ts'
import { holdOpen, redraw, vcModal } from '../kit/dialog.ts'
import { $ } from '../kit/html.ts'
import { icon } from '../kit/icon-runtime.ts'
import { endedByKey, takenByLeaving } from '../kit/name-in-place.ts'
import { status } from '../kit/notice.ts'
import { field } from '../kit/ui-components.ts'
import { shell } from '../state/shell-state.ts'
import type { Project } from '../state/types.ts'
import { askToWait, run, save } from './run.ts'
import { drawing } from './screens.ts'
import { refresh } from './workspace.ts'

/** Opens another project, with everything that was kept for it. */
export function openProject(id: string): Promise<void> {
  return run(async () => {
    await save()
    shell.projectId = id
    await refresh()
  })
}

export function newProject(): void {
  if (shell.busy) return void askToWait()
  manager?.close()
  let error = ''
  const tell = (fault: string) => {
    error = fault
    redraw(dialog)
  }
  const create = (event: Event) => {
    event.preventDefault()
    run(async () => {
      await save()
      const name = $<HTMLInputElement>('#name')!
      try {
        shell.projectId = kesto.createProject(name.value)
      } catch (refusal) {
        tell(kestoErrors.message(refusal))
        return name.focus()
      }
      dialog.close()
      await refresh()
    })
  }
  const dialog = vcModal(
    '新建工程',
    () =>
      html`<form id="new-project-form" @submit=${create}>${field(
        '工程名称',
        html`<input id="name" maxlength="80" placeholder="例如：秋季产品介绍" autocomplete="off" aria-invalid=${error ? 'true' : nothing}
          @input=${() => tell('')}>`,
        { error },
      )}</form>`,
    html`<button type="button" class="plain" data-vc-close>取消</button><button class="primary" form="new-project-form">创建工程</button>`,
    { id: 'dialog' },
  )
  $('#name')!.focus()
}

let manager: HTMLDialogElement | undefined
let page = 1
let renaming: { id: string; saving?: boolean; invalid?: boolean } | undefined

const pageSize = () => (innerHeight < 680 ? 3 : innerHeight < 820 ? 4 : 5)
const pageCount = () => Math.max(1, Math.ceil(shell.data.projects.length / pageSize()))

export function openManager(): void {
  page =
    Math.floor(
      Math.max(
        0,
        shell.data.projects.findIndex(({ id }) => id === shell.projectId),
      ) / pageSize(),
    ) + 1
  renaming = undefined
  manager = vcModal('工程管理', list, footer, {
    id: 'project-manager-dialog',
    closeLabel: '关闭工程管理',
    closed: () => {
      manager = undefined
      removeEventListener('resize', redrawManager)
    },
  })
  addEventListener('resize', redrawManager)
}

/** Shows what has become of the projects; a name that is being typed stays. */
export function redrawManager(): void {
  if (!manager) return
  page = Math.min(page, pageCount())
  redraw(manager)
}

const list = () => {
  const rows = shell.data.projects.slice((page - 1) * pageSize(), page * pageSize())
  return html`<ul class="projects" id="engineering-list" @focusout=${leaveName}>${
    rows.length
      ? repeat(
          rows,
          ({ id }) => id,
          project => html`<li>${project.id === renaming?.id ? editor(project) : row(project)}</li>`,
        )
      : html`<li>暂无工程，点击下方新建工程。</li>`
  }</ul>`
}

const row = (project: Project) => {
  const { id, name } = project
  const current = id === shell.projectId
  const open = () => {
    manager!.close()
    if (!current) openProject(id)
  }
  return html`<button type="button" class="plain" data-engineering-switch=${id} title=${name} aria-current=${current || nothing}
      @click=${open}>${icon('folder-open')}<span class="cut">${name}</span>${current ? html`<small>当前工程</small>` : nothing}</button>
    <button type="button" class="plain icon-only" data-engineering-rename=${id} aria-label="修改工程名称" title="修改工程名称"
      @click=${() => rename(id)}>${icon('pencil')}</button>
    <button type="button" class="plain icon-only" data-engineering-delete=${id} aria-label="删除工程 ${name}" title="删除工程 ${name}"
      @click=${() => run(() => askToDelete(project))}>${icon('trash-2')}</button>`
}

const editor = ({
  id,
  name,
}: Project) => html`<input data-engineering-name=${id} maxlength="80" aria-label="工程名称" value=${name}
    aria-invalid=${renaming?.invalid ? 'true' : nothing} @keydown=${nameKeys}>
  <button type="button" class="plain icon-only" data-engineering-save=${id} aria-label="保存工程名称" title="保存工程名称"
    ?disabled=${renaming?.saving} @click=${() => saveName()}>${icon('check')}</button>
  <button type="button" class="plain icon-only" data-engineering-cancel=${id} aria-label="取消修改" title="取消修改"
    @click=${() => endRename()}>${icon('x')}</button>`

const footer = () => html`<small>共 ${shell.data.projects.length} 个工程</small>
  <div class="line" ?hidden=${pageCount() === 1}>
    <button type="button" class="plain icon-only" data-engineering-page=${page - 1} aria-label="上一页工程" ?disabled=${page === 1}
      @click=${() => turn(page - 1)}>${icon('chevron-left')}</button>
    <output aria-live="polite" tabindex="-1">${page} / ${pageCount()}</output>
    <button type="button" class="plain icon-only" data-engineering-page=${page + 1} aria-label="下一页工程" ?disabled=${page === pageCount()}
      @click=${() => turn(page + 1)}>${icon('chevron-right')}</button>
  </div>
  <button type="button" class="primary" id="new-project" @click=${newProject}>${icon('plus')}新建工程</button>`

function turn(to: number) {
  page = to
  renaming = undefined
  redrawManager()
  if (document.activeElement?.matches('body, :disabled')) manager?.querySelector('output')?.focus()
}

function rename(id: string) {
  renaming = { id }
  redrawManager()
  const input = manager!.querySelector<HTMLInputElement>('[data-engineering-name]')!
  input.focus()
  input.select()
}

function endRename(focusBack = true) {
  if (!renaming || renaming.saving) return
  const { id } = renaming
  renaming = undefined
  redrawManager()
  if (focusBack) manager?.querySelector<HTMLElement>(`[data-engineering-rename="${CSS.escape(id)}"]`)?.focus()
}

const nameKeys = endedByKey(keep => (keep ? saveName() : endRename()))
const leaveName = takenByLeaving('li:has([data-engineering-name])', () => saveName(true))

/** Who `goesOn` with something else keeps the focus there. */
async function saveName(goesOn = false) {
  if (!renaming || renaming.saving) return
  const edited = renaming
  const input = manager!.querySelector<HTMLInputElement>('[data-engineering-name]')!
  Object.assign(edited, { saving: true, invalid: false })
  redrawManager()
  try {
    await kesto.renameProject(edited.id, input.value)
    await refresh()
    edited.saving = false
    if (renaming === edited) endRename(!goesOn)
    else redrawManager()
  } catch (error) {
    Object.assign(edited, { saving: false, invalid: true })
    redrawManager()
    if (!goesOn) input.focus()
    status((error as Error).message)
  }
}

/** Say what else goes with a project, line by line. */
export const projectLosses: ((id: string) => string[] | Promise<string[]>)[] = []
/** The same of what is still being made there: it can't be deleted before. */
export const projectWork: ((id: string) => string[])[] = []

async function askToDelete({ id, name }: Project) {
  const losses = (await Promise.all(projectLosses.map(tell => tell(id)))).flat()
  const work = projectWork.flatMap(tell => tell(id))
  const remove = () =>
    run(async () => {
      removing = true
      holdOpen(dialog, true) // it can't be stopped any more
      try {
        await save()
        await kesto.deleteProject(id)
        if (id === shell.projectId) {
          shell.projectId = shell.loadedProject = ''
          shell.route = 'assets' // whom the next project is made with
          drawing.screens.assets?.enter?.()
        }
        dialog.close()
        await refresh({ loadDraft: true })
        redrawManager()
        manager?.querySelector('h2')?.focus() // its button is gone, and the next one deletes another
        status('工程已删除，原始素材和已导出成片已保留', 'done')
      } finally {
        removing = false
        holdOpen(dialog, false)
      }
    })
  let removing = false
  const dialog = vcModal(
    '删除工程？',
    html`<h3>${name}</h3><p>该工程的素材记录、人设和制作记录将被移除，原始素材和已导出的成片会保留。</p>${
      losses.length ? html`<p class="lines">${losses.join('\n')}</p>` : nothing
    }${work.length ? html`<p class="lines warning">${work.join('\n')}</p>` : nothing}`,
    () => html`<button type="button" class="plain" data-vc-close data-engineering-delete-cancel ?disabled=${removing}>取消</button>
      <button type="button" class="danger" data-engineering-delete-confirm ?disabled=${removing || !!work.length} @click=${remove}>删除工程</button>`,
    { id: 'engineering-delete-dialog' },
  )
}
