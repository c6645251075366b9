/*
 * Builds the page's action buttons from an action's name, so that an action has the same icon
 * wherever it appears. The table is written by icon, for easy reading, and turned round once at
 * load into `iconOf`, where `actionButton` looks up each name. A second list decides which buttons
 * get the class for paid model work. The name and the id of the thing acted on are passed to
 * `data` for the button.
 */
import { html, nothing } from 'lit-html'
import { data } from './html.ts'
import { type IconName, icon } from './icon-runtime.ts'

/** What an action looks like, wherever its button stands. */
const ACTIONS: Partial<Record<IconName, string[]>> = {
  plus: ['new-project', 'voice-create', 'platform-add', 'import', 'persona-add', 'persona-new', 'music-import'],
  sparkles: [
    'publish-ai-current',
    'publish-batch-ai',
    'work-publish-ai',
    'music-create',
    'persona-generate',
    'batch-start',
    'persona-create',
    'creation-batch-submit',
    'music-generate',
  ],
  'refresh-cw': [
    'voices-load',
    'platform-check-all',
    'platform-check',
    'creation-queue-retry',
    'works-refresh',
    'account-refresh',
    'update-check',
    'storage-measure',
    'publish-bilibili-refresh',
    'startup-retry',
  ],
  'trash-2': ['work-remove', 'library-trash', 'work-trash', 'voice-remove', 'work-delete', 'remove'],
  'trash-in': ['work-delete-selected'],
  check: ['material-select', 'persona-save', 'creation-edit-save', 'save', 'label-save'],
  'pencil-line': ['work-creation'],
  pencil: ['material-edit', 'persona-edit', 'persona-open', 'music-rename'],
  folder: ['creation-queue-reveal', 'reveal', 'storage-open'],
  'folder-open': ['output', 'data'],
  info: ['material-details', 'creation-queue-details'],
  x: ['creation-edit-close', 'creation-detail-close', 'label-close'],
  ellipsis: ['music-menu'],
  'circle-x': ['publish-queue-cancel-all'],
  play: ['work-toggle', 'publish-queue-resume-all'],
  mic: ['voice-generate'],
  'sliders-horizontal': ['publish-platform-settings'],
  'log-in': ['platform-login'],
  'log-out': ['account-logout'],
  upload: ['import-works'],
  download: ['update-download', 'work-export', 'work-export-all'],
  send: ['publish-batch-send'],
  users: ['publish-choose-accounts'],
  'chevron-up': ['up'],
  'chevron-down': ['down'],
}

/**
 * From icon to actions it becomes action to icon. An action belongs under one icon only: a Map
 * keeps the last entry for a key, so a second listing would silently win. Actions listed nowhere
 * get a button without an icon.
 */
const iconOf = new Map(
  Object.entries(ACTIONS).flatMap(([name, actions]) => actions.map(action => [action, name as IconName])),
)

/** Actions that start paid work by a model; their buttons glint. */
export const kestoAIActionNames = Object.freeze([
  'persona-generate',
  'copy-create',
  'voice-generate',
  'speech-create',
  'music-generate',
  'publish-ai-current',
  'publish-batch-ai',
  'work-publish-ai',
  'creation-batch-submit',
  'ai-create',
  'creation-edit-rewrite',
  'creation-edit-rewrite-confirm',
  'creation-edit-regenerate',
  'content-analyze',
  'analysis-retry',
  'subtitles-asr',
  'creation-queue-retry',
])

interface ActionOptions {
  id?: string // of what it acts on
  kind?: string // primary, plain, danger
  /**
   * Needed when there is no label, since it then serves as `aria-label` too; with a label it is
   * only the tooltip.
   */
  title?: string
  disabled?: boolean
  /**
   * Sets `aria-busy` and nothing else: a button that must not be pressed meanwhile needs
   * `disabled` as well.
   */
  busy?: boolean
}

/** A button of the page's chain of actions. Without a label its title is its name. */
export function actionButton(action: string, label: unknown, options: ActionOptions = {}) {
  const { id, kind = '', title, disabled = false, busy = false } = options
  const name = iconOf.get(action)
  // An empty label counts as none. `actionButton('voice-generate', '')` gets the mic icon and the
  // classes `icon-only kx-ai-action`, the empty kind being filtered out.
  const classes = [kind, label ? '' : 'icon-only', kestoAIActionNames.includes(action) ? 'kx-ai-action' : '']
  // `nothing` makes lit-html leave an attribute out altogether, where an empty string would still
  // write it.
  return html`<button type="button" class=${classes.filter(Boolean).join(' ')} title=${title ?? nothing} aria-label=${label ? nothing : (title ?? nothing)}
    ?disabled=${disabled} aria-busy=${busy || nothing} ${data({ action, ...(id ? { id } : {}) })}>${name ? icon(name) : nothing}${label}</button>`
}
