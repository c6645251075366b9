// What the page may ask of the back end: each member of `creatorHost` and the operation behind it.

export const hostOperations = {
  account: 'account',
  accountLogin: 'account-login',
  accountLogout: 'account-logout',
  accountHistory: 'account-history',
  accountNickname: 'account-nickname',
  accountRegister: 'account-register',
  registrationCode: 'registration-code',
  accountForgot: 'account-forgot',
  paymentConfig: 'payment-config',
  paymentCreate: 'payment-create',
  paymentStatus: 'payment-status',
  avatarCapabilities: 'avatar-capabilities',

  publishingCall: 'account-publishing',
  publishingSnapshot: 'account-publishing-snapshot',

  appInfo: 'app-info',
  quitApp: 'quit-app',
  openData: 'open-data',
  openOfficialWebsite: 'open-official-website',
  activateRecovery: 'activate-recovery',
  resources: 'resources',
  saveState: 'save-state',
  deleteLocal: 'delete-local',

  localSnapshot: 'local-snapshot',
  localMode: 'local-mode',
  localResources: 'local-resources',
  localDirectory: 'local-directory',
  videoCapabilities: 'video-capabilities',

  write: 'write',
  speech: 'speech',
  talkPlan: 'talk-plan',
  talk: 'talk',
  render: 'render',
  preparePackaging: 'prepare-packaging',
  recompose: 'recompose',
  editPackaging: 'edit-packaging',
  editablePreview: 'editable-preview',
  finalizePackaging: 'finalize-packaging',
  retryPlanning: 'retry-planning',
  previewStyle: 'style-preview',
  previewOption: 'option-preview',
  resumeTask: 'resume-task',
  taskSnapshot: 'task-snapshot',
  exportMedia: 'export',
  exportBundle: 'export-bundle',

  autopilot: 'autopilot',
  autopilotBatch: 'autopilot-batch',
  autopilotBatchControl: 'autopilot-batch-control',

  avatarSuggest: 'avatar-suggest',
  avatarReference: 'avatar-reference',
  avatarImage: 'avatar-image',
  avatarVideo: 'avatar-video',
  avatarSave: 'avatar-save',
  avatarResume: 'avatar-resume',

  saveLibrary: 'library-save',
  userVoices: 'library-voices',
  createVoice: 'voice-create',
  removeVoice: 'voice-remove',
  importMusic: 'music-import',
  generateMusic: 'music-generate',
  resumeMusic: 'music-resume',
  analyzeCharacter: 'character-analysis',
  saveCharacterMetadata: 'character-metadata',
  importCharacter: 'import-file',
  importCharacters: 'import',
  importMaterials: 'import-materials',
  saveMaterial: 'save-material',
  removeMaterial: 'remove-material',
  analyzeMaterial: 'analyze-material',
} as const

/**
 * Follows from the keys of the table, so a new operation needs only a new row there.
 */
export type HostMember = keyof typeof hostOperations
/**
 * The values as literal types, which they are only thanks to "as const"; without it this would be
 * plain string.
 */
export type OperationName = (typeof hostOperations)[HostMember]

/** Members whose payload is more than their one argument. Files have become their local paths. */
const payloads: { [M in HostMember]?: (...args: unknown[]) => unknown } = {
  // Both arguments travel as one object, because an operation takes a single payload.
  publishingCall: (name, args) => ({ name, args }),
  saveMaterial: (id, patch) => ({ id, patch }),
  generateMusic: (project, input) => ({ project, input }),
  // Without a file the payload is the bare name, not an object with an empty field, so the
  // receiver has to accept both forms. importMusic does the same with its project.
  createVoice: (name, file) => (file === undefined ? name : { name, file }),
  importMusic: (project, files) => (files === undefined ? project : { project, files }),
  // The default applies only if kind is undefined; a null is passed on as it is.
  importMaterials: (projectId, kind = 'video', files) => ({ projectId, kind, files }),
}

/**
 * Members without an entry above send their first argument and drop any further ones:
 * payloadOf('write', [a, b]) gives a, and an empty list gives undefined. A member that needs two
 * arguments must therefore be entered in payloads.
 */
export const payloadOf = (member: HostMember, args: unknown[]): unknown => (payloads[member] ?? (only => only))(...args)

/** A failed operation, as the page's call throws it. */
export interface HostFailure {
  message: string
  /**
   * This and the fields below may each be absent, whatever the others hold.
   */
  code?: string
  status?: number
  /**
   * Zero is a real value here, so test for undefined rather than for truth.
   */
  balance?: number
  required?: number
  unitPrice?: number
  priceVersion?: number
  retryAfter?: number
}

/** The reply of an operation that failed. */
export interface HostError extends HostFailure {
  /**
   * The literal true lets a caller tell this reply from an ordinary result by one field; the rest
   * is the failure itself.
   */
  __vocaretError: true
}

/** State of the main window. */
export interface WindowState {
  /**
   * Independent of fullscreen: the type allows both to be true at once.
   */
  maximized: boolean
  fullscreen: boolean
}

/**
 * One action serves both directions, so whoever sends 'toggle-maximize' need not know the present
 * state.
 */
export type WindowAction = 'minimize' | 'toggle-maximize' | 'close'

/** What the back end tells the page unasked, by channel, and the member that listens. */
export const hostPushes = {
  onProgress: 'vocaret:progress',
  onAccountSynced: 'vocaret:account-synced',
  onWindowState: 'kesto:window-state',
} as const

/**
 * Made of the channel names, not the member names, so 'vocaret:progress' fits and 'onProgress'
 * does not.
 */
export type PushChannel = (typeof hostPushes)[keyof typeof hostPushes]
