import { mkdir, mkdtemp, readFile, writeFile } from 'node:fs/promises'
import { basename, dirname, extname, join } from 'node:path'
import type { LibraryImport } from '../../../shared/contract.ts'
import type { Character, CharacterView } from '../../../shared/library/library.ts'
import type { MediaInfo } from '../../../shared/library/media.ts'
import { hash } from '../../base/digest.ts'
import { rename, rm } from '../../base/files.ts'
import { probe } from '../../base/media.ts'
import { catalog } from '../../base/resources.ts'
import type { Engine } from '../../tasks/engine.ts'
import { POSTER_VERSION, renderPoster } from './character-posters.ts'
import { isPresenterFile, problemOf, readFootage, writePlain } from './presenter-video.ts'

/** Copies videos of presenters into the library, each wholly or not at all, and answers all presenters. */
export async function importCharacters(engine: Engine, files: string[]): Promise<CharacterView[]> {
  for (const file of files) await importCharacter(engine, file)
  return characters(engine)
}

/** Brings them into a project: one that the user once took out of it is wanted there again. Answers their ids. */
export async function importInto(engine: Engine, files: string[], projectId = ''): Promise<string[]> {
  const ids: string[] = []
  for (const file of files) ids.push(...(await importCharacter(engine, file)))
  await showAgain(engine, ids, projectId)
  return ids
}

/** The same for whatever the user has picked at once: a file that is refused keeps out no other. */
export async function importChosen(engine: Engine, files: string[], projectId: string) {
  const imported: string[] = []
  let refused: string | undefined
  for (const file of files)
    try {
      imported.push(...(await importInto(engine, [file], projectId)))
    } catch (error) {
      refused ??= (error as Error).message
    }
  return { imported, refused }
}

async function showAgain({ state, save }: Engine, ids: string[], projectId: string): Promise<void> {
  const removed = state.removedAppearances?.[projectId] ?? []
  const gone = state.characters.filter(one => one.removed && ids.includes(one.id))
  if (!gone.length && !removed.some(id => ids.includes(id))) return
  for (const presenter of gone) delete presenter.removed
  const rest = removed.filter(id => !ids.includes(id))
  state.removedAppearances = { ...state.removedAppearances, [projectId]: rest }
  await save()
}

export const characters = (engine: Engine): CharacterView[] =>
  engine.state.characters
    .filter(({ removed }) => !removed)
    .map(character => ({
      ...character,
      fileName: character.fileName ?? `${character.name}.mp4`,
      video: engine.url(character.videoId),
      poster: engine.url(character.posterId),
    }))

/** Answers the presenter's id; nothing for a file of another kind. */
async function importCharacter(engine: Engine, file: string): Promise<string[]> {
  if (!isPresenterFile(file)) return []
  const fileName = basename(file)
  const report = (stage: LibraryImport['stage']) =>
    engine.emit({ operation: 'library-import', kind: 'character', stage, fileName })
  report('reading')
  const { isPlain, picture, ...source } = await readFootage(file)
  if (problemOf(file, source)) throw new Error(`${fileName} 不符合 1–30 秒人物参考视频要求`)
  const bytes = await readFile(file)
  const id = `person-${hash(bytes).slice(0, 20)}`
  const known = () => engine.state.characters.find(character => character.id === id)
  if (known() && engine.has(id)) return [id]

  const library = join(engine.root, 'characters')
  await mkdir(library, { recursive: true })
  const folder = await mkdtemp(join(library, `${id}-`))
  let kept = false
  try {
    const video = join(folder, id + (isPlain ? extname(file) : '.mp4'))
    const poster = join(folder, `${id}.jpg`)
    // What the page or a service would show wrongly, or not at all, is kept as a copy that every player shows alike.
    if (isPlain) await writeFile(video, bytes, { flag: 'wx' })
    else await writePlain(file, picture!, video)
    const media = isPlain ? source : await probe(video)
    report('poster')
    await renderPoster(video, poster)
    const lost = known()
    if (lost) {
      if (!engine.has(id)) await bringBack(engine, lost, { media, video, poster })
      return [id] // or the same video was imported meanwhile
    }
    await keep(engine, { id, fileName, media, video, poster })
    kept = true
    return [id]
  } finally {
    if (!kept) await rm(folder, { recursive: true, force: true })
  }
}

interface Made {
  media: MediaInfo
  video: string
  poster: string
}

/** Gives a presenter the files again that it has lost. All else is as the user left it. */
async function bringBack(engine: Engine, presenter: Character, { media, video, poster }: Made): Promise<void> {
  for (const [id, made] of Object.entries({ [presenter.videoId]: video, [presenter.posterId]: poster })) {
    const file = engine.state.files[id] ?? join(engine.root, 'characters', basename(made))
    await mkdir(dirname(file), { recursive: true })
    await rename(made, file)
    engine.register(id, file)
  }
  Object.assign(presenter, media, { posterVersion: POSTER_VERSION })
  await engine.save()
}

async function keep(
  engine: Engine,
  { id, fileName, media, video, poster }: Made & { id: string; fileName: string },
): Promise<void> {
  const { state } = engine
  const posterId = `${id}-poster`
  const { voices } = catalog()
  const character: Character = {
    id,
    name: basename(fileName, extname(fileName)),
    fileName,
    videoId: id,
    posterId,
    posterVersion: POSTER_VERSION,
    voiceId: (voices.find(({ name }) => name.includes('温柔')) ?? voices[0])!.id,
    ...media,
  }
  state.characters.push(character)
  engine.register(id, video)
  engine.register(posterId, poster)
  try {
    await engine.save()
  } catch (error) {
    state.characters = state.characters.filter(known => known !== character)
    delete state.files[id]
    delete state.files[posterId]
    throw error
  }
}
