/*
 * Shows the open project's resources by category and lets the user inspect, add and remove them.
 * `renderPreparation` sends people to their own page and draws the other categories as pages of
 * cards. Adding and removing change what the project refers to through `library.join` and
 * `library.leave`, and `meant` first turns a person's id into the ids of that person's resources.
 * Edits travel through the drafts: `saveRecord` stores the draft of a resource and reports in
 * words what stopped it.
 */
import { html, nothing } from 'lit-html'
import { choice } from '../../../page/kit/ui.ts'
import type { Actions } from '../actions.ts'
import { button, field, type Markup, onAction, pageHeading } from '../kit.ts'
import type { Library } from './library.ts'
import { type Category, type LibraryResource, roles } from './model.ts'
import { renderPeople } from './people.ts'
import { badge, isSound, isUnavailable, preview, sourceOf, stamp, summary } from './resource-card.ts'
import { resourceEdit, saveResourceEdit } from './resource-edits.ts'
import { pageSize, pooled, shownResources } from './shown.ts'

// The library of the open project by category: what it has, and where it can get more.

const categories = (library: Library, counted: boolean) => {
  // People are counted by the project's list of persons, the other categories by their pooled
  // resources. The search isn't passed in here, and nothing is counted when the numbers aren't
  // shown.
  const count = (category: Category) =>
    category === 'people' ? library.project.personIds.length : pooled(library, category).length
  return html`<nav class="line lib-categories" aria-label="资源类别">${Object.entries(roles).map(([id, name]) =>
    button(html`${name}${counted ? html` <small>${count(id as Category)}</small>` : nothing}`, {
      small: true,
      variant: 'ghost',
      pressed: id === library.screen.category,
      data: { libCategory: id },
    }),
  )}</nav>`
}

export const renderPreparation = (library: Library): Markup =>
  library.screen.category === 'people'
    ? renderPeople(library, categories(library, false))
    : renderResources(library, categories(library, true))

const card = (library: Library, resource: LibraryResource) =>
  html`<article class="lib-card">${preview(library, resource)}
    <header class="line"><h3 class="cut" title=${resource.name}>${resource.name}</h3>${badge(resource)}</header>
    <p>${summary(resource)}</p>${resource.tags.length ? html`<small>${resource.tags.join(' · ')}</small>` : nothing}
    <footer class="line">${stamp(library, resource, true)}${button('查看与编辑', { action: `lib-inspect-${resource.id}`, small: true })}
      ${button('移出工程', { action: `lib-remove-resource-${resource.id}`, small: true, variant: 'ghost' })}</footer></article>`

function renderResources(library: Library, nav: Markup): Markup {
  const { screen } = library
  const shown = shownResources(library)
  // The size is asked for at every draw and can differ from last time, so the page is clamped
  // anew. With 7 resources and a size of 3 there are 3 pages; page 5 becomes 2 and shows the slice
  // from 6, which is one card.
  const size = pageSize()
  const pages = Math.max(1, Math.ceil(shown.length / size))
  screen.page = Math.max(0, Math.min(screen.page, pages - 1))
  // An empty grid has two meanings: the search found nothing, or the category has nothing yet.
  // Each gets its own advice.
  const [title, text] = screen.search
    ? ['没有匹配资源', '调整搜索词查看已有资源。']
    : ['当前工程暂无此类资源', '导入文件或从本机库添加；本次是否使用，在创作时选择。']
  const turn = (action: string, name: string, disabled: boolean) =>
    button(name, { action, disabled, small: true, variant: 'ghost' })
  return html`${pageHeading('创作准备', '当前工程资源：直接看画面与内容，在创作时再选择本次使用范围。', button('去口播创作', { action: 'go-editor' }))}
    ${nav}
    <div class="line"><label class="lib-search"><span hidden>搜索工程资源</span><input type="search" id="lib-search" aria-label="搜索工程资源" placeholder="搜索名称、视频含义或标签" value=${screen.search}></label>
      ${button('批量导入', { action: 'lib-import', icon: 'upload' })}${button('从本机库添加', { action: 'lib-reuse', icon: 'plus' })}</div>
    <div class="lib-grid">${
      shown.length
        ? shown.slice(screen.page * size, (screen.page + 1) * size).map(resource => card(library, resource))
        : html`<section class="ui-empty"><h2>${title}</h2><p>${text}</p></section>`
    }</div>
    <footer class="line">${
      pages === 1
        ? html`<span>当前工程 ${shown.length} 项资源</span>`
        : html`<nav class="line" aria-label="资源分页">${turn('lib-page-prev', '上一页', !screen.page)}<output>${screen.page + 1} / ${pages} · 当前工程 ${shown.length} 项</output>${turn('lib-page-next', '下一页', screen.page === pages - 1)}</nav>`
    }<small class="end">移出工程只移除引用，不删除原文件。</small></footer>`
}

/** Everything that is known of a resource, to be looked at and written down. */
export function inspectResource(library: Library, id: string) {
  const resource = library.resource(id)
  // An unknown id is ignored and no dialog opens.
  if (!resource) return
  const edit = resourceEdit(library.state, resource)
  const source = sourceOf(library, resource)
  // Unavailable files and images are left to `preview`. What remains needs a source, or a sentence
  // takes the player's place, so the record can be edited even when the file can't be played.
  const player = () => {
    if (isUnavailable(resource) || (library.media.get(id) && resource.mime?.startsWith('image/')))
      return preview(library, resource)
    if (!source) return html`<p>当前文件需重新导入才能预览，内容记录已保留。</p>`
    return isSound(resource)
      ? html`<audio controls src=${source}></audio>`
      : html`<video controls playsinline src=${source} poster=${library.posterFor(id)}></video>`
  }
  // Ties the fields to this resource's draft. The dialog itself has no listener for typing, and
  // `saveRecord` reads the draft, so the typed text must have reached it before the save button is
  // pressed.
  const marks = (name: string) => ({ resourceEdit: name, resourceId: id })
  const dialog = library.host.dialog(
    `${resource.name} · 内容记录`,
    html`${player()}<p>记录主体、场景和可用片段，便于后续查找与选用。</p>
      ${field({ label: '主体、场景、动作与可用片段', multiline: true, value: edit.description, data: marks('description') })}
      ${field({ label: '标签（逗号分隔）', value: edit.tags, data: marks('tags') })}
      <p role="status" data-lib-status>${edit.saveError || '编辑自动保留草稿，点击保存后更新内容记录。'}</p>`,
    button('保存内容记录', { action: 'lib-save-description', variant: 'primary' }),
  )
  onAction(dialog, 'lib-save-description', () => {
    // An empty string means saved. Any other answer is shown as it is, and the dialog stays open
    // so that nothing typed is lost from view.
    const trouble = saveRecord(library, id, '保存失败，草稿已保留，请释放本地空间后重试。')
    if (trouble) {
      dialog.el.querySelector('[data-lib-status]')!.textContent = trouble
      return
    }
    dialog.close()
    library.host.render()
    library.host.notify('内容记录已保存')
  })
}

/** Saves what was typed about a resource; answers what is in the way, and keeps it then. */
function saveRecord(library: Library, id: string, failure: string): string {
  // Two kinds of trouble end here. A blank description makes `saveResourceEdit` throw, and its
  // message is returned as it stands; a falsy answer from `change` means that storing failed, and
  // goes on below.
  try {
    if (library.change(() => saveResourceEdit(library.state, library.resource(id)!))) return ''
  } catch (error) {
    return (error as Error).message
  }
  // Puts the draft back with the failure written into it, so the stamp and a reopened dialog can
  // still tell of it. A refused blank description doesn't come this far and leaves no `saveError`.
  const { state } = library
  const edit = resourceEdit(state, library.resource(id)!)
  state.resourceDrafts = { ...state.resourceDrafts, [id]: { ...edit, saveError: failure } }
  return failure
}

/**
 * Offers what the library has and this project hasn't: persons missing from `personIds`, or
 * resources of the shown category missing from the pool.
 */
function reuse(library: Library) {
  const { state, screen, project, host } = library
  const isPeople = screen.category === 'people'
  const others = isPeople
    ? state.people.filter(({ id }) => !project.personIds.includes(id))
    : state.resources.filter(({ id, role }) => role === screen.category && !project.pool.includes(id))
  if (!others.length) return host.notify('本机库没有其它可添加项')
  const dialog = host.dialog(
    '添加本机已有资源',
    html`<p>仅添加到当前工程；本次使用范围在创作时选择。</p><ul class="vc-list">${others.map(
      ({ id, name }) =>
        html`<li class="vc-item"><label class="choice">${choice(html`<input type="checkbox" value=${id}>`)}${name}</label></li>`,
    )}</ul>`,
    button('添加到当前工程', { action: 'lib-reuse-save', variant: 'primary' }),
  )
  onAction(dialog, 'lib-reuse-save', () => {
    // The checkbox values are the ids, so only the ticked boxes need to be read.
    const ids = Array.from(dialog.el.querySelectorAll<HTMLInputElement>('input:checked'), ({ value }) => value)
    // The Set guards against listing a person twice. Persons are recorded here as well as through
    // the pool, since somebody without resources would otherwise leave no trace in the project.
    if (isPeople) project.personIds = [...new Set([...project.personIds, ...ids])]
    // A voice is linked from the person by `voiceId`, and `meant` gathers resources by their
    // `personId`, so the voices of the chosen people have to be added by name. People without a
    // voice add nothing.
    const voices = state.people.flatMap(({ id, voiceId }) => (ids.includes(id) && voiceId ? [voiceId] : []))
    addToPool(library, ...ids, ...voices)
    library.persist()
    dialog.close()
    host.render()
  })
}

/** A person stands for everything that is that person's. */
const meant = ({ state }: Library, ids: string[]) =>
  ids.flatMap(id => {
    // Three outcomes: a person with resources a and b gives [a, b]; a person without any gives an
    // empty list, so that a person's id doesn't land in the pool; any other id is taken for a
    // resource and given back as it is.
    const own = state.resources.filter(({ personId }) => personId === id)
    return own.length ? own.map(resource => resource.id) : state.people.some(person => person.id === id) ? [] : [id]
  })
const addToPool = (library: Library, ...ids: string[]) => library.join(...meant(library, ids))
const removeFromPool = (library: Library, ...ids: string[]) => library.leave(...meant(library, ids))

export function togglePool(library: Library, id: string) {
  // One resource in the pool is enough to count as a member. If a person has a and b and only a is
  // in, toggling takes both out; toggling again puts both in. `personIds` isn't changed by this.
  const isMember = meant(library, [id]).some(own => library.project.pool.includes(own))
  ;(isMember ? removeFromPool : addToPool)(library, id)
  library.redraw()
}

/**
 * Leaves the bounds to `renderResources`, which clamps the page before slicing.
 */
const turnPage = (library: Library, by: number) => {
  library.screen.page += by
  library.redraw()
}

/**
 * The selection is spread into the call before it is cleared; the other way round, `work` would
 * get no ids.
 */
const withSelected = (library: Library, work: typeof addToPool) => {
  work(library, ...library.screen.selected)
  library.screen.selected.clear()
  library.redraw()
}

export const resourceActions: Actions<Library> = {
  'lib-inspect-': inspectResource,
  'lib-detail-': (library, id) => library.resource(id)?.role === 'video' && inspectResource(library, id),
  'lib-inline-save-'(library, id) {
    // There is no dialog to hold the message here, so trouble and success both go out as a notice,
    // and the page is drawn again either way.
    const trouble = saveRecord(library, id, '本地保存失败')
    library.host.notify(trouble || '人工描述已保存')
    library.host.render()
  },
  'lib-remove-resource-'(library, id) {
    // Only the project's reference goes; the resource remains in `state.resources`. The notice
    // appears only if `redraw` answers truthy.
    library.leave(id)
    if (library.redraw()) library.host.notify('已移出当前工程，库文件与原文件保留')
  },
  'lib-disable-'(library, id) {
    // The flag lies on the resource itself and not in the project's pool, so it holds wherever
    // that resource is used. Pressing again lifts it.
    const resource = library.resource(id)
    if (resource) resource.disabled = !resource.disabled
    library.redraw()
  },
  'lib-toggle-': togglePool,
  'lib-reuse': reuse,
  'lib-page-next': library => turnPage(library, 1),
  'lib-page-prev': library => turnPage(library, -1),
  'lib-add-selected': library => withSelected(library, addToPool),
  'lib-remove-selected': library => withSelected(library, removeFromPool),
}
