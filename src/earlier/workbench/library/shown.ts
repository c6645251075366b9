/*
 * Works out which people and resources are listed for the current search, category and project,
 * and on which page one of them stands. Nothing is remembered between calls, and positions are
 * taken from the same filtered lists that are shown.
 */
import type { Library } from './library.ts'
import type { LibraryPerson, LibraryResource } from './model.ts'

// What the preparation pages list at the moment.

const matches = (search: string, { name, description = '', tags = [] }: Partial<LibraryResource>) =>
  [name, description, ...tags].join(' ').toLowerCase().includes(search.toLowerCase())

export function shownPeople({ state, project, screen }: Library): LibraryPerson[] {
  return state.people.filter(person => project.personIds.includes(person.id) && matches(screen.search, person))
}

export function shownPerson(library: Library): LibraryPerson | undefined {
  const people = shownPeople(library)
  // A page past the end falls back to the last person: page 5 of two people gives index 1. An
  // empty list gives index -1, hence undefined.
  return people[Math.min(library.screen.page, people.length - 1)]
}

/**
 * The order is that of the library's resources, not that of the pool.
 */
export const pooled = ({ state, project }: Library, role: string): LibraryResource[] =>
  state.resources.filter(resource => resource.role === role && project.pool.includes(resource.id))

export const shownResources = (library: Library): LibraryResource[] =>
  pooled(library, library.screen.category).filter(resource => matches(library.screen.search, resource))

/**
 * Read anew at each call, so resizing the window can change a resource's page: index 7 is on page
 * 2 with three to a page, on page 3 with two.
 */
export const pageSize = () => (innerWidth >= 1300 ? 3 : 2)

/** Where a resource is to be found: on a page of its category, or among the appearances of its person. */
export function pageOf(library: Library, resource: LibraryResource): { page: number; appearance?: number } {
  const { personId = '', id } = resource
  if (resource.role !== 'video') return { page: Math.floor(shownResources(library).indexOf(resource) / pageSize()) }
  const page = shownPeople(library).findIndex(person => person.id === personId)
  const appearance = library.appearancesOf(personId).findIndex(other => other.id === id)
  // A person or appearance that isn't found gives -1, which is turned into the first position.
  return { page: Math.max(0, page), appearance: Math.max(0, appearance) }
}
