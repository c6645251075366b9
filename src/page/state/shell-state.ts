import type { AccountSnapshot } from '../../shared/account/account.ts'
import type { PublishingSnapshot } from '../../shared/publishing/snapshot.ts'
import type { ProjectDraft, WorkspaceSnapshot } from './types.ts'

/** The pages, as the address names them. */
export const routes = ['assets', 'ai', 'tasks', 'publishQueue', 'platforms', 'account'] as const
export type Route = (typeof routes)[number]
/** Those that show what publishing does. */
export const publishingRoutes: readonly Route[] = ['tasks', 'platforms', 'publishQueue']

export const emptyDraft = (): ProjectDraft => ({ clips: [], resolution: '1080p', ratio: '16:9', mute: false })

/** The account while none is signed in. */
export const nobody: AccountSnapshot = {
  server: '',
  loggedIn: false,
  user: null,
  sessionRevision: 0,
  balance: null,
  pricing: [],
  avatarVideoPrices: [],
  publishingPricing: { configured: false },
  access: {},
  ledger: [],
  calls: [],
  credentialStorage: { locked: false, reauthenticationRequired: false },
  musicCapabilities: { max_duration: 0, durations: [] },
  capabilities: { copy: false, vision: false, select: false, tts: false, asr: false, music: false },
}

/** Publishing before the back end has told anything of it. */
export const noPublishing = (): PublishingSnapshot => ({
  tasks: [],
  works: [],
  publishing: { drafts: [], deliveries: [], generations: [] },
  publishQueue: { drafts: [], deliveries: [] },
  platformAccounts: [],
  platformLogins: [],
})

const emptyWorkspace = (): WorkspaceSnapshot => ({
  ...noPublishing(),
  version: '',
  projects: [],
  account: nobody,
  preferences: {
    mode: 'cloud',
    creation: { resolution: '1080p' },
    library: { favoriteVoices: [], defaultVoice: '', captionTemplates: [] },
  },
  assets: [],
  personas: [],
  activePersonaId: '',
  draft: emptyDraft(),
  sounds: [],
  calls: [],
  templates: [],
  batches: [],
  videoTemplates: [],
  creationQueue: [],
  musicJobs: [],
  subtitlePresets: [],
  subtitleFonts: [],
  storage: null,
  dataDirectory: null,
  supportEmail: '',
  creation: null,
})

/** What is left of a workspace when nobody is signed in: nothing of the user. */
export const signedOutWorkspace = (account: AccountSnapshot, version = ''): WorkspaceSnapshot => ({
  ...emptyWorkspace(),
  version,
  account: { ...account, user: null, balance: null, pricing: [] },
})

/** What the page shows and does right now. Screens write its fields and then call `render`. */
export const shell = {
  /** The open project as the screens see it; replaced whole at every `refresh`. */
  data: emptyWorkspace(),
  route: 'ai' as Route,
  projectId: '',
  /** The project whose editing state is loaded; another `projectId` resets that state at the next `refresh`. */
  loadedProject: '',
  /** One operation at a time: while it runs, clicks are ignored. */
  busy: false,
  draft: emptyDraft(),
  dirty: false,
  outputPreview: '',
  selectedWorkIds: new Set<string>(),
  workSelectionProject: '',
  /** The user has ticked works in that project. */
  workSelectionIsOwn: false,
  /** The account server has ended the session, which the login page explains. */
  sessionEnded: false,
  /** The user is signing out: that the session ends is no news. */
  leaving: false,
  appStartupSequence: 0,
  /** "listed": the first list shows, and all the rest is on its way. */
  appStartupPhase: 'loading' as 'loading' | 'listed' | 'ready' | 'error',
  /** Number of the latest change of route; an earlier one that still waits gives way. */
  appNavigationSequence: 0,
}
