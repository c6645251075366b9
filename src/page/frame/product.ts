import { type Route, routes, shell } from '../state/shell-state.ts'
import { vocaretLocal } from '../state/store.ts'
import type { Appearance, Person, ProjectCreationDraft } from '../state/types.ts'

const { state } = vocaretLocal

const FIRST_DIRECTION = '介绍鲜花日常养护的三个小技巧，适合刚开始养花的朋友。'

const noChoices = (): ProjectCreationDraft => ({
  direction: '',
  script: '',
  voice: '',
  person: '',
  appearance: '',
  mode: 'batch',
  subtitle: 'clean',
  color: '#FFFFFF',
})

/** What the next creation begins with. Every project keeps its own. */
export const vc = noChoices()

/** Hear of another presenter, after `vc` has it. */
export const presenterListeners: ((person: Person, appearance?: Appearance) => void)[] = []

/** The persons of the open project. */
export const vcProjectPeople = (): Person[] => {
  const members = state.projectPeople[shell.projectId] ?? []
  return state.people.filter(({ id }) => members.includes(id))
}

/** A person as one of their videos shows them. */
export interface Presenter {
  person: Person
  appearance: Appearance
}

/** Every video of the persons of the open project. */
export const projectPresenters = (): Presenter[] =>
  vcProjectPeople().flatMap(person => person.appearances.map(appearance => ({ person, appearance })))

/** The chosen presenter, or the first one there is. */
export function vcSelected(): { p?: Person; a?: Appearance } {
  const people = vcProjectPeople()
  const p = people.find(({ id }) => id === vc.person) ?? people[0]
  return { p, a: p?.appearances.find(({ id }) => id === vc.appearance) ?? p?.appearances[0] }
}

export function vcChoose(person: Person, appearance?: Appearance): void {
  if (vc.person !== person.id) vc.voice = person.voice
  vc.person = person.id
  vc.appearance = appearance?.id ?? ''
  for (const listener of presenterListeners) listener(person, appearance)
}

let kept = ''

/** Puts the choices of the last project away and takes out those of the open one. */
export function keepChoices(): void {
  if (shell.projectId === kept) return
  if (kept) {
    state.creation[kept] = { ...vc }
    vocaretLocal.persist()
  }
  const [first] = vcProjectPeople()
  const known = Object.entries(state.creation[shell.projectId] ?? {}).filter(([, value]) => value)
  Object.assign(vc, noChoices(), { person: first?.id ?? '', appearance: first?.appearances[0]?.id ?? '' })
  Object.assign(vc, Object.fromEntries(known))
  if (!kept) vc.direction ||= FIRST_DIRECTION
  kept = shell.projectId
}

/** Addresses of earlier versions, and the pages that have their content now. */
const EARLIER = new Map<string, Route>([
  ['#persona', 'assets'],
  ['#creationQueue', 'ai'],
])

/** The address names the screen, so that a reloaded page opens where it was. */
export function chooseStartRoute(): void {
  shell.route = routes.find(route => location.hash === `#${route}`) ?? EARLIER.get(location.hash) ?? 'ai'
}
