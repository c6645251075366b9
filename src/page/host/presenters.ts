import type { Appearance, CharacterView, FrontendState, Person } from '../state/types.ts'

// The back end knows presenter videos, the page knows persons. A presenter becomes a person of its own unless the
// user had already made one from the same file. What the user wrote about a person outlives every rebuild.

type People = Pick<
  FrontendState,
  | 'people'
  | 'projects'
  | 'projectPeople'
  | 'removedAppearances'
  | 'exampleProjectId'
  | 'exampleSampleCharacterIds'
  | 'exampleSampleNames'
>

/** Rebuilds persons and who appears in which project from the presenters of the back end. */
export function applyCharacters(state: People, characters: CharacterView[]): void {
  const ids = new Set(characters.map(({ id }) => id))
  const previous = new Map(state.people.filter(({ id }) => ids.has(id)).map(person => [person.id, person]))
  state.people = state.people.filter(({ id }) => !ids.has(id))
  const shared: string[] = []
  for (const character of characters) {
    const isSame = (own: Appearance) => matches(own, character, characters)
    const aliases = state.people.filter(({ appearances }) => appearances.some(isSame))
    for (const own of aliases.flatMap(({ appearances }) => appearances.filter(isSame))) takeVideo(own, character)
    if (!aliases.length || state.exampleSampleCharacterIds?.includes(character.id))
      state.people.push(mirrored(character, previous.get(character.id), state.exampleSampleNames?.[character.id]))
    shared.push(...(aliases.length ? aliases.map(({ id }) => id) : [character.id]))
  }
  const people = new Map(state.people.map(person => [person.id, person]))
  for (const { id } of state.projects) {
    const members = state.projectPeople[id] ?? []
    state.projectPeople[id] =
      id === state.exampleProjectId
        ? members.filter(member => people.has(member))
        : [...new Set([...members.filter(member => !ids.has(member)), ...shared])].filter(member =>
            mayShow(people.get(member), id, state),
          )
  }
}

/** A project shows its own and the common persons, less those whose every appearance the user took out of it. */
function mayShow(person: Person | undefined, projectId: string, { removedAppearances }: People): boolean {
  if (!person || (person.originProjectId && person.originProjectId !== projectId)) return false
  const removed = removedAppearances[projectId] ?? []
  return person.appearances.some(own => !removed.includes(own.sourceCharacterId ?? own.id))
}

/** Was this appearance made from the presenter's file? Without its id the file must be the only one that fits. */
function matches(own: Appearance, character: CharacterView, all: CharacterView[]): boolean {
  if (!own.localFile) return false
  if (own.sourceCharacterId) return own.sourceCharacterId === character.id
  const alike = (mine: number | undefined, theirs: number) => !mine || mine === theirs
  return (
    own.fileName === character.fileName &&
    all.filter(({ fileName }) => fileName === own.fileName).length === 1 &&
    alike(own.fileBytes, character.bytes) &&
    alike(own.width, character.width) &&
    alike(own.height, character.height) &&
    (!own.duration || Math.abs(own.duration - character.duration) < 0.1)
  )
}

function takeVideo(own: Appearance, character: CharacterView): void {
  const { id, video, poster, width, height, duration, bytes, detection, analysis, description } = character
  Object.assign(own, { sourceCharacterId: id, video, url: video, poster, width, height, duration, fileBytes: bytes })
  own.detection = detection ?? own.detection
  own.analysis = analysis ?? own.analysis
  own.description ||= description ?? ''
}

function mirrored(character: CharacterView, before: Person | undefined, sampleName: string | undefined): Person {
  const { id, video } = character
  const own = before?.appearances[0]
  return {
    id,
    originProjectId: character.projectId || before?.originProjectId || '',
    name: before?.name || sampleName || character.name,
    voice: before?.voice ?? character.voiceId,
    description: before?.description ?? '',
    appearances: [
      {
        ...own,
        ...character,
        sourceCharacterId: id,
        name: own?.name || sampleName || character.name,
        voiceId: own?.voiceId ?? character.voiceId,
        description: own?.description || character.description || '',
        fileBytes: character.bytes || own?.fileBytes,
        detection: character.detection ?? own?.detection ?? false,
        url: video,
      },
    ],
  }
}
