/*
 * Turns files the user picks into library resources: each file's facts go into the stored state,
 * while its object URL is kept only in `library.media`. The pickers open a dialog and pass the
 * files on; `importFiles` sends a replaced video to `importAppearance` and handles the rest
 * itself. It records a resource as 'checking' before decoding and settles it afterwards, whereas
 * `importAppearance` and `importSingleVoice` put the new media in place only once the save has
 * succeeded. After an await, resources are looked up again by id, because saving may take over
 * changes from other tabs.
 */
import { decodeFile, hashOf, release } from '../media-files.ts'
import type { Library } from './library.ts'
import type { LibraryResource, Role } from './model.ts'
import { setAsideForReview } from './resource-edits.ts'
import { pageOf, shownPerson } from './shown.ts'

// The user's own files in the library. They stay where they are: the page holds them for this visit, and keeps their names.

const LARGEST = 100 << 20 // bytes

/**
 * `rest` is spread last, so a caller can override any default, as `importSingleVoice` does with
 * state 'ready'.
 */
export const newResource = (role: Role, name: string, rest: Partial<LibraryResource> = {}): LibraryResource => ({
  id: crypto.randomUUID(),
  role,
  name,
  state: 'missing',
  analysis: 'pending',
  source: 'local',
  description: '',
  tags: [],
  ...rest,
})

/**
 * The first half of the MIME type a file must have. Undefined for 'background' switches that check
 * off, since images and videos both fit there.
 */
const kindOf = (role: Role) =>
  role === 'voice' || role === 'music' ? 'audio' : role === 'background' ? undefined : 'video'

const message = (error: unknown) => (error as Error).message

/** Takes files into the shown category, or one in the place of a resource's. */
export async function importFiles(library: Library, files: File[], replacement = ''): Promise<void> {
  const { state, screen, host } = library
  const target = library.resource(replacement)
  // Only the first file counts here. This path keeps a playable video when the new one fails; the
  // loop below overwrites the resource straight away.
  if (target?.role === 'video' && files[0]) return importAppearance(library, files[0], target.id)
  // A replaced resource keeps its role whatever category is shown. 'people' is a category but no
  // role, so it stands for 'video'.
  const role = target?.role ?? (screen.category === 'people' ? 'video' : screen.category)
  const personId =
    role === 'video' ? (target?.personId ?? (screen.importPerson || library.project.personIds[0])) : undefined
  // Remembered before the first await: when the user has moved to another project or category
  // meanwhile, results are still recorded but no longer move the screen.
  const { project } = library
  const { category } = screen
  const isStillThere = () => library.project === project && screen.category === category
  const show = (resource: LibraryResource) => {
    if (!isStillThere()) return
    screen.search = ''
    Object.assign(screen, pageOf(library, resource))
  }

  let [readable, failed] = [0, 0]
  for (const file of files) {
    // 100 << 20 is 104,857,600 bytes, and a file of exactly that size passes. A larger one gets
    // its own notice and enters neither count: of three files with one too large and one
    // unreadable, the summary says 1 and 1.
    if (file.size > LARGEST) {
      host.notify(`${file.name}超过单个文件100MB限制`)
      continue
    }
    const hash = await hashOf(file)
    // Equal content under the same role is the same resource, whatever the file is called. For
    // videos the person must match too, so one clip can serve two people as separate appearances.
    const isSame = (other: LibraryResource) =>
      other.hash === hash && other.role === role && (role !== 'video' || other.personId === personId)
    const known = target ?? state.resources.find(isSame)
    const resource = known ?? newResource(role, file.name, personId ? { personId } : {})
    if (!known) state.resources.push(resource)
    // Has to run before the assignment below overwrites the old hash. A first file, or the same
    // file again, sets nothing aside.
    if (resource.hash && resource.hash !== hash) setAsideForReview(state, resource)
    // A replaced resource keeps its name and takes only the file's. Audio and images need no
    // analysis; other files leave the field as it was.
    Object.assign(resource, {
      fileName: file.name,
      mime: file.type,
      hash,
      source: 'local',
      state: 'checking',
      errorMessage: '',
      ...(!target && { name: file.name }),
      ...((kindOf(role) === 'audio' || file.type.startsWith('image/')) && { analysis: 'not_required' }),
    })
    // A resource recognised by its hash may come from another project and still be absent from
    // this one's pool.
    if (!project.pool.includes(resource.id)) project.pool.push(resource.id)
    const url = URL.createObjectURL(file)
    library.media.set(resource.id, { url })
    show(resource)
    library.redraw()

    // A file that was chosen later for the same resource takes its place.
    const isCurrent = () => library.media.get(resource.id)?.url === url
    try {
      // An empty file is refused like one of the wrong type. The error ends in the catch below, so
      // the resource stays listed as 'failed' with the text to show.
      const kind = kindOf(role)
      if (!file.size || (kind && !file.type.startsWith(`${kind}/`)))
        throw new Error(`文件类型不匹配，请选择${kind === 'audio' ? '音频' : '视频'}文件`)
      const { metadata, posterURL } = await decodeFile(file, url)
      // Overtaken while decoding: the newer file owns the entry now, so only this poster is given
      // back and nothing is counted.
      if (!isCurrent()) {
        release({ posterURL })
        continue
      }
      library.media.set(resource.id, { url, posterURL })
      Object.assign(library.resource(resource.id)!, { metadata, state: 'ready' })
      readable++
    } catch (error) {
      // A file that was overtaken must not mark its successor as failed.
      if (isCurrent()) Object.assign(library.resource(resource.id)!, { state: 'failed', errorMessage: message(error) })
      failed++
    }
    show(resource)
    library.redraw()
  }
  host.notify(`本次导入：${readable}项可读取，${failed}项失败；已定位到本次结果。`)
}

/** Gives an appearance its video. One that could be played keeps what it had when the new file is no good. */
export async function importAppearance(library: Library, file: File, id: string): Promise<void> {
  const { state, host, failures } = library
  const url = URL.createObjectURL(file)
  // Deep copies, taken before anything changes, so that `restore` can bring back both the resource
  // and its unfinished edit.
  const before = structuredClone(library.resource(id)!)
  const edit = structuredClone(state.resourceDrafts?.[id])
  const restore = () => {
    // Assigning `before` alone can't remove keys it lacks. Clearing these three first keeps the
    // new file's hash, say, from staying on a resource that had none.
    Object.assign(library.resource(id)!, { metadata: undefined, hash: undefined, mime: undefined }, before)
    if (edit) (state.resourceDrafts ??= {})[id] = edit
    else delete state.resourceDrafts?.[id]
  }
  library.resource(id)!.state = 'checking'
  host.render()
  let posterURL: string | undefined
  try {
    if (!file.type.startsWith('video/')) throw new Error('请选择视频文件')
    if (file.size > LARGEST) throw new Error('单个视频不能超过100MB')
    const decoded = await decodeFile(file, url)
    posterURL = decoded.posterURL
    const hash = await hashOf(file)
    const { metadata } = decoded
    const resource = library.resource(id)!
    if (before.hash && before.hash !== hash) setAsideForReview(state, resource)
    Object.assign(resource, { fileName: file.name, mime: file.type, hash, metadata, source: 'local' })
    Object.assign(resource, { state: 'ready', errorMessage: '' })
  } catch (error) {
    // An appearance that was 'ready' is simply put back, and the error lives only in `failures`.
    // Any other is stored as 'failed', or put back once more if even that can't be saved.
    restore()
    if (before.state !== 'ready') {
      Object.assign(library.resource(id)!, { state: 'failed', errorMessage: message(error) })
      if (!library.persist()) restore()
    }
    failures.set(id, { file, message: message(error) })
    // Only the new file's addresses are released. `library.media` still holds the former entry,
    // because it is replaced only after a successful save.
    release({ url, posterURL })
    host.render()
    host.notify(message(error))
    return
  }
  if (!library.persist()) {
    restore()
    failures.set(id, { file, message: '视频信息保存失败，文件已保留在本次页面中，请重试。' })
    release({ url, posterURL })
    host.render()
    return
  }
  library.media.set(id, { url, posterURL })
  failures.delete(id)
  host.render()
  host.notify('形象视频已上传')
}

/** A voice for the one narration that is being made. */
export async function importSingleVoice(library: Library, file: File): Promise<LibraryResource> {
  if (!file.size || !file.type.startsWith('audio/')) throw new Error('请选择可播放的音频文件')
  if (file.size > LARGEST) throw new Error('声音文件不能超过100MB')
  const url = URL.createObjectURL(file)
  try {
    const { metadata } = await decodeFile(file, url)
    const facts = { fileName: file.name, mime: file.type, metadata }
    const voice = newResource('voice', file.name, { ...facts, state: 'ready', analysis: 'not_required' })
    // Adding the voice, joining it to the pool and choosing it are one change: if saving fails,
    // all three are undone together. The error thrown next then releases the URL.
    const isSaved = library.change(() => {
      library.state.resources.push(voice)
      library.join(voice.id)
      library.project.single.voiceId = voice.id
    })
    if (!isSaved) throw new Error('声音未保存，请释放本地空间后重试')
    library.media.set(voice.id, { url })
    return voice
  } catch (error) {
    release({ url })
    throw error
  }
}

/** Lets the user choose a file; nothing happens when that is given up. */
function chooseFiles(accept: string, take: (files: File[]) => unknown, several = false) {
  // The input is in the page only while the dialog is open; both the choice and the cancel remove
  // it.
  const input = Object.assign(document.createElement('input'), {
    type: 'file',
    accept,
    multiple: several,
    hidden: true,
  })
  input.addEventListener('change', () => {
    const files = [...(input.files ?? [])]
    input.remove()
    if (files.length) take(files)
  })
  input.addEventListener('cancel', () => input.remove())
  document.body.append(input)
  input.click()
}

export function recoverSingleAppearance(library: Library, id: string) {
  if (library.resource(id)?.role !== 'video') return
  chooseFiles('video/*', ([file]) => importAppearance(library, file!, id))
}

/**
 * These only filter what the dialog offers. The importing functions check the type themselves.
 */
const TYPES: Record<Role, string> = {
  video: 'video/*',
  intro: 'video/*',
  ending: 'video/*',
  insert: 'video/*',
  voice: 'audio/*',
  music: 'audio/*',
  background: 'image/*,video/*',
}

/** Opens the file dialog for the shown category, a person, or a resource whose file is to be replaced. */
export function pickFiles(library: Library, { replacing = '', person = '' } = {}) {
  const { screen } = library
  const isPeople = screen.category === 'people'
  // Kept on the screen because `importFiles` reads it later, once the dialog has closed.
  screen.importPerson = person || (isPeople ? (shownPerson(library)?.id ?? '') : '')
  // On the people page without a given person, the file replaces the appearance on show. With a
  // person given, or none to show, it becomes a new one.
  const shown = isPeople && !person ? library.appearancesOf(screen.importPerson)[screen.appearance]?.id : undefined
  const role = library.resource(replacing)?.role ?? (isPeople ? 'video' : (screen.category as Role))
  const take = (files: File[]) => importFiles(library, files, replacing || shown)
  chooseFiles(TYPES[role], take, !isPeople && !replacing)
}

/**
 * The id is derived from the person, so a later cover takes the same place in `library.media`. The
 * picture itself is held just for this page; only `coverId` goes into the library.
 */
export function pickCover(library: Library, personId: string) {
  chooseFiles('image/*', ([file]) => {
    if (!file!.type.startsWith('image/')) return library.host.notify('请选择图片文件')
    const coverId = `cover-${personId}`
    library.media.set(coverId, { url: URL.createObjectURL(file!) })
    const person = library.state.people.find(({ id }) => id === personId)
    if (person) person.coverId = coverId
    library.redraw()
  })
}
