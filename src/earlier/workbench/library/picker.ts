/*
 * Lets the user tick which of the project's resources one group may use. Opening copies the
 * group's pool into `screen.picker.chosen`; ticks and the bulk buttons work on that copy, and the
 * group changes only on saving. `itemsOf` decides what is listed for the shown role and search,
 * while `chosenOf` decides what counts, over all roles. Both the count and the save use
 * `chosenOf`, so the number shown is the number stored.
 */
import { html } from 'lit-html'
import { choice } from '../../../page/kit/ui.ts'
import type { Actions } from '../actions.ts'
import { button, type Markup } from '../kit.ts'
import { usable } from './allocate.ts'
import type { Library } from './library.ts'
import { allocatedRoles, type LibraryResource, ROLE_NAMES } from './model.ts'
import { badge, isSound, soundPreview, videoPreview } from './resource-card.ts'

// What a group may use of all that its project has.

const PER_PAGE = 2

/** Of the shown role, as far as the search finds it; here it heeds capital letters. */
function itemsOf({ state, project, screen, currentGroup }: Library): LibraryResource[] {
  // An empty search matches everything. Videos are limited to the person of the current group;
  // other roles are open to each group. Name, description and tags are joined with spaces before
  // searching, so one search can span the end of a name and the start of a description.
  const { role, search } = screen.picker
  return state.resources.filter(
    ({ id, role: own, personId, name, description = '', tags }) =>
      own === role &&
      project.pool.includes(id) &&
      (role !== 'video' || personId === currentGroup?.personId) &&
      [name, description, ...tags].join(' ').includes(search),
  )
}

/**
 * Membership and usability are checked again here, since `chosen` starts from a stored pool and
 * may hold ids that have since left the project or become unusable. The result follows the order
 * of `state.resources`, not that of ticking.
 */
const chosenOf = ({ state, screen, project }: Library) =>
  state.resources
    .filter(resource => screen.picker.chosen.has(resource.id) && project.pool.includes(resource.id) && usable(resource))
    .map(({ id }) => id)

const countText = (library: Library) => `已选${chosenOf(library).length}项可用资源`

export function renderPicker(library: Library): Markup {
  const { picker } = library.screen
  const items = itemsOf(library)
  // Counts at least one page, so an empty list reads 1/1. Five items at two a page make three
  // pages, with indexes 0 to 2, and a page of 3 is brought back to 2.
  const pages = Math.max(1, Math.ceil(items.length / PER_PAGE))
  picker.page = Math.max(0, Math.min(picker.page, pages - 1))
  const item = (resource: LibraryResource) => {
    // An unusable resource is drawn unticked and locked even if its id is in `chosen`, which
    // agrees with `chosenOf` leaving it out.
    const isUsable = usable(resource)
    return html`<article class="lib-card"><label class="choice">${choice(
      html`<input type="checkbox" data-lib-picked=${resource.id} ?checked=${isUsable && picker.chosen.has(resource.id)} ?disabled=${!isUsable}>`,
    )}<b class="cut">${resource.name}</b></label>${isSound(resource) ? soundPreview(library, resource) : videoPreview(library, resource)}
      <p>${resource.description || '尚未理解内容，暂不参与自动选镜'}</p><footer class="line">${badge(resource)}<small>${resource.tags.join(' · ') || '未添加标签'}</small></footer></article>`
  }
  const turn = (action: string, name: string) => button(name, { action, small: true, variant: 'ghost' })
  return html`<header class="line"><h2 tabindex="-1" data-lib-picker-heading>${library.currentGroup?.name ?? '当前组'} · 选择本次素材</h2><span class="end">${turn('lib-picker-cancel', '返回分组')}</span></header>
    <div class="line" role="group" aria-label="素材类别">${allocatedRoles.map(role =>
      button(ROLE_NAMES[role], {
        small: true,
        variant: 'ghost',
        pressed: role === picker.role,
        data: { libPickerRole: role },
      }),
    )}</div>
    <div class="line"><input type="search" id="lib-picker-search" aria-label="搜索本组候选素材" placeholder="按画面内容、名称或标签搜索" value=${picker.search}>
      ${turn('lib-picker-all', '全选本类可用')}${turn('lib-picker-none', '清空本类')}</div>
    <div class="lib-grid">${items.length ? items.slice(picker.page * PER_PAGE, (picker.page + 1) * PER_PAGE).map(item) : html`<p>没有匹配的工程素材。调整搜索或返回资源库导入。</p>`}</div>
    <footer class="line">${turn('lib-picker-prev', '上一页')}<output>${picker.page + 1}/${pages}</output>${turn('lib-picker-next', '下一页')}
      <span data-lib-picker-count>${countText(library)}</span><span class="end">${button('保存本组使用范围', { action: 'lib-save-picker', variant: 'primary' })}</span></footer>`
}

/** Only the count follows a tick: a drawing would stop what is playing. */
export function tick(library: Library, id: string, isChosen: boolean) {
  const { chosen } = library.screen.picker
  if (isChosen) chosen.add(id)
  else chosen.delete(id)
  const count = document.querySelector('[data-lib-picker-count]')
  if (count) count.textContent = countText(library)
}

/**
 * May step outside the range; `renderPicker` clamps the page as it draws.
 */
const turnPage = (library: Library, by: number) => {
  library.screen.picker.page += by
  library.redraw()
}

export const pickerActions: Actions<Library> = {
  'lib-group-pool'(library) {
    const { screen, currentGroup, project } = library
    // A new Set keeps the group's own array untouched until saving. A group without a pool starts
    // with everything in the project ticked, whereas a saved empty pool starts with nothing
    // ticked.
    screen.picker = { role: 'video', search: '', page: 0, chosen: new Set(currentGroup?.pool ?? project.pool) }
    screen.batchTab = 'picker'
    library.redraw()
    // Must follow the redraw, because the heading is in the page only once the picker has been
    // drawn.
    document.querySelector<HTMLElement>('[data-lib-picker-heading]')?.focus()
  },
  'lib-picker-cancel'(library) {
    library.screen.picker.chosen.clear()
    library.screen.batchTab = 'groups'
    library.redraw()
  },
  'lib-picker-all'(library) {
    const { chosen } = library.screen.picker
    // Reaches all pages of the shown role, but only what the search finds; ticks elsewhere stay as
    // they are. Unusable ones are dropped from the set along the way.
    for (const resource of itemsOf(library)) {
      if (usable(resource)) chosen.add(resource.id)
      else chosen.delete(resource.id)
    }
    library.redraw()
  },
  'lib-picker-none'(library) {
    for (const { id } of itemsOf(library)) library.screen.picker.chosen.delete(id)
    library.redraw()
  },
  'lib-picker-prev': library => turnPage(library, -1),
  'lib-picker-next': library => turnPage(library, 1),
  'lib-save-picker'(library) {
    // Without a current group nothing is stored, yet the view still returns to the groups. The
    // notice waits for a truthy answer from `redraw`.
    const group = library.currentGroup
    if (group) group.pool = chosenOf(library)
    library.screen.batchTab = 'groups'
    if (library.redraw()) library.host.notify('已保存本组使用范围，工程素材不变')
  },
}
