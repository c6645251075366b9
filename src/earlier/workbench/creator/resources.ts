/*
 * Reads and changes the choices for a single narration, which live in `library.project.single`,
 * and draws the lists that edit them. `ownOf` hands that object to the functions that touch it.
 * `singleConfig` turns the choices into what an editor shows, while `selectSingleAppearance` and
 * `setSingleVoice` check an id before they write through `library.change`. The lists of
 * `renderSingleResources` take another way: each carries a mark, and the handler of the same name
 * in `singleFields` writes the value directly.
 */
import { html } from 'lit-html'
import { buildSingleSnapshot, type NamedPerson } from '../../shared/single-creation-model.ts'
import { button, type Markup, reference, select } from '../kit.ts'
import { choicesOf, peopleOf, runModeSelect } from '../library/batch.ts'
import type { Library } from '../library/library.ts'
import { appearanceName, type LibraryResource, ROLE_NAMES } from '../library/model.ts'

// What a single narration is made with: a person in one of its appearances, a voice, and what may be added.

const ownOf = (library: Library) => {
  // Even a read creates the object, so callers may write into `fixed` without a check. `??=` keeps
  // what is there: a project that has `single` but no `fixed` gains only the latter.
  const { project } = library
  project.single ??= { personId: '', voiceId: '', fixed: {} }
  project.single.fixed ??= {}
  return project.single
}

export interface Appearance extends LibraryResource {
  person: NamedPerson
  appearanceName: string
  posterURL: string
  url: string
}

/**
 * Expects the resource's person to be in the library's state. A poster that the library holds in
 * `media` wins over the one noted on the resource, and a resource without an address gets an empty
 * `url`, which the creator's stage takes as unavailable.
 */
function appearanceEntry(library: Library, resource: LibraryResource): Appearance {
  const { id, poster = '', personId } = resource
  return {
    ...resource,
    person: library.state.people.find(person => person.id === personId)!,
    appearanceName: appearanceName(resource),
    posterURL: library.media.get(id)?.posterURL ?? poster,
    url: library.urlFor(id) ?? '',
  }
}

/**
 * Gathers the appearances of the project's people in a set and then filters the whole resource
 * list by it. The result therefore follows the order of `state.resources`, not that of
 * `personIds`, and a person listed twice adds nothing twice. Membership goes by object identity:
 * `appearancesOf` has to give the very objects that are in `state.resources`.
 */
export function singleAppearances(library: Library): Appearance[] {
  const { personIds } = library.project
  const own = (id: string) => library.appearancesOf(id)
  const found = new Set(personIds.flatMap(own))
  return library.state.resources
    .filter(resource => found.has(resource))
    .map(resource => appearanceEntry(library, resource))
}

export const singleSnapshot = (library: Library) => {
  const { state, project, host } = library
  return buildSingleSnapshot({ draft: host.draft, state, project })
}

const isVoice = ({ role, state, disabled }: LibraryResource) => role === 'voice' && state === 'ready' && !disabled

/**
 * Not a pure read: for a chosen person without a fixed video it writes the first usable appearance
 * into the project.
 */
export function singleConfig(library: Library) {
  const single = ownOf(library)
  // `in` asks for the key, not the value, so a video entry that exists is left alone whatever it
  // holds. This step comes before the snapshot, which is built from the same project and so
  // already sees the filled choice.
  if (single.personId && !('video' in single.fixed)) {
    const first = library.appearancesOf(single.personId).find(({ state, disabled }) => state === 'ready' && !disabled)
    if (first) single.fixed.video = first.id
  }
  const found = singleSnapshot(library)
  // The snapshot's appearance serves only for its id; the library's own resource is then completed
  // with person, poster and address.
  const appearance = found.appearance && library.resource(found.appearance.id)
  return {
    ...found,
    appearance: appearance ? appearanceEntry(library, appearance) : null,
    voices: library.state.resources.filter(isVoice),
    voiceInherited: !single.voiceId,
  }
}

/** False when it can't be saved; then everything is as before. */
export function selectSingleAppearance(library: Library, id: string): boolean {
  // Searches only the project's people, but doesn't ask for the state: an appearance whose file
  // has to be chosen again can still be selected.
  const appearance = singleAppearances(library).find(appearance => appearance.id === id)
  if (!appearance) throw new Error('此形象不在当前工程中，请重新选择')
  const { personId, fixed } = ownOf(library)
  const isOther = personId !== appearance.personId
  // Choosing the current appearance again counts as success without a change being stored.
  if (fixed.video === id && !isOther) return true
  return library.change(() => {
    const single = ownOf(library)
    // `Object.assign` skips a `false` source, so the voice is reset only when the person changes.
    // From one appearance of A to another of A, a chosen voice stays; from A to B it is cleared
    // and B's default applies.
    Object.assign(single, { personId: appearance.personId }, isOther && { voiceId: '' })
    single.fixed.video = id
  })
}

export function setSingleVoice(library: Library, id: string): boolean {
  const { personId } = ownOf(library)
  // An empty `id` means following the person. With a default voice 'v1', `meant` is 'v1' and is
  // what gets checked and joined, while the empty `id` is what gets stored, so a later change of
  // the person's default still takes effect.
  const meant = id || library.state.people.find(person => person.id === personId)?.voiceId || ''
  const voice = library.resource(meant)
  if (!voice || !isVoice(voice)) throw new Error('音色不可用，请选择其他声音或添加声音文件')
  return library.change(() => {
    ownOf(library).voiceId = id
    library.join(meant)
  })
}

// ---------- By hand ----------

const FIXED = ['video', 'intro', 'insert', 'music', 'ending'] as const
const NAMES = { ...ROLE_NAMES, insert: '片中插入', music: '背景音乐' }

/**
 * Uses `reference` for whatever can leave the project, so a lost id stays visible. A role without
 * an entry in `fixed` shows as 'auto'. The video alone has no choice for leaving it out.
 */
export function renderSingleResources(library: Library): Markup {
  const { personId, voiceId, fixed } = ownOf(library)
  return html`<header class="line"><h2>单条精细指定</h2><span class="end">${runModeSelect(library)}</span></header>
    <div class="lib-fields">${reference({ label: '出镜人物', value: personId, options: peopleOf(library), data: { singlePerson: '' } })}
    ${reference({ label: '音色', value: voiceId, options: [['', '继承人物默认'], ...choicesOf(library, 'voice')], data: { singleVoice: '' } })}
    ${FIXED.map(role =>
      reference({
        label: NAMES[role],
        value: fixed[role] ?? 'auto',
        options: [
          ['auto', '从工程资源库分配'],
          ...(role === 'video' ? [] : [['', '不使用'] as const]),
          ...choicesOf(library, role, personId),
        ],
        data: { singleRole: role },
      }),
    )}
    ${select({
      label: '画幅',
      value: singleSnapshot(library).frame.profile,
      options: [
        ['portrait', '9:16 · 1080p'],
        ['landscape', '16:9 · 1080p'],
      ],
      data: { singleProfile: '' },
    })}</div>
    <p>这里的设置仅影响本条；可在资源库中导入更多素材。</p>${button('保存为完整口播方案', { action: 'lib-save-plan' })}`
}

/** What the lists above change, by the mark that they carry. */
export const singleFields: Record<string, (library: Library, value: string, mark: string) => void> = {
  singlePerson(library, personId) {
    const single = ownOf(library)
    single.personId = personId
    // The fixed video belonged to the former person. Removing the key, rather than blanking it,
    // lets `singleConfig` pick the first usable appearance of the new one.
    delete single.fixed.video
  },
  singleVoice(library, voiceId) {
    ownOf(library).voiceId = voiceId
  },
  singleProfile(library, profile) {
    // The project's own profile and the draft's ratio take the same value in one go; setting one
    // alone would let them drift apart.
    ownOf(library).profile = library.host.draft.ratio = profile as typeof library.host.draft.ratio
  },
  singleRole(library, value, role) {
    const { fixed } = ownOf(library)
    // 'auto' is never stored: a missing key stands for it, and the list shows it again through its
    // fallback.
    if (value === 'auto') delete fixed[role]
    else fixed[role] = value
  },
}
