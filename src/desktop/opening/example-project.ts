import { constants, existsSync } from 'node:fs'
import { chmod, copyFile } from 'node:fs/promises'
import type { StoredState } from '../../shared/page-state.ts'
import { presenterManifest } from '../base/resources.ts'
import { clean } from '../deletion/local-cleanup.ts'
import { pageStateFile, pageStateTurn, readPageState, writePageState } from '../library/page-state.ts'
import { importPresenters } from '../library/presenters/built-in-presenters.ts'
import type { Engine } from '../tasks/engine.ts'
import type { EngineState } from '../tasks/state.ts'

// The project that a new user starts in, with the presenters that ship. Page states of earlier versions are brought to
// the same once.

const NAME = '示例工程'
const PROJECTS_VERSION = 2
const CONTENT_VERSION = 1

/** The samples that earlier versions came with. */
const LEGACY: Record<string, string> = { 'vocaret-intro': '花间日常', 'vocaret-knowledge': '知识分享' }

export async function prepareExample(engine: Engine): Promise<void> {
  const saved = await readPageState(engine)
  const { projectDefaultsVersion = 0, exampleContentVersion = 0 } = saved ?? {}
  if (!saved || (projectDefaultsVersion >= PROJECTS_VERSION && exampleContentVersion >= CONTENT_VERSION)) return
  let page = structuredClone(saved)
  if (!Array.isArray(page.projects)) throw new Error('工程记录无法读取，请保留本机数据后修复')
  await keepCopy(pageStateFile(engine))
  await importPresenters(engine, { ensure: true })
  const presenters = presenterManifest().characters
  const ids = presenters.map(({ id }) => id)
  migrate(page, engine.state, ids)
  if (exampleContentVersion < CONTENT_VERSION) page = await emptyExample(engine, page, ids)
  page.exampleSampleNames = Object.fromEntries(presenters.map(({ id, name }) => [id, name]))
  const upgraded = page
  await pageStateTurn(engine, () => writePageState(engine, upgraded))
}

/** Work that is still open in the example keeps its content until a later start. */
async function emptyExample(engine: Engine, page: StoredState, presenters: string[]): Promise<StoredState> {
  const id = page.exampleProjectId
  if (!id || !page.projects.some(project => project.id === id))
    return { ...page, exampleContentVersion: CONTENT_VERSION }
  try {
    const { frontendState } = await clean(engine, { kind: 'example-reset', id, frontendState: page })
    await importPresenters(engine, { ensure: true }) // the reset took along those that only this project showed
    return {
      ...frontendState,
      projectPeople: { ...frontendState.projectPeople, [id]: presenters },
      assets: { ...frontendState.assets, [id]: [] },
      exampleSampleCharacterIds: presenters,
      exampleContentVersion: CONTENT_VERSION,
    }
  } catch (error) {
    if ((error as { code?: string }).code === 'RESOURCE_IN_USE') return page
    throw error
  }
}

async function keepCopy(file: string): Promise<void> {
  const copy = `${file}.before-example-upgrade`
  if (!existsSync(copy)) await copyFile(file, copy, constants.COPYFILE_EXCL)
  await chmod(copy, 0o600)
}

/** Gives the page its example project; samples that the user worked in become projects of their own. */
export function migrate(
  page: StoredState,
  engine: Pick<EngineState, 'tasks' | 'materials'>,
  presenters: string[],
): boolean {
  if ((page.projectDefaultsVersion ?? 0) >= PROJECTS_VERSION) return false
  for (const project of [...page.projects]) {
    if (!project.name || LEGACY[project.id] !== project.name) continue
    if (hasContent(page, engine, project.id)) Object.assign(project, { name: freeName(page), origin: 'legacy' })
    else {
      page.projects.splice(page.projects.indexOf(project), 1)
      for (const map of [page.projectPeople, page.assets, page.drafts, page.creation]) delete map?.[project.id]
    }
  }
  const isExample = page.projects.some(({ id, name }) => id === 'vocaret-intro' && name === NAME)
  const id = isExample ? 'vocaret-intro' : 'vocaret-example'
  if (!page.projects.some(project => project.id === id))
    page.projects.unshift({ id, name: NAME, created_at: Date.now(), origin: 'example' })
  Object.assign(page, {
    exampleSampleCharacterIds: presenters,
    exampleProjectId: id,
    exampleProjectSelectPending: true,
    projectPeople: { ...page.projectPeople, [id]: presenters },
    projectDefaultsVersion: PROJECTS_VERSION,
  })
  return true
}

function hasContent(page: StoredState, engine: Pick<EngineState, 'tasks' | 'materials'>, id: string): boolean {
  const { works = [], jobs = [], creations = [], assets } = page
  return (
    [...works, ...creations, ...jobs, ...jobs.map(({ snapshot }) => snapshot), ...engine.materials].some(
      one => one?.projectId === id,
    ) ||
    engine.tasks.some(({ payload }) => payload.projectId === id) ||
    !!assets?.[id]?.some(asset => !asset.id.startsWith('bgm-'))
  )
}

function freeName({ projects }: StoredState): string {
  const taken = new Set(projects.map(({ name }) => name))
  for (let number = 1; ; number++) {
    const name = number === 1 ? '历史创作' : `历史创作 ${number}`
    if (!taken.has(name)) return name
  }
}
