/*
 * Connects the library to the page. createLibrary makes one Library, listens on the document and
 * returns the functions and getters through which the host draws it and asks it. A click is tried
 * against the marks in `shows` and then against the actions; a change goes through `changes` or
 * `redrawn`; typing goes to `type`, which follows some fields at once. These tables are keyed by
 * data attribute, so a new control needs its mark in one of them. The listeners aren't taken off
 * again, so a second call would handle each event twice.
 */
import type { SubtitlePreset } from '../../../shared/video/subtitle-types.ts'
import { type Actions, act } from '../actions.ts'
import {
  renderSingleResources,
  selectSingleAppearance,
  setSingleVoice,
  singleAppearances,
  singleConfig,
  singleFields,
  singleSnapshot,
} from '../creator/resources.ts'
import { previewRow } from '../production/preview-row.ts'
import { batchActions, begin, changeGroup, isGroupValue, renderBatch, renderPlans, setGroup } from './batch.ts'
import { importSingleVoice, pickCover, pickFiles, recoverSingleAppearance } from './import.ts'
import { type BatchTab, Library, type LibraryHost } from './library.ts'
import { type AllocatedRole, type Category, captionOf } from './model.ts'
import { peopleActions, showAppearance } from './people.ts'
import { tick } from './picker.ts'
import { stampAgain } from './resource-card.ts'
import { updateResourceEdit } from './resource-edits.ts'
import { inspectResource, renderPreparation, resourceActions, togglePool } from './resource-pages.ts'
import { ZHOU } from './seed.ts'

// The library's way to the page: what the user presses, chooses and types, and what the rest of the workbench asks it.

const actions: Actions<Library> = {
  ...peopleActions,
  ...resourceActions,
  ...batchActions,
  'lib-import': library => pickFiles(library),
  'lib-import-person-': (library, person) => pickFiles(library, { person }),
  'lib-reselect-': (library, replacing) => pickFiles(library, { replacing }),
  'lib-cover-': pickCover,
}

/** Marks of buttons that show something else, in the order in which they are looked for. */
const shows: [mark: string, show: (library: Library, value: string) => void][] = [
  [
    'libPickerRole',
    ({ screen }, role) => Object.assign(screen.picker, { role: role as AllocatedRole, page: 0, search: '' }),
  ],
  [
    'libCategory',
    ({ screen }, category) =>
      Object.assign(screen, { category: category as Category, page: 0, search: '', appearance: 0 }),
  ],
  ['libGroup', ({ screen }, group) => Object.assign(screen, { group, entry: '', batchTab: 'groups' })],
  [
    'libBatchTab',
    ({ screen }, tab) => {
      screen.batchTab = tab as BatchTab
    },
  ],
  [
    'libEntry',
    ({ screen }, entry) => {
      screen.entry = entry
    },
  ],
  ['libAppearance', (library, at) => showAppearance(library, Number(at))],
  ['libPersonPage', ({ screen }, page) => Object.assign(screen, { page: Number(page), appearance: 0, editing: '' })],
]

type Field = HTMLInputElement | HTMLSelectElement
type Change = (library: Library, value: string, mark: string, field: Field) => void

/** Marks of fields whose change is the library's; those that keep the focus are drawn anew and found again. */
const changes: Record<string, Change> = {
  libPicked: (library, _, id, field) => tick(library, id, (field as HTMLInputElement).checked),
  // Not drawn anew: the box already shows its state, and only the set has to follow.
  libSelect({ screen }, _, id, field) {
    if ((field as HTMLInputElement).checked) screen.selected.add(id)
    else screen.selected.delete(id)
  },
  libPool: (library, _, id) => togglePool(library, id),
  groupField: (library, value, name) => changeGroup(library, name, value),
}
const redrawn: Record<string, Change> = {
  libRunMode({ host }, mode) {
    host.draft.runMode = mode as typeof host.draft.runMode
  },
  personVoice({ state }, voiceId, id) {
    const person = state.people.find(person => person.id === id)
    if (person) person.voiceId = voiceId
  },
  ...singleFields,
}

/**
 * Compared with undefined, since a mark may be present but empty, as `libRunMode` is.
 */
const markOn = (element: HTMLElement, marks: string[]) => marks.find(mark => element.dataset[mark] !== undefined)

export function createLibrary(host: LibraryHost) {
  const library = new Library(host)
  const { screen, state } = library

  // Returns whether the click was taken, which decides if others still get it. The marks are tried
  // in the order of `shows`, not by nearness to the target.
  const press = ({ target }: Event): boolean => {
    for (const [mark, show] of shows) {
      // The dataset name written as an attribute: libPickerRole becomes data-lib-picker-role.
      const name = `data-${mark.replace(/[A-Z]/g, letter => `-${letter.toLowerCase()}`)}`
      const pressed = (target as Element).closest<HTMLElement>(`[${name}]`)
      if (!pressed) continue
      show(library, pressed.dataset[mark]!)
      library.redraw()
      return true
    }
    const button = (target as Element).closest<HTMLElement>('[data-action]')
    return !!button && act(actions, library, button.dataset.action!, button)
  }

  const choose = ({ target }: Event): boolean => {
    const field = target as Field
    // Where a field bears several marks, the first in this order wins, those in `changes` before
    // those in `redrawn`.
    const mark = markOn(field, [...Object.keys(changes), ...Object.keys(redrawn)])
    if (!mark) return false
    // This is the mark's own value, such as a resource id; what the user chose is in
    // `field.value`.
    const value = field.dataset[mark]!
    if (changes[mark]) changes[mark](library, field.value, value, field)
    else {
      redrawn[mark]!(library, field.value, value, field)
      library.redraw()
    }
    return true
  }

  /** Some fields are followed at once, with the caret where it was. */
  const follow = (field: HTMLInputElement, apply: (text: string) => void) => {
    // Read before rendering, which may put another element in the place of this one.
    const { id, selectionStart: at, dataset } = field
    apply(field.value)
    host.render()
    const again = document.querySelector<HTMLInputElement>(id ? `#${id}` : `[data-group-field="${dataset.groupField}"]`)
    again?.focus({ preventScroll: true })
    // A number field gives null for its caret, and setting a range on it would throw.
    if (at !== null) again?.setSelectionRange(at, at)
    else if (again) [again.value, again.value] = ['', field.value] // a number has no caret to be set, but this moves it
  }

  // Bound to both `input` and `compositionend`: drawing while an input method composes could break
  // it off, so following waits for the end. Resource edits further down are taken during
  // composition too.
  const type = (event: Event) => {
    const field = event.target as HTMLInputElement
    // A select sends `input` as well, but group fields are followed here only if they are input
    // elements; a chosen person or voice comes through changeGroup.
    const { resourceEdit: name, resourceId = '', groupField } = field.dataset
    if (!(event as InputEvent).isComposing) {
      if (field.id === 'lib-search') follow(field, search => Object.assign(screen, { search, page: 0 }))
      if (field.id === 'lib-picker-search') follow(field, search => Object.assign(screen.picker, { search, page: 0 }))
      // Drawn only when it is left, the page would change under the press that leaves it.
      if (groupField && field instanceof HTMLInputElement && isGroupValue(groupField, field.value))
        follow(field, text => setGroup(library, groupField, text))
    }
    const resource = library.resource(resourceId)
    if (!name || !resource) return
    updateResourceEdit(state, resource, name as 'description', field.value)
    library.persist()
    stampAgain(library, resource)
  }

  // These come first, and keep from others what they have taken.
  const first = (take: (event: Event) => boolean) => (event: Event) => {
    if (take(event)) event.stopPropagation()
  }
  // The last argument is what puts these first: capturing at the document comes before the
  // listeners on the elements below it.
  document.addEventListener('click', first(press), true)
  document.addEventListener('change', first(choose), true)
  // Neither captured nor stopped, so other listeners get the typing as well.
  document.addEventListener('input', type)
  document.addEventListener('compositionend', type)
  document.addEventListener(
    'submit',
    event => (event.target as Element).matches('[data-lib-appearance-form]') && event.preventDefault(),
    true,
  )
  let resized: ReturnType<typeof setTimeout> | undefined
  addEventListener('resize', () => {
    clearTimeout(resized)
    // Waits until 180 ms have passed without another resize, and draws only if the categories are
    // on the page then.
    resized = setTimeout(() => document.querySelector('.lib-categories') && host.render(), 180)
  })
  addEventListener('beforeunload', () => {
    library.persist()
    library.media.releaseAll()
  })

  // In single mode there is no group whose captions could be laid over the draft's.
  const inBatch = () => (library.isSingle ? undefined : library.currentGroup)

  return {
    state,
    library,
    media: library.media,
    // Getters, so that the host reads the state of the moment; a plain property would keep the
    // project and group found when the controller was made.
    get project() {
      return library.project
    },
    get currentGroup() {
      return library.currentGroup
    },
    get isPickingResources() {
      return !library.isSingle && screen.batchTab === 'picker'
    },
    get batchTab() {
      return screen.batchTab
    },
    set batchTab(tab: BatchTab) {
      screen.batchTab = tab
    },
    persist: () => library.persist(),
    rows: () => library.rows(),
    urlFor: (id: string) => library.urlFor(id),
    posterFor: (id: string) => library.posterFor(id),

    renderPreparation: () => renderPreparation(library),
    renderBatch: () => renderBatch(library),
    renderPlans: () => renderPlans(library),
    renderSingleResources: () => renderSingleResources(library),
    inspectResource: (id: string) => inspectResource(library, id),
    begin: () => begin(library),

    singleAppearances: () => singleAppearances(library),
    singleConfig: () => singleConfig(library),
    singleSnapshot: () => singleSnapshot(library),
    selectSingleAppearance: (id: string) => selectSingleAppearance(library, id),
    setSingleVoice: (id: string) => setSingleVoice(library, id),
    importSingleVoice: (file: File) => importSingleVoice(library, file),
    recoverSingleAppearance: (id: string) => recoverSingleAppearance(library, id),

    /** Who is shown beside what is being prepared. The second demonstration person has no film of its own. */
    previewData() {
      const { batchTab: tab, entry: entryId } = screen
      const groupId = library.currentGroup?.id
      const row = previewRow(library.rows(), { mode: host.draft.mode, groupId, entryId, tab })
      const video = row?.selected.video
      // Only this person's video may fall back to its `mediaSrc`; for others without loaded media
      // the url stays undefined.
      const isShipped = row?.person.id === ZHOU
      return {
        row,
        url: video ? (library.media.get(video.id)?.url ?? (isShipped ? video.mediaSrc : undefined)) : undefined,
      }
    },
    readiness() {
      const rows = library.rows()
      // One item for each reason of each row, repeats included: three rows without a video give
      // three equal items.
      const missing = rows.flatMap(({ blocked }) => blocked.map(text => ({ reason: text, label: text, tab: 'people' })))
      // One row free of blocks is enough to be ready, even while `missing` has reasons from
      // others.
      return { ready: rows.some(({ blocked }) => !blocked.length), missing, voice: 'system' as const, rows: [] }
    },

    /** The draft as its captions are drawn: a group may have settings of its own. */
    captionInput: () => ({ ...host.draft, ...captionOf(inBatch() ?? {}) }),
    setCaptionEnabled(enabled: boolean) {
      const target = library.isSingle ? host.draft : library.currentGroup
      // Turning captions off changes this field alone, so the preset and own settings are still
      // there when they are turned on again.
      if (target) target.subtitle = enabled ? 'template' : 'none'
      library.persist()
    },
    updateCaption(subtitlePreset: string, subtitleCustom: Partial<SubtitlePreset> = {}) {
      const target = library.isSingle ? host.draft : library.currentGroup
      // Picking a preset also turns captions on. Without custom settings, the empty default
      // replaces earlier ones.
      if (target) Object.assign(target, { subtitlePreset, subtitleCustom, subtitle: 'template' })
      // The draft's captions are switched on in batch mode too, though the preset is then stored
      // with the group.
      host.draft.subtitle = 'template'
      library.persist()
    },
  }
}

export type LibraryController = ReturnType<typeof createLibrary>
