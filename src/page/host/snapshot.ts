/*
 * Flattens the shared frontend state, the account, the app info and a publishing snapshot into the
 * one object that the screens of a project read. The result is built anew at each call and nothing
 * is written back to the state. Assets, personas, draft and music jobs are narrowed to the
 * project, while the creation queue keeps the jobs of all projects, each with its project's name.
 */
import type { AccountSnapshot } from '../../shared/account/account.ts'
import type { AppInfo } from '../../shared/contract.ts'
import type { PublishingSnapshot } from '../../shared/publishing/snapshot.ts'
import type { CreationJob, FrontendState, QueueRow, WorkspaceSnapshot } from '../state/types.ts'

/** The page's state as the screens of one project read it. */
export function workspaceSnapshot(
  state: FrontendState,
  projectId: string,
  account: AccountSnapshot,
  { version, dataDirectory, supportEmail }: AppInfo,
  publishing: PublishingSnapshot,
): WorkspaceSnapshot {
  // The first member becomes `activePersonaId`, while `personas` follows the order of
  // `state.people`, so the active one need not come first there.
  const members = state.projectPeople[projectId] ?? []
  // `publishing` is spread first, so a field of the same name further down wins over it.
  return {
    ...publishing,
    version,
    projects: state.projects,
    account,
    preferences: state.preferences,
    assets: state.assets[projectId] ?? [],
    personas: state.people
      .filter(({ id }) => members.includes(id))
      .map(person => ({
        ...person,
        config: JSON.stringify({ voice: person.voice, position: person.description }),
      })),
    activePersonaId: members[0] ?? '',
    draft: state.drafts[projectId] ?? { clips: [], resolution: '1080p', ratio: '9:16', mute: false },
    sounds: [],
    calls: [],
    templates: [],
    batches: [],
    videoTemplates: [],
    creationQueue: queueRows(state),
    musicJobs: state.liveMusicJobs.filter(({ project }) => project === projectId),
    subtitlePresets: state.liveResources?.captions ?? [],
    subtitleFonts: state.liveResources?.fonts ?? [],
    storage: {},
    dataDirectory,
    supportEmail,
    creation: null,
  }
}

function queueRows({ jobs, projects, works }: FrontendState): QueueRow[] {
  const names = new Map(projects.map(({ id, name }) => [id, name]))
  // A job and its work share one id; a job without such a work gets null bytes and an empty path.
  const finished = new Map(works.map(work => [work.id, work]))
  return jobs.map((job: CreationJob) => {
    const frame = job.snapshot?.outputFrame
    const work = finished.get(job.id)
    // `...job` has to stay first: the values below replace the job's own, so success shows 100
    // whatever progress was last reported.
    return {
      ...job,
      projectName: names.get(job.projectId!) ?? '',
      templateName: '人物口播',
      batchName: '单条创作',
      ratio: frame?.ratio ?? '9:16',
      resolution: frame ? `${frame.width} × ${frame.height}` : '待读取',
      createdAt: job.createdAt ?? 0,
      progress: job.status === 'success' ? 100 : (job.progress ?? 0),
      outputBytes: work?.outputBytes ?? null,
      output_path: work?.output_path ?? '',
    }
  })
}
