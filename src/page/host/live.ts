import type { LibraryImport, ProgressEvent } from '../../shared/contract.ts'
import { creationOf } from '../../shared/tasks/links.ts'
import type { TaskInputs, TaskList, TaskView } from '../../shared/tasks/task.ts'
import { shell } from '../state/shell-state.ts'
import { serialize, vocaretLocal } from '../state/store.ts'
import { vocaretTaskState } from '../state/task-state.ts'
import type { CharacterView, FirstList, FrontendState, HostResources, MaterialView, Work } from '../state/types.ts'
import { sameUser } from './account.ts'
import { host } from './bridge.ts'
import { mirrorMusic, mirrorQueue } from './mirror.ts'
import { applyCharacters } from './presenters.ts'

// Joins the page's state to the records of the back end, and keeps it current from what the back end tells.

const { state } = vocaretLocal

/** What the screens above want to hear of, each in the order of its list. */
export const liveListeners = {
  /** The start has merged both sides; whoever keeps records of tasks brings them up to date before the first save. */
  merged: [] as ((state: FrontendState, tasks: TaskView[]) => void)[],
  /** Files are being imported. */
  importing: [] as ((event: LibraryImport) => void)[],
  /** A task moved; it comes as the list now holds it. */
  task: [] as ((task: TaskView) => void)[],
  /** Tasks moved; once for a burst of events. */
  tasks: [] as (() => void)[],
  /** The open project's library changed. */
  library: [] as (() => void)[],
}

function tell<A extends unknown[]>(listeners: ((...args: A) => void)[], ...args: A): void {
  for (const listener of listeners) listener(...args)
}

const nothingYet = (): HostResources => ({
  frontendState: null,
  tasks: [],
  voices: [],
  captions: [],
  fonts: [],
  library: { favoriteVoices: [], defaultVoice: '', captionTemplates: [] },
  materials: [],
  characters: [],
  music: [],
  soundEffects: [],
  executionMode: 'cloud',
})

export const vocaretLive = {
  /** Both sides are merged: from now on saves go to the back end too. */
  ready: false,
  /** The first load of the workspace has succeeded. */
  uiReady: false,
  /** The last answer of the back end; its `tasks` are kept current. */
  resources: nothingYet(),

  /** Takes what the first list shows, for as long as `initialize` waits for all. Nothing of it may be saved. */
  begin({ frontendState, tasks, characters }: FirstList): void {
    Object.assign(state, frontendState)
    applyCharacters(state, characters)
    vocaretLive.resources.tasks = tasks
  },

  async initialize(): Promise<void> {
    let resources = await host.resources()
    if (!resources.frontendState) {
      vocaretLocal.load()
      resources = await host.resources(serialize(state))
    }
    vocaretLive.resources = resources
    const { frontendState } = resources
    if (frontendState) {
      vocaretLocal.isSaved(frontendState)
      Object.assign(state, { creatorDrafts: {} }, frontendState, { jobs: [] })
    } else draftFromLastTalk(resources.tasks)
    for (const work of state.works) leaveToTask(work)
    if (state.exampleProjectSelectPending) {
      shell.projectId = state.exampleProjectId
      delete state.exampleProjectSelectPending
    }
    takeLibrary(resources)
    for (const [project, assets] of Object.entries(state.assets))
      state.assets[project] = assets.filter(({ id }) => !id.startsWith('material-') && !id.startsWith('bgm-'))
    takeMaterials(resources.materials)
    const example = state.projectPeople[state.exampleProjectId]
    applyCharacters(state, resources.characters)
    if (example?.length) state.projectPeople[state.exampleProjectId] = example
    for (const { id } of state.projects) addMusic(id)
    repairChoices(resources)
    renewAddresses(resources.tasks)
    tell(liveListeners.merged, state, resources.tasks)
    host.onProgress(take)
    if (host.live) vocaretLocal.backing = { save: host.saveState, saveLast: host.saveStateSync }
    vocaretLive.ready = true
    vocaretLocal.persist()
  },

  async refreshTasks(): Promise<TaskView[]> {
    const known = taskIds()
    const answer = await host.taskSnapshot(vocaretLive.resources.tasksAt)
    const tasks = joined(answer, known)
    Object.assign(vocaretLive.resources, { tasks, tasksAt: answer.at })
    mirrorQueue(state.jobs, tasks)
    vocaretLive.syncMusic()
    return tasks
  },

  /** Reads what the tasks of a creation hold beside what lists tell. */
  async readCreation(id: string): Promise<void> {
    const rows = await host.creationTasks(id)
    for (const row of rows.reverse()) vocaretTaskState.event(vocaretLive.resources.tasks, row)
  },

  syncMusic(): void {
    state.liveMusicJobs = mirrorMusic(vocaretLive.resources.tasks)
  },

  /** Reads everything again but persons and music; an answer for another user is dropped. */
  async reloadLibrary(): Promise<void> {
    if (!(await reread())) return
    takeMaterials(vocaretLive.resources.materials)
    vocaretLive.syncMusic()
    vocaretLocal.persist()
  },

  paintLibrary: () => tell(liveListeners.library),

  applyMaterials(materials: MaterialView[]): void {
    takeMaterials(materials)
    vocaretLocal.persist()
  },

  applyCharacters(characters: CharacterView[]): void {
    vocaretLive.resources.characters = characters
    applyCharacters(state, characters)
    vocaretLocal.persist()
  },

  /** Gives a new project the presenters and the music that every project has. */
  furnish(projectId: string): void {
    applyCharacters(state, vocaretLive.resources.characters)
    addMusic(projectId)
  },

  /** Shows imported presenters in a project, also those that were taken out of it before. */
  assignImported(ids: string[], projectId = shell.projectId): void {
    const removed = state.removedAppearances[projectId]
    if (removed) state.removedAppearances[projectId] = removed.filter(id => !ids.includes(id))
    const members = (state.projectPeople[projectId] ??= [])
    for (const { id, appearances } of state.people)
      if (!members.includes(id) && appearances.some(own => ids.includes(own.sourceCharacterId ?? own.id)))
        members.push(id)
  },

  async analyzeCharacter(id: string, projectId = shell.projectId) {
    const answer = await host.analyzeCharacter({ id, projectId })
    vocaretLive.applyCharacters(answer.characters)
    vocaretLive.paintLibrary()
    return answer
  },

  /** Imports one picked presenter video; nothing comes back when the back end did not take it. */
  async importFile(file: File): Promise<CharacterView | null> {
    const { characters, character } = await host.importCharacter(file, shell.projectId)
    vocaretLive.applyCharacters(characters)
    if (character) vocaretLive.assignImported([character.id])
    return character ?? null
  },

  /** Lets the user choose presenter videos; answers how many came in, and what was wrong with one that didn't. */
  async importCharacters(): Promise<{ count: number; refused?: string }> {
    const { characters, imported, refused } = await host.importCharacters(shell.projectId)
    vocaretLive.applyCharacters(characters)
    vocaretLive.assignImported(imported)
    return { count: imported.length, refused }
  },
}

/** The tasks as they are by an answer that was asked for while `known` were there. */
const joined = ({ tasks, gone }: Pick<TaskList, 'tasks' | 'gone'>, known: ReadonlySet<string>): TaskView[] =>
  gone
    ? vocaretTaskState.news(vocaretLive.resources.tasks, tasks, gone)
    : vocaretTaskState.snapshot(vocaretLive.resources.tasks, tasks, known)

const taskIds = () => new Set(vocaretLive.resources.tasks.map(({ id }) => id))

/** Reads the resources again, keeping what events told meanwhile; false when another user is signed in by then. */
export async function reread(): Promise<boolean> {
  const stillSame = sameUser()
  const known = taskIds()
  const answer = await host.resources(undefined, vocaretLive.resources.tasksAt)
  if (!stillSame()) return false
  vocaretLive.resources = { ...answer, tasks: joined(answer, known), frontendState: null }
  takeLibrary(vocaretLive.resources)
  return true
}

/** How a video was made is known by its task, and a start reads thousands of works. */
function leaveToTask(work: Work): void {
  delete work.quality
  if (!work.snapshot) return
  const { script, title, outputFrame } = work.snapshot
  work.snapshot = { script, title, outputFrame }
}

function takeLibrary({ library, voices, captions, fonts }: HostResources): void {
  state.preferences.library = library
  state.voices = voices
  state.liveResources = { captions, fonts }
  nameVoices()
}

/** The voice of a digital person is called as they are by now, and stays so when they are gone. */
export function nameVoices(): void {
  for (const { avatarTaskId, name } of state.people.flatMap(person => person.appearances))
    if (avatarTaskId) state.avatarNames[avatarTaskId] = name
  for (const voice of state.voices) voice.name = state.avatarNames[voice.avatarTaskId ?? ''] || voice.name
}

function takeMaterials(materials: MaterialView[]): void {
  for (const material of materials) {
    const assets = (state.assets[material.projectId] ??= [])
    const known = assets.find(({ id }) => id === material.id)
    if (known)
      Object.assign(known, { billingId: undefined, billingPayload: undefined }, material) // it may have left its import
    else assets.push({ ...material })
  }
}

/** Every project but the example has the built-in music. */
function addMusic(projectId: string): void {
  if (projectId === state.exampleProjectId) return
  const assets = (state.assets[projectId] ??= [])
  for (const piece of vocaretLive.resources.music)
    if (!piece.projectId)
      assets.push({
        ...piece,
        id: `bgm-${piece.id}`,
        kind: '音频',
        title: piece.name,
        metadata: { audio: true, duration: piece.duration },
        state: '可用',
      })
}

/** A library without page state, from before there was one: its last video is what the user goes on with. */
function draftFromLastTalk(tasks: TaskView[]): void {
  const talk = tasks.find(({ operation, status }) => operation === 'talk' && status === 'succeeded')
  const speech = tasks.find(({ id }) => id === talk?.payload.speechId)
  const project = talk?.payload.projectId
  if (!project || !speech) return
  const choices = talk.payload as TaskInputs['talk']
  const narration = speech.payload as TaskInputs['speech']
  Object.assign((state.creatorDrafts[project] ??= {}), {
    schema: 8,
    step: 0,
    quality: choices.quality ?? 'standard',
    resolution: choices.resolution ?? '1080p',
    aspectRatio: choices.aspectRatio ?? 'source',
    person: choices.characterId ?? '',
    appearance: choices.characterId ?? '',
    voice: narration.voiceId,
    script: narration.text,
  })
}

/**
 * Drafts whose presenter or voice is gone get the first presenter, and no voice. Those that have their video keep who is
 * in it. The user's own voices are not in the list while nobody is signed in, so they are left alone.
 */
function repairChoices({ characters, voices, tasks }: HostResources): void {
  const appearances = new Set(state.people.flatMap(person => person.appearances.map(({ id }) => id)))
  const offered = new Set(voices.map(({ id }) => id))
  const first = characters[0]?.id ?? ''
  const talks = tasks.filter(({ operation }) => operation === 'talk')
  for (const [id, draft] of Object.entries(state.creatorDrafts)) {
    const isFilmed = ({ payload, createdAt }: TaskView) =>
      creationOf(payload) === id && createdAt >= (draft.appearanceChangedAt ?? 0)
    if (!appearances.has(draft.appearance!) && !talks.some(isFilmed)) draft.person = draft.appearance = first
    if (!offered.has(draft.voice!) && !draft.voice?.startsWith('user-')) draft.voice = ''
  }
}

/** Media addresses hold only for one run of the application. */
function renewAddresses(tasks: TaskView[]): void {
  const byId = new Map(tasks.map(task => [task.id, task]))
  for (const work of state.works) {
    const task = byId.get(work.id)
    if (task?.outputId)
      Object.assign(work, {
        url: task.url,
        outputId: task.outputId,
        artifacts: task.artifacts ?? work.artifacts ?? {},
      })
  }
}

let burst: ReturnType<typeof setTimeout> | undefined

function take(event: ProgressEvent): void {
  if (event.operation === 'library-import') tell(liveListeners.importing, event)
  else if (event.operation === 'material') {
    vocaretLive.applyMaterials(event.materials)
    vocaretLive.paintLibrary()
  } else if (event.payload) takeTask(event)
}

function takeTask(task: TaskView): void {
  vocaretTaskState.event(vocaretLive.resources.tasks, task)
  if (task.operation === 'music') {
    vocaretLive.syncMusic()
    vocaretLive.paintLibrary()
  }
  const { tasks } = vocaretLive.resources
  tell(liveListeners.task, tasks.find(({ id }) => id === task.id)!)
  clearTimeout(burst)
  burst = setTimeout(() => tell(liveListeners.tasks), 250)
}
