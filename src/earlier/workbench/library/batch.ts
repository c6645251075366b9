/*
 * Renders the workspace for creating many narrations at once and holds the actions behind its
 * buttons. renderBatch puts the groups beside the open tab and a side panel; the tabs read rows
 * from the library, while edits go to the project, the draft or the screen state and the page is
 * then drawn anew. Group fields only carry data attributes, by which a listener elsewhere finds
 * setGroup and changeGroup; buttons reach batchActions or the handler of their dialog. Starting
 * keeps the rows that aren't blocked and hands the host a snapshot of each.
 */
import { html, nothing } from 'lit-html'
import { presets } from '../../../shared/video/subtitle-styles.ts'
import type { Actions } from '../actions.ts'
import {
  button,
  field,
  type Markup,
  onAction,
  pageHeading,
  reference,
  segment,
  select,
  statusMark,
  textOf,
} from '../kit.ts'
import { type AllocationRow, candidates, snapshotAllocation } from './allocate.ts'
import type { BatchTab, Library } from './library.ts'
import {
  type AllocatedRole,
  allocatedRoles,
  applyPlan,
  type Choices,
  type CreationGroup,
  captionFrom,
  type NarrationPlan,
  ROLE_NAMES,
  savePlan,
} from './model.ts'
import { pickerActions, renderPicker } from './picker.ts'

// Many narrations at once: groups, who speaks in each, what each entry is made from, and arrangements to be used again.

const TABS = [
  ['groups', '分组配置'],
  ['allocation', '逐条分配'],
  ['plans', '口播方案'],
  ['speech', '文案结构'],
  ['subtitles', '字幕字体'],
] as const satisfies [BatchTab, string][]
/**
 * The message in 'lib-add-group' states this number in its own text, so the two must change
 * together.
 */
const MOST_GROUPS = 5
const PER_PAGE = 4

const RUN_MODES = [
  ['review', '逐步确认'],
  ['auto', '自动完成'],
] as const
const captionPresets = presets.map(({ id, name }) => [id, name] as const)
const named = (list: { id: string; name: string }[]) => list.map(({ id, name }) => [id, name] as const)
/**
 * The person narrows videos only and is ignored for other roles. What is offered comes from the
 * whole project pool, not from a group's own range.
 */
export const choicesOf = (library: Library, role: AllocatedRole, personId?: string) =>
  named(candidates(library.state, library.project, role, role === 'video' ? personId : undefined))
export const peopleOf = ({ state, project }: Library) =>
  named(state.people.filter(({ id }) => project.personIds.includes(id)))
const nameOfPerson = ({ state }: Library, id: string) => state.people.find(person => person.id === id)?.name

export const runModeSelect = ({ host }: Library) =>
  select({ label: '执行方式', value: host.draft.runMode, options: RUN_MODES, data: { libRunMode: '' } })

export function renderBatch(library: Library): Markup {
  const { screen, project, host, currentGroup } = library
  const tab = screen.batchTab
  // Functions, so that only the open tab is built. `picker` has a view here but no entry in TABS,
  // so no tab button is pressed while it is open.
  const centre: Record<BatchTab, () => Markup> = {
    groups: () => groupForm(library),
    allocation: () => allocationList(library),
    plans: () => renderPlans(library),
    picker: () => renderPicker(library),
    speech: () => host.renderEditorPanel('speech'),
    subtitles: () => host.renderEditorPanel('subtitles'),
  }
  const start = button('开始制作', { action: 'preflight', variant: 'primary', icon: 'play' })
  return html`${pageHeading('批量口播创作', '先选择本次素材范围，再按组固定人物与逐条分配。', html`${modeSwitch(library)}${start}`)}
    <div class="line" role="group" aria-label="批量工作区">${TABS.map(([id, name]) =>
      button(name, { small: true, variant: 'ghost', pressed: id === tab, data: { libBatchTab: id } }),
    )}</div>
    <div class="lib-batch"><nav aria-label="创作分组">${project.groups.map(group =>
      button(
        html`<b>${group.name}</b><small>${nameOfPerson(library, group.personId) ?? '人物缺失'} · ${group.count}条</small>`,
        {
          variant: 'ghost',
          pressed: group === currentGroup,
          data: { libGroup: group.id },
        },
      ),
    )}${button('添加创作组', { action: 'lib-add-group', small: true, icon: 'plus' })}<small>合计${library.rows().length}条 · 不自动发布</small></nav>
      <section>${centre[tab]()}</section>
      <aside>${tab === 'allocation' ? entryDetail(library) : groupRange(library)}</aside></div>`
}

const modeSwitch = ({ host }: Library) =>
  segment(
    '创作数量',
    host.draft.mode,
    [
      ['single', '单条创作'],
      ['batch', '批量创作'],
    ],
    mode => ({ action: `lib-mode-${mode}` }),
  )

// ---------- Groups ----------

function groupForm(library: Library): Markup {
  const group = library.currentGroup
  if (!group) return html`<p>请添加创作组。</p>`
  const { name, count, personId, voiceId, subtitlePreset = '', theme } = group
  const person = library.state.people.find(({ id }) => id === personId)
  const own = library.resource(person?.voiceId ?? '')?.name ?? '跳过'
  // Puts the property's name into the field's data, by which a typed or chosen value finds its way
  // to setGroup.
  const marks = (name: keyof CreationGroup) => ({ groupField: name })
  return html`<header class="line"><h2>${name}</h2><span class="end line">${runModeSelect(library)}${button('移除该组', { action: 'lib-remove-group', small: true, variant: 'ghost' })}</span></header>
    <div class="lib-fields">${field({ label: '分组名称', value: name, data: marks('name') })}
      ${field({ label: '条目数量（1–20）', type: 'number', value: count, data: marks('count') })}
      ${reference({ label: '固定出镜人物', value: personId, options: peopleOf(library), data: marks('personId') })}
      ${reference({ label: '组默认音色', value: voiceId, options: [['', `跟随人物默认 · ${own}`], ...choicesOf(library, 'voice')], data: marks('voiceId') })}
      ${reference({ label: '组字幕模板', value: subtitlePreset, options: [['', '继承当前字幕设置'], ...captionPresets], data: marks('subtitlePreset') })}
      ${field({ label: '本组主题 / 文案方向', value: theme, data: marks('theme') })}</div>
    <p>当前人物有 ${choicesOf(library, 'video', personId).length} 个工程内可用形象，组内轮换。</p>
    <div class="line">${button('选择本组素材', { action: 'lib-group-pool' })}${button('检查逐条分配', { action: 'lib-allocation' })}</div>`
}

function groupRange(library: Library): Markup {
  const { currentGroup: group, project, host } = library
  // choicesOf looks at the project's pool, so the group's range is applied here; a group without
  // one counts everything the project offers.
  const count = (role: AllocatedRole) =>
    choicesOf(library, role, group?.personId).filter(([id]) => !group?.pool || group.pool.includes(id)).length
  return html`<h3>本组候选范围</h3><p>${group?.name} · ${group?.pool ? '已自定义' : '使用工程可用素材'}</p><small>${host.draft.project || project.planId}</small>
    <dl>${allocatedRoles.map(role => html`<div class="line"><dt>${ROLE_NAMES[role]}</dt><dd class="end">${count(role)} 项可用</dd></div>`)}</dl>
    <p>片头、片尾和音乐按组轮换。素材不足时自动复用；未选的可选素材将跳过。</p>${button('管理工程资源', { action: 'go-prepare', small: true })}`
}

/** Can it be taken over as it is? */
export const isGroupValue = (name: string, value: string) =>
  name !== 'count' || (Number.isInteger(Number(value)) && Number(value) >= 1 && Number(value) <= 20)

/**
 * Stores the value without drawing; the caller has to render.
 */
export function setGroup(library: Library, name: string, value: string) {
  const group = library.currentGroup
  if (!group) return
  // An empty or non-numeric count becomes 1, and '25' becomes 20. Among the other fields, a new
  // person clears the group's voice so that the person's default applies, and a new preset brings
  // its caption settings along; where a condition is false, Object.assign skips it.
  if (name === 'count') group.count = Math.min(20, Math.max(1, Number(value) || 1))
  else
    Object.assign(
      group,
      { [name]: value },
      name === 'personId' && { voiceId: '' },
      name === 'subtitlePreset' && captionFrom(value),
    )
  library.persist()
}

export function changeGroup(library: Library, name: string, value: string) {
  // A value already stored needs neither storing nor drawing. A count of '25' isn't taken over
  // while it is typed, so it still differs here and setGroup cuts it to 20.
  if (String(library.currentGroup?.[name as keyof CreationGroup]) === value) return // it was followed as it was typed
  setGroup(library, name, value)
  library.host.render()
}

// ---------- Entries ----------

const pages = (count: number) => Math.max(1, Math.ceil(count / PER_PAGE))
/**
 * Pages count from 0. Nine items make three pages, so page 5 becomes 2; an empty list still has
 * one page, page 0.
 */
const within = (page: number, count: number) => Math.max(0, Math.min(page, pages(count) - 1))

/**
 * The two buttons add `-prev` and `-next` to the action, and both names must exist in
 * batchActions.
 */
function pager(name: string, action: string, page: number, count: number): Markup {
  return html`<nav class="line" aria-label=${name}>${button('上一页', { action: `${action}-prev`, small: true, variant: 'ghost' })}<output>${page + 1} / ${pages(count)}</output>${button('下一页', { action: `${action}-next`, small: true, variant: 'ghost' })}</nav>`
}

/**
 * A row can count as both blocked and warned. `ready` holds the rows themselves, since starting
 * needs them.
 */
const counts = (rows: AllocationRow[]) => ({
  ready: rows.filter(({ blocked }) => !blocked.length),
  blocked: rows.filter(({ blocked }) => blocked.length).length,
  warned: rows.filter(({ warnings }) => warnings.length).length,
})

function allocationList(library: Library): Markup {
  const rows = library.rows()
  const { ready, warned } = counts(rows)
  // The page is written back, not just limited for drawing: `turn` sets no upper bound, so extra
  // presses at the end would otherwise have to be undone one by one.
  const page = (library.screen.allocationPage = within(library.screen.allocationPage, rows.length))
  const chosen = chosenEntry(library, rows)
  // A blocked row shows its first reason alone; the hint about warnings appears only when nothing
  // blocks.
  const state = ({ blocked, warnings }: AllocationRow) =>
    blocked[0]
      ? statusMark(blocked[0], 'danger')
      : warnings.length
        ? statusMark('复用 / 跳过提示', 'warning')
        : statusMark('可制作', 'success')
  return html`<header class="line"><h2>逐条分配</h2><span>${rows.length}条 · 可制作${ready.length}条 · 提示${warned}条</span></header>
    ${rows.slice(page * PER_PAGE, (page + 1) * PER_PAGE).map(row =>
      button(
        html`<span><b class="cut">${row.title}</b><small>${row.groupName} · ${row.person.name}${row.overridden ? ' · 本条已覆盖' : ''}</small></span>
          <small>${row.selected.video?.name ?? '跳过'} / ${row.selected.voice?.name ?? '跳过'}</small>${state(row)}`,
        { variant: 'ghost', pressed: row === chosen, data: { libEntry: row.id } },
      ),
    )}
    ${pager('分配分页', 'lib-allocation', page, rows.length)}<small>分配固定不随翻页变化。点击一条可精细指定；不改变组设置。</small>`
}

/**
 * An id that fits no row, as after its group has shrunk or gone, falls back to the first row;
 * without rows the result is undefined. The list compares by identity, so it passes in the very
 * rows it draws.
 */
const chosenEntry = ({ screen }: Library, rows: AllocationRow[]) =>
  rows.find(({ id }) => id === screen.entry) ?? rows[0]

function entryDetail(library: Library): Markup {
  const row = chosenEntry(library, library.rows())
  if (!row) return html`<h3>暂无条目</h3>`
  const { id, title, person, overridden, selected, blocked, warnings } = row
  return html`<h3>本条分配详情</h3><p>${title}</p><small>${person.name} · ${overridden ? '本条显式覆盖' : '继承组配置'}</small>
    <dl>${allocatedRoles.map(role => html`<div class="line"><dt>${role === 'insert' ? '插入' : ROLE_NAMES[role]}</dt><dd class="end cut">${selected[role]?.name ?? '跳过'}</dd></div>`)}</dl>
    <p>${[...blocked, ...warnings].join('；') || '资源可用，未发现分配提示。'}</p>
    <div class="line">${button('仅修改本条', { action: `lib-edit-entry-${id}`, small: true })}${overridden ? button('恢复本条继承', { action: `lib-reset-entry-${id}`, small: true, variant: 'ghost' }) : nothing}</div>`
}

function editEntry(library: Library, id: string) {
  const { host, project, screen } = library
  const row = library.rows().find(row => row.id === id)
  if (!row) return
  // The single narration keeps its choices in `fixed`, a batch entry under its id; saving below
  // must make the same distinction.
  const explicit: Choices = (library.isSingle ? project.single.fixed : project.overrides[id]) ?? {}
  const names = { ...ROLE_NAMES, insert: '片中插入' }
  const preset = project.entryStyles[id]?.subtitlePreset ?? ''
  // Video and voice get no empty option, because an entry without them is blocked.
  const isOptional = (role: AllocatedRole) => role !== 'video' && role !== 'voice'
  // 'inherit' is a value of the form alone and marks a missing key, whereas '' is a stored choice
  // for no resource. The script field starts with the draft's text if the entry has none of its
  // own.
  const dialog = host.dialog(
    `仅修改本条 · ${row.title}`,
    html`${field({ id: 'lib-entry-title', label: '本条主题', value: row.title })}
      ${field({ id: 'lib-entry-script', label: '本条口播文案', multiline: true, value: row.script || host.draft.script })}
      <p>当前人物${row.person.name}；修改不会覆盖整组。资源范围来自工程资源库。</p>
      <div class="lib-fields">${reference({ id: 'lib-entry-preset', label: '本条字幕模板', value: preset, options: [['', '继承组字幕'], ...captionPresets] })}
      ${allocatedRoles.map(role =>
        reference({
          label: names[role],
          value: explicit[role] ?? 'inherit',
          options: [
            ['inherit', '继承组配置'],
            ...(isOptional(role) ? [['', '不使用'] as const] : []),
            ...choicesOf(library, role, row.person.id),
          ],
          data: { entryRole: role },
        }),
      )}</div>`,
    button('保存本条覆盖', { action: 'lib-save-entry', variant: 'primary' }),
  )
  onAction(dialog, 'lib-save-entry', () => {
    const chosen = Array.from(dialog.el.querySelectorAll<HTMLSelectElement>('[data-entry-role]'), list => [
      list.dataset.entryRole!,
      list.value,
    ])
    // Dropping 'inherit' leaves the key out, so allocate falls back to the group; '' stays. With
    // music set to '' and the rest inherited, only music is stored, and the row counts as
    // overridden.
    const choices = Object.fromEntries(chosen.filter(([, value]) => value !== 'inherit'))
    const preset = textOf('#lib-entry-preset', dialog.el)
    // An empty object lets the group's caption through in allocation; a chosen preset is stored
    // with the settings captionFrom gives for it.
    project.entryStyles[id] = preset ? captionFrom(preset) : {}
    // An emptied title falls back to the one shown. It is stored either way, so a title made from
    // theme and number no longer follows the theme after saving.
    project.titles[id] = textOf('#lib-entry-title', dialog.el).trim() || row.title
    // An empty script is kept as such, and the snapshot then takes the draft's.
    project.scripts[id] = textOf('#lib-entry-script', dialog.el).trim()
    if (library.isSingle) project.single.fixed = choices
    else project.overrides[id] = choices
    screen.entry = id
    library.persist()
    dialog.close()
    host.render()
  })
}

// ---------- Plans ----------

export function renderPlans(library: Library): Markup {
  const { plans } = library.state
  const page = (library.screen.planPage = within(library.screen.planPage, plans.length))
  const row = ({ id, name, version, groups, pool }: NarrationPlan) =>
    html`<li class="line"><span><b>${name}</b><small>版本${version} · ${groups.length}组 · ${pool.length}项资源范围</small></span>${button('应用到当前草稿', { action: `lib-apply-plan-${id}`, small: true })}</li>`
  return html`<header class="line"><h2>完整口播方案</h2><span class="end">${button('保存当前方案', { action: 'lib-save-plan', variant: 'primary', small: true })}</span></header>
    <p>保存人物、音色、字幕、规格、分组和各库范围；文案结构模板仍可独立选择。</p>
    ${plans.length ? html`<ul class="lib-plans">${plans.slice(page * PER_PAGE, (page + 1) * PER_PAGE).map(row)}</ul>` : html`<p>还没有口播方案。配置完成后可保存并跨工程应用。</p>`}
    ${pager('方案分页', 'lib-plan', page, plans.length)}`
}

function saveAsPlan(library: Library) {
  const { host } = library
  const dialog = host.dialog(
    '保存完整口播方案',
    html`${field({ id: 'lib-plan-name', label: '方案名称', value: '我的口播方案' })}<p>保存当前分组、资源范围、单条指定、字幕和规格；不覆盖独立文案结构模板。</p>`,
    button('保存方案副本', { action: 'lib-plan-save', variant: 'primary' }),
  )
  onAction(dialog, 'lib-plan-save', () => {
    const name = textOf('#lib-plan-name', dialog.el).trim()
    if (!name) return host.notify('请填写方案名称')
    // A change that reports failure leaves the dialog open, with the typed name still in it.
    if (!library.change(() => savePlan(library.state, library.project, name, host.draft))) return
    dialog.close()
    host.notify('已保存独立方案副本')
    host.render()
  })
}

function confirmPlan(library: Library, id: string) {
  const { host } = library
  const plan = library.state.plans.find(plan => plan.id === id)
  if (!plan) return
  const dialog = host.dialog(
    '应用方案到当前草稿',
    html`<p>${plan.name}将替换当前分组、本次素材范围和样式（不删除工程资源），并清理当前条目覆盖；主题文案保留，已运行任务不变。</p>`,
    button('应用方案并替换草稿配置', { action: 'lib-confirm-plan', variant: 'primary' }),
  )
  onAction(dialog, 'lib-confirm-plan', () => {
    // applyPlan is given both the project and the draft, so saving and drawing must come after it.
    applyPlan(library.project, plan, host.draft)
    library.persist()
    dialog.close()
    host.render()
  })
}

// ---------- Check and start ----------

export function begin(library: Library) {
  // Starting passes three gates: a single narration needs a script, at least one row must be free
  // of blocks, and the user confirms the counts.
  const { host, screen } = library
  const { draft } = host
  if (library.isSingle && !draft.script.trim()) {
    host.notify('请先填写口播文案')
    document.dispatchEvent(new CustomEvent('lib:mode'))
    library.redraw()
    // Looked up only after the redraw, so that the focus goes to the field that is now on the
    // page.
    document.querySelector<HTMLElement>('[data-script-field]')?.focus()
    return
  }
  const rows = library.rows()
  const { ready, blocked, warned } = counts(rows)
  // A few blocked rows don't stop the start; they are left out. Only when none is ready does the
  // allocation tab open instead.
  if (!ready.length) {
    screen.batchTab = 'allocation'
    host.render()
    return host.notify('没有可制作条目，请补齐人物视频与音色')
  }
  // The draft's run mode must be one of RUN_MODES: for another value nothing is found, and reading
  // its name throws.
  const mode = RUN_MODES.find(([id]) => id === draft.runMode)![1]
  const dialog = host.dialog(
    '检查制作范围',
    html`<p>${rows.length}条 · 可制作${ready.length}条 · 拦截${blocked}条 · 有提示${warned}条</p><p>当前工程：${draft.project}。${mode}。</p>
      <p>资源不足时自动复用；缺少可选包装的条目将跳过该素材。可在逐条分配页核对完整分配。</p><p>批量制作是演示：得到的是占位成片，不会生成真实视频。</p>`,
    button('开始制作', { action: 'lib-start', variant: 'primary' }),
  )
  onAction(dialog, 'lib-start', () => {
    // The rows are those found when the dialog opened; the snapshots are made on the press, so the
    // tasks share no objects with the draft.
    host.startTasks(ready.map(row => ({ title: row.title, snapshot: snapshotAllocation(row, draft) })))
    dialog.close()
    host.go('queue')
  })
}

const showTab = (library: Library, tab: BatchTab) => {
  library.screen.batchTab = tab
  library.redraw()
}
/**
 * The mode is stored before the event goes out, so that listeners to `lib:mode` read the new one.
 */
const setMode = (library: Library, mode: 'single' | 'batch') => {
  library.host.draft.mode = mode
  document.dispatchEvent(new CustomEvent('lib:mode'))
  library.redraw()
}
/**
 * Holds only the lower end, at 0; the renderers hold the upper one, as they know the length of the
 * list.
 */
const turn = (library: Library, list: 'planPage' | 'allocationPage', by: number) => {
  library.screen[list] = Math.max(0, library.screen[list] + by)
  library.redraw()
}

/**
 * Names ending in a hyphen are called with the id that follows it in the button's action. The
 * picker's actions are spread first, so one of the same name below would win.
 */
export const batchActions: Actions<Library> = {
  ...pickerActions,
  'lib-mode-single': library => setMode(library, 'single'),
  'lib-mode-batch': library => setMode(library, 'batch'),
  'lib-allocation': library => showTab(library, 'allocation'),
  'lib-allocation-prev': library => turn(library, 'allocationPage', -1),
  'lib-allocation-next': library => turn(library, 'allocationPage', 1),
  'lib-plan-prev': library => turn(library, 'planPage', -1),
  'lib-plan-next': library => turn(library, 'planPage', 1),
  'lib-add-group'(library) {
    const { project, screen, host } = library
    if (project.groups.length >= MOST_GROUPS) return host.notify('最多创建5个分组')
    const id = crypto.randomUUID()
    const personId = project.personIds[0] ?? ''
    project.groups.push({ id, name: '新创作组', theme: '新的主题方向', personId, voiceId: '', count: 3 })
    // Opens the new group. Its random id also keeps its entries' overrides apart from those of
    // other groups.
    screen.group = id
    library.redraw()
  },
  'lib-remove-group'(library) {
    const { project, currentGroup, screen, host } = library
    if (project.groups.length < 2) return host.notify('至少保留一个创作组')
    // Removed by identity, so currentGroup must be the very object that stands in `groups`.
    project.groups = project.groups.filter(group => group !== currentGroup)
    screen.group = ''
    library.redraw()
  },
  'lib-edit-entry-': editEntry,
  'lib-reset-entry-'(library, id) {
    const { project } = library
    if (library.isSingle) project.single.fixed = {}
    else delete project.overrides[id]
    // Choices and caption go; the entry's own title and script stay.
    delete project.entryStyles[id]
    library.redraw()
  },
  'lib-save-plan': saveAsPlan,
  'lib-apply-plan-': confirmPlan,
}
