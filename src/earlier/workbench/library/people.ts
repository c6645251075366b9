/*
 * Draws the people part of the project library and carries out its buttons. Rendering picks one
 * person by `screen.page` and one appearance by `screen.appearance`, both plain indexes that are
 * clamped while drawing, so actions may set them without knowing the list lengths. An appearance
 * is a video resource that carries a `personId`, so its edits run through the same drafts as other
 * resources. The dialogs keep what is typed as drafts in the library state, then store it inside
 * `library.change`; a falsy answer leaves the dialog open with a message. Only after a successful
 * save do they move the indexes, close and render.
 */
import { html, nothing } from 'lit-html'
import type { Actions } from '../actions.ts'
import { button, field, type Markup, onAction, pageHeading, reference, textOf } from '../kit.ts'
import { importAppearance, newResource } from './import.ts'
import type { Library } from './library.ts'
import { appearanceName, type LibraryPerson, type LibraryResource, type PersonDraft } from './model.ts'
import { badge, isUnavailable, stamp, videoPreview } from './resource-card.ts'
import { resourceEdit, saveResourceEdit, splitTags } from './resource-edits.ts'
import { shownPeople } from './shown.ts'

// The people of a project: who they are, and how they appear. Each appearance has one video.

const KEPT = '保存失败，填写内容已保留，请重试'

/**
 * Writes the corrected page back to the screen while drawing, so later steps count from an index
 * that exists.
 */
export function renderPeople(library: Library, categories: Markup): Markup {
  const people = shownPeople(library)
  // Here a page is one person. With 3 people, page 7 becomes 2; with none, the upper bound is -1
  // and the outer `Math.max` makes it 0, where `people[0]` is undefined and the invitation to
  // create somebody is drawn.
  library.screen.page = Math.max(0, Math.min(library.screen.page, people.length - 1))
  const person = people[library.screen.page]
  return html`${pageHeading('人物与形象', '管理人物身份与出镜形象，在创作时选择本次使用范围。', button('去口播创作', { action: 'go-editor' }))}${categories}
    ${
      person
        ? personCard(library, person, people)
        : html`<section class="ui-empty"><h2>创建第一个人物</h2><p>填写姓名和默认音色，再为人物添加出镜形象。</p>${button('创建人物', { action: 'lib-add-person', variant: 'primary', icon: 'plus' })}${reuseButton()}</section>`
    }`
}

const reuseButton = (small = false) => button('从本机库添加', { action: 'lib-reuse', small, icon: 'plus' })

function personCard(library: Library, person: LibraryPerson, people: LibraryPerson[]): Markup {
  const { screen } = library
  const appearances = library.appearancesOf(person.id)
  // The same clamp for appearances. It is needed after a change of person too: index 4 kept from
  // somebody with five appearances becomes 1 for somebody with two. Without appearances it is 0,
  // `appearance` is undefined, and the counter shows 0 / 0.
  screen.appearance = Math.max(0, Math.min(screen.appearance, appearances.length - 1))
  const appearance = appearances[screen.appearance]
  return html`<div class="line"><div class="line" role="group" aria-label="工程人物">${people.map((other, index) =>
    button(other.name, {
      small: true,
      variant: 'ghost',
      pressed: other === person,
      data: { libPersonPage: String(index) },
    }),
  )}</div>${button('创建人物', { action: 'lib-add-person', small: true, icon: 'plus' })}${reuseButton(true)}</div>
    <header class="line"><h2>${person.name}</h2><span>默认音色：${library.resource(person.voiceId)?.name ?? '跳过'}</span>
      <span class="end line">${button('编辑人物', { action: `lib-edit-person-${person.id}`, small: true })}${button('移出人物', { action: `lib-remove-person-${person.id}`, small: true, variant: 'ghost' })}</span></header>
    <nav class="line" aria-label="人物形象"><output>${appearance ? screen.appearance + 1 : 0} / ${appearances.length}</output>
      ${
        appearance
          ? html`<div class="line" role="group" aria-label="形象切换">${appearances.map((other, index) =>
              button(appearanceName(other), {
                small: true,
                variant: 'ghost',
                pressed: other === appearance,
                data: { libAppearance: String(index) },
              }),
            )}</div>`
          : html`<span>尚无形象</span>`
      }${button('新增形象', { action: `lib-add-appearance-${person.id}`, small: true, icon: 'plus' })}</nav>
    <div class="lib-person"><section class="stage" aria-label="当前形象视频">${mediaOf(library, person, appearance)}</section>
      <section class="lib-details" aria-label="当前形象详情">${appearance ? detailsOf(library, appearance) : html`<h3>形象资料</h3><p>形象用于区分服装、场景或出镜风格；每个形象对应一个主视频。</p>`}</section></div>`
}

/**
 * Settles what the stage shows in three steps: no appearance yet, an appearance whose video can't
 * be played, or the player. The first two give a button that leads on, so the stage isn't left
 * blank.
 */
function mediaOf(library: Library, { id, name }: LibraryPerson, appearance?: LibraryResource): Markup {
  const empty = (title: string, text: string, action: Markup) =>
    html`<div class="ui-empty"><h3>${title}</h3><p>${text}</p>${action}</div>`
  if (!appearance)
    return empty(
      '添加第一个形象',
      `为${name}添加形象，再上传对应视频。`,
      button('新增形象', { action: `lib-add-appearance-${id}`, variant: 'primary' }),
    )
  // A demo resource needs no entry in `library.media`, because `sourceOf` falls back to a bundled
  // path for it. Anything else must have its file there, even if its state reports no failure.
  const isAtHand = appearance.source === 'demo' || library.media.get(appearance.id)
  if (isUnavailable(appearance) || !isAtHand)
    return empty(
      appearance.state === 'failed' ? '视频无法读取' : '上传形象视频',
      appearance.errorMessage || '上传或重新选择本机视频，形象信息会保留。',
      button('选择视频', { action: `lib-reselect-${appearance.id}`, variant: 'primary' }),
    )
  return videoPreview(library, appearance)
}

/**
 * Shows either the edit form or the read-only details, depending on whether `screen.editing` holds
 * this appearance's id. A failed import is reported above both, with a retry that needs the entry
 * in `library.failures`.
 */
function detailsOf(library: Library, appearance: LibraryResource): Markup {
  const { id, description, tags, source } = appearance
  const failure = library.failures.get(id)
  // The names given here are the keys of `ResourceEdit`, and the id says whose draft is meant.
  // `saveAppearance` reads that draft and not the form, so a field without these marks would have
  // no way into what is saved.
  const marks = (name: string) => ({ resourceEdit: name, resourceId: id })
  // This is the draft if there is one, else the saved values. Saved values carry no `name`, which
  // is why the name field falls back to `appearanceName`.
  const edit = resourceEdit(library.state, appearance)
  const isAtHand = source === 'demo' || library.media.get(id)
  return html`${badge(appearance)}${failure ? html`<p class="error" role="alert">${failure.message}</p>${button('重试保存视频', { action: `lib-retry-appearance-${id}`, small: true })}` : nothing}
    ${
      library.screen.editing === id
        ? html`<form data-lib-appearance-form>${field({ label: '形象名称', value: edit.name ?? appearanceName(appearance), data: marks('name') })}
          ${field({ label: '内容描述', multiline: true, value: edit.description, data: marks('description') })}
          ${field({ label: '标签（逗号分隔）', value: edit.tags, data: marks('tags') })}${stamp(library, appearance)}
          <div class="line">${button('保存形象', { action: `lib-save-appearance-${id}`, variant: 'primary' })}${button('返回详情', { action: 'lib-close-appearance-edit', variant: 'ghost' })}</div></form>`
        : html`<h3>${appearanceName(appearance)}</h3><p>${description || '尚未填写内容描述。可记录服装、场景、构图与适用内容。'}</p>
          <small>${tags.join(' · ') || '尚未添加标签'}</small>${stamp(library, appearance, true)}
          <div class="line">${button('编辑形象', { action: `lib-edit-appearance-${id}`, small: true })}${button(isAtHand ? '替换视频' : '上传视频', { action: `lib-reselect-${id}`, small: true })}${button('删除形象', { action: `lib-delete-appearance-${id}`, small: true, variant: 'ghost' })}</div>`
    }`
}

// ---------- Dialogs ----------

const voiceChoices = ({ state }: Library) =>
  state.resources.filter(({ role }) => role === 'voice').map(({ id, name }) => [id, name] as const)

/**
 * One dialog serves both creating and editing. An empty id means a new person, whose draft is kept
 * under the key 'new'; drafts of existing people are kept under their ids, so they don't overwrite
 * one another.
 */
function editPerson(library: Library, id = '') {
  const { state, screen, host } = library
  const key = id || 'new'
  const person = state.people.find(person => person.id === id)
  const voices = voiceChoices(library)
  // An unfinished draft wins over the saved person. Without a draft, an empty `voiceId` also
  // counts as missing because of `||`, and the first voice is proposed; with no voices at all it
  // stays an empty string.
  const draft: PersonDraft = state.personDrafts?.[key] ?? {
    name: person?.name ?? '',
    voiceId: person?.voiceId || (voices[0]?.[0] ?? ''),
  }
  const dialog = host.dialog(
    person ? '编辑人物' : '创建人物',
    html`${field({ id: 'lib-person-name', label: '人物姓名', value: draft.name })}
      ${reference({ id: 'lib-person-voice', label: '默认音色', value: draft.voiceId, options: voices })}
      ${
        person
          ? nothing
          : html`${field({ id: 'lib-first-appearance', label: '首个形象名称', value: draft.firstAppearanceName ?? '形象1' })}
            <label class="field"><span>首个形象视频（可稍后上传）</span><input type="file" accept="video/*" data-lib-first-video></label>`
      }<p role="status" class="error" data-lib-status></p>`,
    button('保存人物', { action: 'lib-person-save', variant: 'primary' }),
  )
  // The first appearance is asked for only while creating. For an existing person its field isn't
  // in the dialog, so it must not be looked up.
  const typed = (): PersonDraft => ({
    name: textOf('#lib-person-name', dialog.el),
    voiceId: textOf('#lib-person-voice', dialog.el),
    ...(!person && { firstAppearanceName: textOf('#lib-first-appearance', dialog.el) }),
  })
  // Listens to both events, so that typing and choosing from a list each reach the draft. The
  // draft is rebuilt whole every time. A chosen video file is not part of it and has to be picked
  // again when the dialog is reopened.
  for (const type of ['input', 'change'])
    dialog.el.addEventListener(type, () => {
      // Spreading also works while `personDrafts` is still undefined, and it leaves the drafts of
      // other people in place.
      state.personDrafts = { ...state.personDrafts, [key]: typed() }
      library.persist()
    })
  const say = (text: string) => {
    dialog.el.querySelector('[data-lib-status]')!.textContent = text
  }
  onAction(dialog, 'lib-person-save', () => {
    const { name, voiceId, firstAppearanceName = '' } = typed()
    if (!name.trim()) return say('请填写人物姓名')
    // The id is settled before the change, because the person, the first appearance, the project's
    // list and the later search for the page must all use the same one.
    const personId = id || crypto.randomUUID()
    const called = firstAppearanceName.trim() || '形象1'
    // Built in both cases, but stored only for a new person. A blank appearance name becomes 形象1
    // here, whereas a blank person name was refused above.
    const first = newResource('video', called, { personId, appearanceName: called })
    first.appearanceId = first.id
    // Person, first appearance and project membership go into one change, so they are saved
    // together. For a new person `id` is empty, the search finds nobody, and the branch that adds
    // is taken.
    const isSaved = library.change(() => {
      const own = state.people.find(person => person.id === id)
      if (own) Object.assign(own, { name: name.trim(), voiceId })
      else {
        state.people.push({ id: personId, name: name.trim(), voiceId })
        state.resources.push(first)
        library.project.personIds.push(personId)
        library.join(first.id)
      }
      if (voiceId) library.join(voiceId) // else nothing could be made with the person's own voice
      delete state.personDrafts?.[key]
    })
    if (!isSaved) return say(KEPT)
    // The order matters: the search is emptied first, then the index is looked up in the list that
    // `renderPeople` will read. If the person isn't found, -1 is raised to 0.
    Object.assign(screen, { search: '', appearance: 0 })
    screen.page = Math.max(
      0,
      shownPeople(library).findIndex(person => person.id === personId),
    )
    // The file is taken from the dialog before it closes, and is undefined while editing, where
    // there is no such input. Importing starts last, since it is given the id of an appearance
    // that must already be stored.
    const video = dialog.el.querySelector<HTMLInputElement>('[data-lib-first-video]')?.files?.[0]
    dialog.close()
    host.render()
    if (video) importAppearance(library, video, first.id)
  })
}

/**
 * Creates an appearance without a file; the video is chosen afterwards from the stage. Its draft
 * is kept per person, so half-typed names for two people stay apart.
 */
function addAppearance(library: Library, personId: string) {
  const { state, screen, host } = library
  // Only a proposal for the name: with two appearances it offers 形象3. Nothing here demands unique
  // names, as the resource is identified by its id.
  const number = library.appearancesOf(personId).length + 1
  const dialog = host.dialog(
    '新增形象',
    html`${field({ id: 'lib-appearance-name', label: '形象名称', value: state.appearanceCreationDrafts?.[personId] ?? `形象${number}` })}
      <p>保存后上传该形象的视频。</p><p role="status" class="error" data-lib-status></p>`,
    button('创建形象', { action: 'lib-create-appearance', variant: 'primary' }),
  )
  // An emptied field is stored as an empty string, and `??` above keeps it, so reopening the
  // dialog shows it empty and not the proposed name again.
  dialog.el.addEventListener('input', () => {
    const typed = textOf('#lib-appearance-name', dialog.el)
    state.appearanceCreationDrafts = { ...state.appearanceCreationDrafts, [personId]: typed }
    library.persist()
  })
  const say = (text: string) => {
    dialog.el.querySelector('[data-lib-status]')!.textContent = text
  }
  onAction(dialog, 'lib-create-appearance', () => {
    const name = textOf('#lib-appearance-name', dialog.el).trim()
    if (!name) return say('请填写形象名称')
    const made = newResource('video', name, { personId, appearanceName: name })
    // The resource is its own appearance: both ids are the same, just as for the first appearance
    // of a new person.
    made.appearanceId = made.id
    const isSaved = library.change(() => {
      state.resources.push(made)
      library.join(made.id)
      delete state.appearanceCreationDrafts?.[personId]
    })
    if (!isSaved) return say(KEPT)
    // Goes to the last appearance. That is the new one as long as `appearancesOf` keeps the order
    // of `state.resources`, to whose end it was pushed.
    Object.assign(screen, { appearance: library.appearancesOf(personId).length - 1, editing: '' })
    dialog.close()
    host.render()
  })
}

/**
 * Saves from the draft, not from the form. The id must belong to an existing resource, since both
 * lookups assert that one is found.
 */
function saveAppearance(library: Library, id: string) {
  const { state, screen, host } = library
  // Held outside the change, because saving deletes the draft and the failure branch needs these
  // values to put it back.
  const typed = resourceEdit(state, library.resource(id)!)
  // An undefined name means the name wasn't touched and is fine; a name that was typed and is
  // blank is refused.
  if (typed.name !== undefined && !typed.name.trim()) return host.notify('请填写形象名称')
  const isSaved = library.change(() => {
    const appearance = library.resource(id)!
    const name = typed.name?.trim() || appearanceName(appearance)
    // `saveResourceEdit` throws on a blank description. An appearance may do without one, so that
    // case is written here: the tags are still saved, and the analysis goes back to 'pending'.
    if (typed.description.trim()) saveResourceEdit(state, appearance)
    else {
      Object.assign(appearance, { description: '', tags: splitTags(typed.tags), analysis: 'pending' })
      delete state.resourceDrafts?.[id]
    }
    // `saveResourceEdit` doesn't store the name, so it is done here. Both fields get the same
    // text, because `resourceDirty` compares against `appearanceName` first and `name` after it.
    Object.assign(appearance, { appearanceName: name, name })
  })
  // On failure `editing` stays set, so the form is drawn again with the restored draft, and its
  // `saveError` is what the stamp then shows.
  if (isSaved) screen.editing = ''
  else
    state.resourceDrafts = { ...state.resourceDrafts, [id]: { ...typed, saveError: '保存失败，草稿已保留，请重试。' } }
  host.render()
  if (isSaved) host.notify('形象已保存')
}

/** Asks before something leaves the project; when that can't be saved, nothing has left. */
function confirmRemoval(library: Library, title: string, text: string, remove: () => void, shown: () => void) {
  // The two callbacks have separate jobs: `remove` changes the data and runs inside
  // `library.change`, while `shown` corrects the screen and runs only once that was saved.
  const dialog = library.host.dialog(
    title,
    html`<p>${text}</p><p role="status" class="error" data-lib-status></p>`,
    html`${button('取消', { action: 'lib-cancel-person-remove', variant: 'ghost' })}${button('确认移除', { action: 'lib-confirm-person-remove', variant: 'danger' })}`,
  )
  // Focus starts on cancel, so pressing Enter straight away doesn't remove anything.
  dialog.el.querySelector<HTMLElement>('[data-action=lib-cancel-person-remove]')!.focus()
  onAction(dialog, 'lib-cancel-person-remove', dialog.close)
  onAction(dialog, 'lib-confirm-person-remove', () => {
    if (!library.change(remove)) {
      dialog.el.querySelector('[data-lib-status]')!.textContent = '保存失败，未移除，请重试'
      return
    }
    shown()
    library.screen.editing = ''
    dialog.close()
    library.host.render()
  })
}

/**
 * Keys that end in a dash belong to action names with an id behind them, and the handler receives
 * that id. Creating a person is wrapped in an arrow function so that `editPerson` gets no id and
 * falls back to its empty default.
 */
export const peopleActions: Actions<Library> = {
  'lib-add-person': library => editPerson(library),
  'lib-edit-person-': editPerson,
  'lib-remove-person-'(library, id) {
    const name = library.state.people.find(person => person.id === id)?.name ?? '此人物'
    const text = `将${name}及其形象移出当前工程。原视频文件和本机人物记录保留。`
    // Takes out every resource that carries this person's id, then the person. `state.people` and
    // `state.resources` are not touched here. The voice stays in the project unless it carries the
    // same `personId`, as others may use it.
    const remove = () => {
      library.leave(...library.state.resources.filter(({ personId }) => personId === id).map(({ id }) => id))
      library.project.personIds = library.project.personIds.filter(other => other !== id)
    }
    confirmRemoval(library, '移出人物', text, remove, () => Object.assign(library.screen, { page: 0, appearance: 0 }))
  },
  'lib-add-appearance-': addAppearance,
  'lib-edit-appearance-'(library, id) {
    library.screen.editing = id
    library.redraw()
  },
  'lib-close-appearance-edit'(library) {
    library.screen.editing = ''
    library.redraw()
  },
  'lib-save-appearance-': saveAppearance,
  'lib-delete-appearance-'(library, id) {
    const resource = library.resource(id)
    const text = `将${resource ? appearanceName(resource) : '此形象'}移出当前工程，原视频文件保留。`
    // Groups can hold a pool of their own, so the id has to go from those as well. A group without
    // one keeps `undefined`, which the picker reads as the whole project pool, and not as an empty
    // choice.
    const remove = () => {
      library.leave(id)
      for (const group of library.project.groups) group.pool = group.pool?.filter(other => other !== id)
    }
    const { screen } = library
    // Steps back to the neighbour before the removed one: from index 2 to 1, while 0 stays 0.
    const back = () => {
      screen.appearance = Math.max(0, screen.appearance - 1)
    }
    confirmRemoval(library, '删除形象', text, remove, back)
  },
  'lib-retry-appearance-'(library, id) {
    // The failure still holds the chosen file, so a retry imports it into the same appearance
    // without asking again. If the failure is gone, nothing happens.
    const failure = library.failures.get(id)
    if (failure) importAppearance(library, failure.file, id)
  },
  'lib-person-page-prev': library => showAppearance(library, Math.max(0, library.screen.appearance - 1)),
  'lib-person-page-next': library => showAppearance(library, library.screen.appearance + 1),
}

/**
 * The prev and next actions above come here and move between appearances, not people. `at` may lie
 * past the end, as `personCard` clamps it. An open form is closed, because it belongs to the
 * appearance being left.
 */
export function showAppearance(library: Library, at: number) {
  Object.assign(library.screen, { appearance: at, editing: '' })
  library.redraw()
}
