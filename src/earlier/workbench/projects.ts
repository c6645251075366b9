/*
 * Keeps the list of projects with the id of the open one, and draws the dialog that manages them.
 * Reads of the store hand out copies; writes go through change, which first takes over what other
 * tabs stored, then edits a copy, and adopts it once it is saved. The dialog reads the store
 * itself but leaves switching, creating and removing to the callbacks in its options. Before it
 * switches or creates, it has the open draft saved, and it stops if that fails.
 */
import { html, nothing } from 'lit-html'
import type { WorkbenchDraft } from './draft.ts'
import { button, type Dialog, drawAnew, field, type Markup, onAction, textOf } from './kit.ts'
import { catchUp, read, write } from './store.ts'

// The projects of this page, each with its draft, and the dialog in which they are chosen, made and deleted.

const PROJECTS_KEY = 'vocaret.projects.v1'
const PER_PAGE = 5
const LONGEST_NAME = 60

/**
 * The name is held twice, here and as draft.project; saveCurrent brings the two together.
 * updatedAt is missing until the first such save.
 */
export interface ProjectRecord {
  id: string
  name: string
  draft: Partial<WorkbenchDraft>
  createdAt: number
  updatedAt?: number
}

/**
 * activeId is the id of a listed project, or empty when none is open.
 */
interface ProjectStoreState {
  version: 1
  activeId: string
  projects: ProjectRecord[]
}

/**
 * An array is also of type object, hence the separate test; null falls at the double negation.
 */
const isProject = ({ id, name, draft }: Partial<ProjectRecord>) =>
  typeof id === 'string' && typeof name === 'string' && !!draft && typeof draft === 'object' && !Array.isArray(draft)

const isState = ({ version, activeId, projects }: Partial<ProjectStoreState>) => {
  if (version !== 1 || !Array.isArray(projects) || !projects.every(isProject)) return false
  // The set drops repeats: ids a, b, a leave 2 against a length of 3, and the state is refused. An
  // empty list passes with an empty activeId.
  const ids = new Set(projects.map(({ id }) => id))
  return ids.size === projects.length && (activeId === '' || ids.has(activeId!))
}

export function createProjectStore(legacy: Partial<WorkbenchDraft>, save = write) {
  // A fresh state is held in memory at first; it is written with the first change.
  let state = read<ProjectStoreState>(PROJECTS_KEY, isState) ?? fresh()

  function fresh(): ProjectStoreState {
    // An id that the old draft carries is kept, so the project goes on under it; an empty one is
    // replaced.
    const id = legacy.projectId || crypto.randomUUID()
    const project = {
      id,
      name: legacy.project || '我的口播工程',
      draft: structuredClone(legacy),
      createdAt: Date.now(),
    }
    return { version: 1, activeId: id, projects: [project] }
  }

  let left = '' // the draft as this tab stored it last

  /** Takes over what other tabs have changed since. Which project is open here is this tab's own, and it stays. */
  function follow() {
    const { activeId } = state
    // Taken before catchUp, which may replace the contents of the state. If another tab has
    // deleted the project that is open here, it is put back at the end of the list, so activeId
    // still points at something and saveCurrent finds its project.
    const open = state.projects.find(({ id }) => id === activeId)
    catchUp(PROJECTS_KEY, state, isState)
    state.activeId = activeId
    if (open && !state.projects.some(({ id }) => id === activeId)) state.projects.push(open)
  }

  /** The next state counts once it is stored. */
  function change(work: (next: ProjectStoreState) => void) {
    // Comes first so that the copy starts from what other tabs stored; otherwise saving would
    // write over their changes.
    follow()
    // The work is done on a copy. If it throws, or saving fails, the state doesn't take on the
    // edit.
    const next = structuredClone(state)
    work(next)
    if (!save(PROJECTS_KEY, next)) throw new Error('浏览器存储不可用，请释放空间后重试')
    state = next
  }

  return {
    get activeId() {
      return state.activeId
    },
    get list() {
      // A copy of the whole list at each read, so callers can't alter the state through it; take
      // it once where it is used repeatedly.
      return structuredClone(state.projects)
    },
    get current() {
      return structuredClone(state.projects.find(({ id }) => id === state.activeId))
    },
    saveCurrent(draft: WorkbenchDraft) {
      const text = JSON.stringify(draft)
      // Without an open project, or with the text that was stored last, there is nothing to write.
      if (!state.activeId || text === left) return
      change(({ projects, activeId }) => {
        // Sure to be found, since follow keeps the open project in the list.
        const project = projects.find(({ id }) => id === activeId)!
        Object.assign(project, {
          draft: structuredClone(draft),
          name: draft.project || project.name,
          updatedAt: Date.now(),
        })
      })
      // Set after change has returned: when saving throws, the same draft is tried again next
      // time.
      left = text
    },
    create(name: string, base: WorkbenchDraft): ProjectRecord {
      const called = name.trim()
      // The length is checked after trimming, so a name of spaces alone is refused as empty.
      if (!called || called.length > LONGEST_NAME) throw new Error('工程名称需为1–60字')
      const draft = { ...structuredClone(base), project: called }
      const project = { id: crypto.randomUUID(), name: called, draft, createdAt: Date.now() }
      change(next => {
        next.projects.push(project)
        // The new project opens by itself only if none is open; otherwise activate has to be
        // called.
        next.activeId ||= project.id
      })
      return structuredClone(project)
    },
    activate(id: string) {
      if (!state.projects.some(project => project.id === id)) throw new Error('工程不存在')
      change(next => {
        next.activeId = id
      })
    },
    remove(id: string) {
      change(next => {
        next.projects = next.projects.filter(project => project.id !== id)
        // When the open project goes, the first that remains takes its place: removing b from a,
        // b, c opens a. After the last one the id is empty.
        if (next.activeId === id) next.activeId = next.projects[0]?.id ?? ''
      })
    },
  }
}

export type ProjectStore = ReturnType<typeof createProjectStore>

interface ProjectUIOptions {
  store: ProjectStore
  dialog(title: string, content?: Markup, actions?: Markup): Dialog
  notify(message: string): void
  /** True when the open project is stored; else the user has been told. */
  saveCurrent(): boolean
  switchTo(id: string): void
  removeProject(id: string): void
  createProject(name: string): void
}

export function createProjectUI(options: ProjectUIOptions) {
  const { store, dialog: open, notify, saveCurrent, switchTo, removeProject, createProject } = options

  function openManager() {
    // Opens at the page with the active project: index 7 gives page 1, the second. Without an
    // active project findIndex yields -1, which is raised to 0.
    let page = Math.floor(
      Math.max(
        0,
        store.list.findIndex(({ id }) => id === store.activeId),
      ) / PER_PAGE,
    )
    const manager = open('工程管理')
    manager.el.classList.add('kx-project-dialog')
    manager.el.id = 'project-manager-dialog'
    const body = manager.el.querySelector<HTMLElement>('.ui-dialog-body')!

    const row = ({ id, name }: ProjectRecord) => {
      const isActive = id === store.activeId
      return html`<li class="line engineering-row ${isActive ? 'chosen' : ''}"><button type="button" class="plain" data-engineering-switch=${id}><b class="cut">${name}</b><small>${isActive ? '当前工程' : '点击切换'}</small></button>
        <button type="button" class="plain danger" data-engineering-delete=${id} aria-label="删除工程 ${name}">删除</button></li>`
    }
    const draw = () => {
      const { list } = store
      const pages = Math.max(1, Math.ceil(list.length / PER_PAGE))
      // Deleting can empty the last page. With 6 projects and page 1 open, one deletion leaves 5
      // and a single page, so page falls back to 0.
      page = Math.max(0, Math.min(page, pages - 1))
      // The target travels as a string; "0" is truthy, so the click handler's test lets the first
      // page through.
      const turn = (to: number, name: string) =>
        button(name, { small: true, disabled: to < 0 || to >= pages, data: { engineeringPage: String(to) } })
      drawAnew(
        body,
        html`<ul class="engineering-list">${list.length ? list.slice(page * PER_PAGE, (page + 1) * PER_PAGE).map(row) : html`<li>暂无工程，点击下方新建工程。</li>`}</ul>
          ${list.length > PER_PAGE ? html`<nav class="line engineering-pagination"><span>共 ${list.length} 个工程</span>${turn(page - 1, '上一页')}<output>${page + 1} / ${pages}</output>${turn(page + 1, '下一页')}</nav>` : nothing}
          ${button('新建工程', { action: 'kx-project-new', variant: 'primary', icon: 'plus' })}<p role="alert" class="error kx-project-error"></p>`,
      )
    }

    function confirmDelete(id: string) {
      const name = store.list.find(project => project.id === id)?.name
      const confirm = open(
        '删除工程？',
        html`<p><b>${name}</b></p><p>该工程的素材引用、创作草稿和本次会话制作记录将被移除，原始素材和已导出的成片会保留。</p>`,
        html`${button('取消', { action: 'kx-project-cancel', variant: 'ghost' })}${button('删除工程', { action: 'kx-project-remove', variant: 'danger' })}`,
      )
      confirm.el.classList.add('kx-project-delete')
      onAction(confirm, 'kx-project-cancel', confirm.close)
      onAction(confirm, 'kx-project-remove', () => {
        // If removing fails, the confirmation stays open and the list isn't redrawn.
        try {
          removeProject(id)
        } catch (error) {
          return notify(`删除失败：${(error as Error).message}`)
        }
        confirm.close()
        draw()
        notify('工程已删除，原始素材和已导出文件已保留')
      })
    }

    function create() {
      const form = open(
        '新建工程',
        html`${field({ id: 'kx-project-name', label: '工程名称' })}<p>新工程独立保存创作草稿和资源引用。</p><p role="alert" class="error" data-project-error></p>`,
        html`${button('取消', { action: 'kx-project-cancel', variant: 'ghost' })}${button('创建工程', { action: 'kx-project-create', variant: 'primary' })}`,
      )
      form.el.classList.add('kx-project-create')
      form.el.querySelector<HTMLElement>('#kx-project-name')!.focus()
      onAction(form, 'kx-project-cancel', form.close)
      onAction(form, 'kx-project-create', () => {
        // The open draft is stored before another project takes its place. On false the form
        // stays, and the user has been told already.
        if (!saveCurrent()) return
        try {
          // What createProject throws is shown inside the form, which keeps the typed name for
          // another try.
          createProject(textOf('#kx-project-name', form.el))
        } catch (error) {
          form.el.querySelector('[data-project-error]')!.textContent = (error as Error).message
          return
        }
        form.close()
        manager.close()
      })
    }

    // One listener on the dialog serves all rows, so draw can replace them without binding
    // anything again.
    manager.el.addEventListener('click', ({ target }) => {
      // The click may land on the name or the small text inside a button.
      const pressed = (target as Element).closest('button')
      if (!pressed || pressed.disabled) return
      const { engineeringPage, engineeringSwitch, engineeringDelete, action } = pressed.dataset
      try {
        if (engineeringPage) {
          page = Number(engineeringPage)
          draw()
        } else if (engineeringSwitch) {
          if (!saveCurrent()) return
          switchTo(engineeringSwitch)
          manager.close()
        } else if (engineeringDelete) confirmDelete(engineeringDelete)
        else if (action === 'kx-project-new') create()
      } catch (error) {
        body.querySelector('.kx-project-error')!.textContent = `操作未完成：${(error as Error).message}`
      }
    })
    draw()
  }

  return { open: openManager }
}
