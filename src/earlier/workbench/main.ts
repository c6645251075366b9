/*
 * Runs the workbench page: it restores the draft and projects from browser storage, joins the
 * library, creator, projects and publishing parts through one shared bench object, and draws the
 * page for the current route. The draft is one object changed in place, because several parts hold
 * a reference to it. Clicks, field changes and hash changes alter the draft or the bench, after
 * which render draws again and persistDraft stores. The set-up order matters: shell, library and
 * bench must all exist before the first render at the end.
 */
import { html, nothing } from 'lit-html'
import { startPage } from '../../page/kit/start.ts'
import { renderSingleDemo } from '../demo/single-demo-renderer.ts'
import type { SingleSnapshot } from '../shared/single-creation-model.ts'
import { type Actions, act } from './actions.ts'
import type { ProjectSession, Workbench } from './bench.ts'
import { createSingleCreator } from './creator/single.ts'
import { initial, type MediaKind, NO_PROJECT, type WorkbenchDraft, type WorkbenchPerson } from './draft.ts'
import {
  bindInteractions,
  button,
  type Choice,
  createShell,
  type Dialog,
  drawAnew,
  initTheme,
  type Markup,
  notify,
  openDialog,
  pageHeading,
  segment,
  setTheme,
  skinChoices,
  statusMark,
} from './kit.ts'
import { createLibrary } from './library/controller.ts'
import { DRAFT_KEY } from './library/library.ts'
import { emptyProject } from './library/model.ts'
import { release } from './media-files.ts'
import { paginateDialog, paginateScreen } from './paging.ts'
import { migratePreparation, type PreparedMedia } from './production/preparation.ts'
import { preparationActions, stopSample } from './production/preparation-actions.ts'
import { mediaKinds, registerMedia } from './production/prepared-media.ts'
import { activeTask, captionStyle, paintCaption, preview } from './production/preview.ts'
import { queueActions, queuePage, setFilter, stagePage, startTasks } from './production/queue.ts'
import { makeTasks, type ProductionTask } from './production/tasks.ts'
import { tickWork, worksActions, worksPage } from './production/works.ts'
import { createProjectStore, createProjectUI } from './projects.ts'
import { accountActions } from './publishing/account-actions.ts'
import { firstAccounts } from './publishing/account-list.ts'
import { createPlatformUI } from './publishing/accounts.ts'
import {
  emptyForm,
  firstForm,
  publishActions,
  publishFooter,
  publishPage,
  publishQueuePage,
  updatePublishSummary,
} from './publishing/publish.ts'
import { installCustomSelects } from './select.ts'
import { read, refill, write, writeOnce } from './store.ts'
import { editorView } from './views/editor-view.ts'

// The first workbench of this product, a page that works without any back end: where ideas for batches are tried.

const THEME = { storageKey: 'vocaret.m1.theme', defaultTheme: 'graphite' }
const PERSON_KEY = 'vocaret.m1.person'

const root = startPage('岚音口播 · 早期工作台')
root.id = 'app'
initTheme(THEME)
bindInteractions()
installCustomSelects()

// ---------- What was stored ----------

const isRecord = (value: object) => !Array.isArray(value)
/**
 * The raw text is kept beside the parsed draft, so the backup depends only on something being
 * stored, not on its being readable as a record.
 */
const storedText = localStorage.getItem(DRAFT_KEY)
const storedDraft = read<WorkbenchDraft>(DRAFT_KEY, isRecord)
if (storedText) writeOnce('vocaret.m1.draft.backup.0.1.1', storedText)
const stored = migratePreparation({ ...initial, ...storedDraft }, read<WorkbenchPerson>(PERSON_KEY, isRecord))
/**
 * Later spreads win: defaults, then what was stored, and 'inherit' over both when no draft was
 * stored. With a stored draft the last spread adds nothing.
 */
const draft: WorkbenchDraft = { ...initial, ...stored.draft, ...(!storedDraft && { voiceMode: 'inherit' }) }
const accounts = firstAccounts()
const projects = createProjectStore(draft)
const current = projects.current
if (current) {
  // A draft of another project is overlaid with the current project's own. For the same project
  // the live draft is passed last, as a copy, because refill changes the very object it would
  // otherwise read from.
  if (draft.projectId !== current.id) Object.assign(draft, current.draft)
  else refill(draft, current.draft, { ...draft })
}
Object.assign(draft, { projectId: current?.id ?? '', project: current?.name ?? NO_PROJECT })

/**
 * Sessions of projects that were left during this visit, by project id. The map itself is not
 * written to storage here.
 */
const sessions = new Map<string, ProjectSession>()
/**
 * Each session gets its own copy of the person, since the voice field changes it in place.
 */
const newSession = (publishForm = emptyForm()): ProjectSession => ({
  tasks: [],
  publications: [],
  publishForm,
  person: structuredClone(stored.person),
})

// ---------- Pages ----------

interface Page {
  title: string
  draw(bench: Workbench): Markup
  footer?(bench: Workbench): Markup
}

const noProject = () =>
  pageHeading('创作准备', '先创建或选择一个工程。', button('工程管理', { action: 'projects', variant: 'primary' }))
const prepare = ({ draft, library }: Workbench) => (draft.projectId ? library.renderPreparation() : noProject())
const isBatch = ({ draft }: Workbench) => draft.mode === 'batch'

const routes: Record<string, Page> = {
  prepare: { title: '创作准备', draw: prepare },
  editor: {
    title: '口播创作',
    draw(bench) {
      // Without a project this falls through to the prompt to create or choose one.
      if (!bench.draft.projectId) return prepare(bench)
      if (isBatch(bench)) return bench.library.renderBatch()
      const modes: readonly Choice[] = [
        ['single', '单条创作'],
        ['batch', '批量创作'],
      ]
      return html`${pageHeading(
        '口播创作',
        '',
        segment('创作数量', 'single', modes, mode => ({ action: `lib-mode-${mode}` })),
      )}${bench.creator.view()}<section class="lib-details">${bench.library.renderSingleResources()}</section>`
    },
    // Repeats the conditions of draw, so the creator's footer appears only together with the
    // creator's view.
    footer: bench => (bench.draft.projectId && !isBatch(bench) ? bench.creator.footer() : nothing),
  },
  queue: { title: '创作队列', draw: queuePage },
  works: { title: '我的作品', draw: worksPage },
  publishqueue: { title: '发布队列', draw: publishQueuePage },
  platforms: { title: '平台账号', draw: () => platformUI.view() },
  settings: { title: '设置与关于', draw: settingsPage },
  account: { title: '星图账号', draw: accountPage },
  stage: { title: '阶段检查', draw: stagePage },
  publish: {
    title: '发布准备',
    draw: publishPage,
    footer: bench => (bench.selected.size ? publishFooter(bench) : nothing),
  },
}

function settingsPage(): Markup {
  const rows = [
    ['工程 / 人物 / 成片', '本机资料'],
    ['跨项目复用', '同账号、同设备'],
    ['默认格式', 'MP4 · H.264 + AAC · 30fps'],
    ['重名处理', '自动追加序号'],
  ]
  return html`${pageHeading('设置与关于')}<section class="lib-details"><h2>保存与导出</h2><dl>${rows.map(([name, value]) => html`<div class="line"><dt>${name}</dt><dd class="end">${value}</dd></div>`)}</dl>${button('界面皮肤', { action: 'theme' })}</section>`
}

function accountPage(): Markup {
  return html`${pageHeading('星图账号', '账号、积分和产品权益由统一后台提供。')}<section class="lib-details"><h2 class="line">我的账号 ${statusMark('未登录', 'info')}</h2></section>`
}

/**
 * Also has a side effect: 'people' and 'assets' are no routes but tabs of the preparation page, so
 * '#assets' sets that tab and yields 'prepare'. Unknown values yield 'prepare' too, and hasOwn
 * keeps inherited names such as 'toString' from counting as routes.
 */
function resolveRoute(value: string): string {
  if (value === 'people' || value === 'assets') bench.preparationTab = value
  return Object.hasOwn(routes, value) ? value : 'prepare'
}

// ---------- The page ----------

/** By these a control is found again after a drawing. */
const FOCUS_MARKS = [
  ...['data-caption-preset', 'data-caption-field', 'data-lib-batch-tab', 'data-editor-tab', 'data-action'],
  ...['data-group-field', 'data-single-role', 'data-single-person', 'data-single-voice'],
]

/**
 * Describes the focused control as a selector, because the element itself may not survive the
 * drawing. An id is preferred; undefined means that render leaves the focus alone.
 */
function sameControl(): string | undefined {
  const focused = document.activeElement
  // A list of the page stands for a plain one, which carries the marks, and finds its focus by itself.
  if (!focused || focused === document.body || focused.matches('[data-native-select-trigger]')) return undefined
  if (focused.id) return `#${CSS.escape(focused.id)}`
  // The order of FOCUS_MARKS decides for a control that carries several marks.
  const mark = FOCUS_MARKS.find(mark => focused.hasAttribute(mark))
  return mark && `[${mark}="${CSS.escape(focused.getAttribute(mark)!)}"]`
}

/** Where the caret is; a number field has none to be set. */
const caretIn = ({ selectionStart, selectionEnd }: HTMLInputElement) =>
  selectionStart === null || selectionStart === undefined ? undefined : ([selectionStart, selectionEnd] as const)

function render() {
  // Focus and caret have to be read before anything is drawn.
  const focused = sameControl()
  const caret = focused && caretIn(document.activeElement as HTMLInputElement)
  const { route } = bench
  const shown = routes[route]!
  Object.assign(shell.page.dataset, { currentRoute: route, currentPublishTab: bench.publishTab })
  // Footer bars are appended to main, outside the page element, so drawing the page would not
  // remove those of the previous route.
  for (const bar of shell.main.querySelectorAll('.vc-commandbar, .sc-commandbar')) bar.remove()
  for (const media of document.querySelectorAll<HTMLMediaElement>('video, audio')) media.pause()
  shell.update({ route, label: shown.title, projectName: draft.project })
  drawAnew(shell.page, shown.draw(bench))
  shell.page.scrollTop = 0
  // The stage page shows the caption of its active task as that was when the task was made, and
  // the draft's if there is no active task.
  paintCaption(route === 'stage' ? (activeTask(bench)?.snapshot ?? draft) : bench.library.captionInput())
  const footer = document.createElement('div')
  drawAnew(footer, shown.footer?.(bench) ?? nothing)
  // The footer is drawn in a detached element and its children are moved, so they become direct
  // children of main. Spreading first fixes the list, as the live collection shrinks while they
  // move.
  shell.main.append(...footer.children)
  // Paging works on what was just drawn, and the page number it answers with replaces the one
  // asked for.
  bench.listPage = paginateScreen(shell.page, route === 'works' ? 3 : 4, bench.listPage)
  updatePublishSummary(bench)
  if (!focused) return
  const again = document.querySelector<HTMLInputElement>(focused)
  again?.focus({ preventScroll: true })
  if (caret) again?.setSelectionRange?.(...caret)
}

function go(value: string) {
  // Has to happen before the route changes, while the publish page is still drawn.
  if (bench.route === 'publish') updatePublishSummary(bench)
  bench.listPage = 0
  bench.route = resolveRoute(value)
  // The hashchange event comes later and finds the route already set, so its listener doesn't draw
  // a second time. An alias such as 'assets' ends up as 'prepare' in the address.
  location.hash = bench.route
  render()
  shell.page.querySelector<HTMLElement>('h1')?.focus({ preventScroll: true })
}

function dialog(title: string, content?: Markup, actions?: Markup): Dialog {
  const opened = openDialog({ title, content, actions, wide: true })
  paginateDialog(opened.el)
  return opened
}

/**
 * The one pending delayed save, shared by bench.save, which sets it, and persistDraft, which
 * cancels it.
 */
let saving: ReturnType<typeof setTimeout> | undefined

/**
 * Stores at once and answers whether that worked instead of throwing; removeProject relies on the
 * answer before it deletes anything.
 */
function persistDraft(): boolean {
  clearTimeout(saving)
  try {
    projects.saveCurrent(draft)
    // A refused write is turned into an exception, so that it meets errors from saveCurrent in one
    // catch. If the draft is refused, the person isn't tried.
    if (!write(DRAFT_KEY, draft) || !write(PERSON_KEY, bench.session.person)) throw new Error()
  } catch {
    notify('浏览器存储不可用，当前草稿仅保留在当前工程')
    return false
  }
  const told = document.querySelector('[data-save]')
  if (told) told.textContent = '已保存到此浏览器'
  return true
}

const shell = createShell(root, {
  brand: '岚音口播',
  projectName: draft.project,
  active: '',
  accountLabel: '我的账号',
  preview: true,
  nav: [
    { id: 'prepare', label: '创作准备', icon: 'folder' },
    { id: 'editor', label: '口播创作', icon: 'spark' },
    { id: 'queue', label: '创作队列', icon: 'queue' },
    { id: 'works', label: '我的作品', icon: 'film' },
    { id: 'publishqueue', label: '发布队列', icon: 'clock' },
  ],
  bottomNav: [{ id: 'platforms', label: '平台账号', icon: 'monitor' }],
})
// Taken before createLibrary receives the draft and could change it.
writeOnce('vocaret.m1.draft.backup.0.1.3-before-library', draft)

const modes = (key: 'mode' | 'source' | 'runMode', choices: readonly Choice[]): Markup =>
  segment(
    key === 'mode' ? '创作数量' : key === 'source' ? '文案来源' : '制作模式',
    String(draft[key]),
    choices,
    value => ({ set: key, value }),
  )

const library = createLibrary({
  draft,
  render,
  notify,
  dialog,
  go,
  // bench and library don't have their values yet at this point. The arrow functions put off
  // reading them, so createLibrary may store these callbacks but must not call them while it is
  // being built.
  startTasks: entries => startTasks(bench, entries),
  renderEditorPanel: tab =>
    editorView({
      draft: { ...draft, ...library.captionInput() },
      modes,
      preview: title => preview(bench, title),
      editorTab: tab,
      panelOnly: true,
      captionAdvancedOpen: bench.captionAdvancedOpen,
    }),
})

/**
 * Addresses of finished recordings. Tasks go on pointing to them, so they are only revoked when
 * the page is left.
 */
const singleURLs: string[] = []

/** A narration is recorded while it plays. Meanwhile another project may be opened, and lists be replaced. */
async function onGenerate(snapshot: SingleSnapshot): Promise<ProductionTask> {
  // Taken before the wait: a recording started in project A is filed under A even if B is open
  // when it ends.
  const { session } = bench
  const sourceURL = library.urlFor(snapshot.videoResourceId)
  if (!sourceURL) throw new Error('视频文件不可用，请重新选择文件')
  const { url: outputURL, extension: outputExtension } = await renderSingleDemo({ sourceURL, snapshot })
  singleURLs.push(outputURL)
  // Makes one ordinary task and overlays it with a finished state, since the output already
  // exists.
  const [made] = makeTasks(1, snapshot as object)
  const task: ProductionTask = {
    ...made!,
    phase: 4,
    state: 'succeeded',
    artifact: 'demo_ready',
    billing: 'simulated',
    singleCreation: true,
    outputURL,
    outputExtension,
    outputPoster: library.posterFor(snapshot.videoResourceId),
  }
  // The list is looked up only now, after the wait, because an earlier reference could be to a
  // list that has since been replaced.
  session.tasks.push(task)
  persistDraft()
  return task
}

/**
 * Draft, accounts and library are set once, but session is replaced on every project switch. Code
 * that runs later should therefore read bench.session when it needs it and not hold on to an old
 * one, unless it means the project it started in.
 */
const bench: Workbench = {
  draft,
  accounts,
  library,
  media: {},
  session: newSession(firstForm()),
  creator: createSingleCreator({ draft, library, render, dialog, notify, persistDraft, onGenerate, go }),
  route: 'editor',
  preparationTab: 'people',
  editorTab: 'content',
  publishTab: 'time',
  platformTab: '抖音',
  platformPage: 0,
  filter: 'all',
  listPage: 0,
  activeTask: '',
  selected: new Set(),
  captionAdvancedOpen: false,
  personVideoURL: '',
  render,
  go,
  dialog,
  notify,
  persistDraft,
  save() {
    clearTimeout(saving)
    // Each call restarts the wait, so a run of keystrokes less than 250 ms apart is stored once,
    // after the last.
    saving = setTimeout(persistDraft, 250)
  },
}

// ---------- Projects ----------

function switchProject(id: string) {
  // The session is put away only if the project being left is still listed; otherwise the session
  // that removeProject has just deleted would come back.
  if (projects.list.some(project => project.id === draft.projectId)) sessions.set(draft.projectId, bench.session)
  projects.activate(id)
  const { name, draft: own } = projects.current!
  // Defaults come first, so fields missing from the project's own draft don't keep the previous
  // project's values; id and name come last and win.
  refill(draft, initial, own, { projectId: id, project: name })
  bench.session = sessions.get(id) ?? newSession()
  bench.selected.clear()
  // The route is set before the hash, so the hashchange listener sees no difference.
  Object.assign(bench, { personVideoURL: '', editorTab: 'content', route: 'prepare', listPage: 0 })
  library.batchTab = 'groups'
  location.hash = 'prepare'
  persistDraft()
  render()
}

const projectUI = createProjectUI({
  store: projects,
  dialog,
  notify,
  // The library goes first; if it can't be stored, the draft isn't tried and the answer is false.
  saveCurrent: () => library.persist() && persistDraft(),
  switchTo: switchProject,
  createProject(name) {
    const { id } = projects.create(name, { ...initial, title: '', script: '', direction: '' })
    // The library's entry must exist before switchProject, which draws the preparation page for
    // this id.
    library.state.projects[id] = emptyProject()
    switchProject(id)
    library.persist()
  },
  removeProject(id) {
    // Both stores have to accept a write before anything is deleted. Otherwise this throws with
    // the project still in place.
    if (!library.persist() || !persistDraft()) throw new Error('请先恢复本地保存')
    projects.remove(id)
    delete library.state.projects[id]
    sessions.delete(id)
    if (id === draft.projectId) {
      // After the removal the store may name another active project, which is opened. If it names
      // none, the draft returns to the defaults with no project.
      if (projects.activeId) switchProject(projects.activeId)
      else {
        refill(draft, initial, { projectId: '', project: NO_PROJECT, title: '', script: '' })
        bench.session = newSession()
        bench.selected.clear()
        render()
      }
    }
    // Stores the library once more, now without the removed project.
    library.persist()
  },
})
const platformUI = createPlatformUI({ accounts, render, notify, dialog })

// ---------- What the user does ----------

const actions: Actions<Workbench> = {
  ...preparationActions,
  ...queueActions,
  ...worksActions,
  ...publishActions,
  ...accountActions,
  'go-': (_, route) => go(route),
  settings: () => go('settings'),
  theme: () => void dialog('界面皮肤', skinChoices()),
  projects: projectUI.open,
}

/**
 * For changes of the screen alone: nothing is stored.
 */
const drawWith = (change: Partial<Workbench>) => {
  Object.assign(bench, change)
  render()
}
/**
 * For choices that belong to the draft: stored at once, without the delay of bench.save.
 */
const keepInDraft = (change: Partial<WorkbenchDraft>) => {
  Object.assign(draft, change)
  persistDraft()
  render()
}

/** What a press on something with such a mark does; the first that is found decides. */
const presses: Record<string, (value: string, pressed: HTMLElement) => void> = {
  prepTarget: tab => drawWith({ preparationTab: tab as Workbench['preparationTab'] }),
  route: go,
  publishTab(tab) {
    updatePublishSummary(bench)
    drawWith({ publishTab: tab as Workbench['publishTab'] })
  },
  listPage: page => drawWith({ listPage: Number(page) }),
  platformTab: platformTab => drawWith({ platformTab, platformPage: 0 }),
  editorTab: editorTab => drawWith({ editorTab }),
  speechTemplate: speechTemplate => keepInDraft({ speechTemplate }),
  subtitleTemplate: subtitlePreset => keepInDraft({ subtitlePreset, subtitle: 'template' }),
  // The data-set attribute names the draft's field and data-value its new value, which is kept as
  // text.
  set(key, { dataset }) {
    Object.assign(draft, { [key]: dataset.value })
    bench.save()
    render()
    // The focus is restored by hand because data-set is not among the FOCUS_MARKS.
    document.querySelector<HTMLElement>(`[data-set="${key}"][data-value="${dataset.value}"]`)?.focus()
  },
  filter: filter => setFilter(bench, filter),
  themeChoice(id) {
    setTheme(id, THEME)
    for (const choice of document.querySelectorAll<HTMLElement>('[data-theme-choice]')) {
      const isChosen = choice.dataset.themeChoice === id
      choice.ariaChecked = String(isChosen)
      // Only the chosen skin stays in the tab order. The choices are updated in place, without a
      // drawing.
      choice.tabIndex = isChosen ? 0 : -1
    }
  },
  action(action, pressed) {
    // The creator is asked first, then the platform accounts; the general actions run only if
    // neither has handled the press.
    if (!bench.creator.handle(action, pressed) && !platformUI.handle(action, pressed))
      act(actions, bench, action, pressed)
  },
}
/**
 * Turns a dataset key into its attribute: 'publishTab' becomes 'data-publish-tab'.
 */
const marked = (mark: string) => `data-${mark.replace(/[A-Z]/g, letter => `-${letter.toLowerCase()}`)}`

document.addEventListener('click', ({ target }) => {
  for (const [mark, press] of Object.entries(presses)) {
    // The order of the table decides, not the nesting: an outer element marked data-route wins
    // over the data-action button inside it that was pressed.
    const pressed = (target as Element).closest<HTMLElement>(`[${marked(mark)}]`)
    if (pressed) return press(pressed.dataset[mark]!, pressed)
  }
})

const DRAWN_AGAIN = ['voice', 'voiceMode', 'ratio', 'batchType', 'runMode', 'background']

/**
 * Takes a value only if the field's id is a key of the draft, and answers whether it was. Inputs
 * give text, so count is converted: '12' becomes 12.
 */
function takeField({ id, value }: HTMLInputElement): boolean {
  if (!id || !Object.hasOwn(draft, id)) return false
  Object.assign(draft, { [id]: id === 'count' ? Number(value) : value })
  bench.save()
  return true
}

document.addEventListener('input', ({ target }) => {
  updatePublishSummary(bench)
  const field = target as HTMLInputElement
  // While the script is typed only its counter is updated; a full drawing at each key would
  // disturb the field.
  if (!takeField(field) || field.id !== 'script') return
  const count = document.getElementById('script-count')
  const { length } = field.value
  // Reckons four characters to a second: 200 characters give 50 seconds.
  if (count) count.textContent = `${length} 字 · 朗读约 ${Math.round(length / 4)} 秒`
})

/**
 * Form values are text; this restores the types of a style: 'true' becomes true, '28' as a size
 * becomes 28, and other fields stay text.
 */
const captionValue = (field: string, value: string) =>
  field === 'bold' ? value === 'true' : ['size', 'outline', 'y'].includes(field) ? Number(value) : value

document.addEventListener('change', ({ target }) => {
  const field = target as HTMLInputElement
  const { captionPreset, captionField, assetEnable, assetFile, work } = field.dataset
  // The preset mark may be present without a value, so it is compared with undefined.
  if (captionPreset !== undefined || captionField) {
    if (captionField) {
      // One changed field is laid over the whole current style, without the preset's id and name,
      // so the other settings stay as they were.
      const { id: _, name: __, ...style } = captionStyle(library.captionInput())
      library.updateCaption('', { ...style, [captionField]: captionValue(captionField, field.value) })
    } else library.updateCaption(field.value)
    persistDraft()
    return render()
  }
  if (field.id === 'person-voice') {
    bench.session.person.defaultVoice = field.value as WorkbenchPerson['defaultVoice']
    persistDraft()
    return render()
  }
  if (takeField(field)) {
    // A voice picked here sets the mode as well. The save that takeField has scheduled runs later
    // and so includes it.
    if (field.id === 'voice') draft.voiceMode = 'override'
    if (DRAWN_AGAIN.includes(field.id)) {
      render()
      // The visible list trigger gets the focus, as sameControl leaves such triggers out.
      document.querySelector<HTMLElement>(`[aria-controls="${field.id}-list"]`)?.focus()
    }
  }
  if (assetEnable) return keepInDraft({ [`${assetEnable}Enabled`]: field.checked })
  // The kind comes from the data-asset-file mark or, for two inputs without it, from their id.
  const kind = (assetFile ?? { 'voice-file': 'voice', 'local-video': 'video' }[field.id]) as MediaKind | undefined
  if (kind && mediaKinds[kind] && field.files?.[0]) return void registerMedia(bench, kind, field.files[0])
  if (work) tickWork(bench, work, field.checked)
  updatePublishSummary(bench)
})

// Toggle events don't bubble, so the document only gets them in the capture phase, asked for by
// the last argument.
document.addEventListener(
  'toggle',
  ({ target }) => {
    const section = target as HTMLDetailsElement
    // The event comes after the change, when a drawing may already have removed the section; one
    // that is gone must not alter the remembered state.
    if (section.isConnected && section.matches?.('[data-caption-advanced]')) bench.captionAdvancedOpen = section.open
  },
  true,
)
document.addEventListener('lib:mode', () => {
  bench.editorTab = 'content'
})
document.addEventListener('ui:tab-change', event => {
  const { id, value, tabId } = (event as CustomEvent<{ id: string; value: string; tabId: string }>).detail
  if (id !== 'preparation') return
  drawWith({ preparationTab: value as Workbench['preparationTab'] })
  // The tab has been drawn again, so it is looked up anew by its id.
  document.getElementById(tabId)?.focus()
})
document.addEventListener('visibilitychange', () => {
  if (!document.hidden) return
  for (const media of document.querySelectorAll<HTMLMediaElement>('video, audio')) media.pause()
  stopSample()
})
addEventListener('hashchange', () => {
  const [route, tab] = [bench.route, bench.preparationTab]
  bench.route = resolveRoute(location.hash.slice(1))
  // The tab is compared too, because '#people' and '#assets' share one route.
  if (bench.route !== route || bench.preparationTab !== tab) render()
})
addEventListener('beforeunload', () => {
  // Also catches changes still waiting for the delayed save.
  persistDraft()
  for (const media of Object.values(bench.media) as PreparedMedia[]) release(media)
  for (const url of singleURLs) URL.revokeObjectURL(url)
  stopSample()
})

const settings = shell.main.parentElement!.querySelector<HTMLElement>('[data-action=settings]')!
settings.ariaLabel = settings.title = '设置与关于'
// An address without a hash opens the editor.
bench.route = resolveRoute(location.hash.slice(1) || 'editor')
render()
library.persist()
persistDraft()
