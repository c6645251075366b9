import { DocumentChanges } from '../../shared/document-changes.ts'
import { latest } from '../../shared/latest.ts'
import type { Asset, FrontendState } from './types.ts'

// The page's own copy of everything the user made. Screens change `state` in place and then call `persist`.

const KEY = 'vocaret.product060'
const ASIDE = `${KEY}.unreadable`

/** Milliseconds. A large state keeps the page busy for some frames: what the user has just done shows first. */
const AFTER_PAINTING = 50

const collections = () => ({
  people: [],
  projectPeople: {},
  removedAppearances: {},
  voices: [],
  assets: {},
  works: [],
  jobs: [],
  liveMusicJobs: [],
  creations: [],
  creatorDrafts: {},
  deletedCreationIds: [],
  drafts: {},
  creation: {},
  avatarDrafts: {},
  avatarNames: {},
  accounts: [],
  publishQueue: { drafts: [], deliveries: [] },
})

const freshState = (): FrontendState => ({
  ...collections(),
  exampleProjectId: 'vocaret-example',
  projects: [{ id: 'vocaret-example', name: '示例工程', created_at: Date.now() }],
  projectPeople: { 'vocaret-example': [] },
  preferences: {
    mode: 'cloud',
    creation: { resolution: '1080p' },
    library: { favoriteVoices: [], defaultVoice: '', captionTemplates: [] },
  },
})

/** Addresses of files that the user picked end with the page, so they are saved as empty texts. */
export function serialize(state: unknown): string {
  const text = JSON.stringify(state)
  if (!text.includes('"blob:')) return text // saves three times as fast as asking for every value
  return JSON.stringify(state, (_, value) => (typeof value === 'string' && value.startsWith('blob:') ? '' : value))
}

/** Without what every start is told anew: the library of the back end, and rows that stand for its tasks. */
function lasting({ jobs: _, voices, liveMusicJobs, liveResources, assets, works, ...state }: FrontendState): object {
  const own = (list: Asset[]) => list.filter(({ id }) => !/^(material|bgm)-/.test(id))
  return {
    ...state,
    works: works.map(({ url, ...work }) => (work.outputId ? work : { ...work, url })), // it has another one each time
    assets: Object.fromEntries(Object.entries(assets).map(([project, list]) => [project, own(list)])),
  }
}

/** Where saves go once the back end is connected. They tell what has changed. */
export interface Backing {
  save(serialized: string): Promise<unknown>
  /** Returns once it is on disk: the window is about to close. */
  saveLast(serialized: string): void
}

export class PageStore {
  /** Never replaced: everyone holds this one object. */
  readonly state = freshState()
  /** The picked file behind an asset or appearance; its address lives as long as the page. */
  readonly ephemeral = new Map<string, File>()
  /** Told how the newest save ended: why it failed, if it did. */
  readonly onSaved: ((failure?: unknown) => void)[] = []
  backing?: Backing
  readonly #saved = new DocumentChanges()
  #newest = 0

  /** Takes what the last page left. A text that can't be read is kept aside: the next save would replace it. */
  load(): void {
    const text = localStorage.getItem(KEY)
    if (text === null) return
    try {
      const stored = JSON.parse(text) as Partial<FrontendState> | null
      if (!Array.isArray(stored?.projects) || !Array.isArray(stored.works)) throw new Error('not a page state')
      Object.assign(this.state, collections(), stored)
    } catch {
      localStorage.removeItem(KEY) // there may be no room for both
      localStorage.setItem(ASIDE, text)
    }
  }

  /** Saves the whole state. Most callers don't wait: a failure is shown by `onSaved`. */
  persist(): Promise<void> {
    const number = ++this.#newest
    const saved = this.#write()
    const tell = (failure?: unknown) => {
      if (number === this.#newest) for (const listener of this.onSaved) listener(failure)
    }
    saved.then(() => tell(), tell)
    return saved
  }

  /** What a deletion begins with: all that lasts, and the library's clips, which it may take along. */
  forDeletion(): string {
    return JSON.stringify({ ...lasting(this.state), assets: this.state.assets })
  }

  /** The back end has this state. */
  isSaved(state: object): void {
    this.#saved.look(state).arrived()
  }

  /** With a back end the browser's copy waits for the last save: it takes several times as long as all the rest. */
  readonly #write = latest(async () => {
    if (!this.backing) return localStorage.setItem(KEY, serialize(this.state))
    const { changes, arrived } = this.#saved.look(lasting(this.state))
    if (changes.length) await this.backing.save(serialize(changes))
    arrived()
  }, AFTER_PAINTING)

  /** The save of a closing window, which must stay open when this fails. */
  saveLast(): void {
    this.#newest++ // an earlier save that ends only now doesn't tell how this one did
    try {
      localStorage.setItem(KEY, serialize(this.backing ? lasting(this.state) : this.state))
    } catch {} // only the second copy, or else the user has been told
    const { changes } = this.#saved.look(lasting(this.state))
    if (changes.length) this.backing?.saveLast(serialize(changes))
  }

  id = (): string => crypto.randomUUID()

  asset(id: string): Asset | undefined {
    return Object.values(this.state.assets)
      .flat()
      .find(asset => asset.id === id)
  }

  assetURL(id: string, poster = false): string {
    const asset = this.asset(id)
    return (poster ? asset?.poster : asset?.url) ?? ''
  }
}

export const vocaretLocal = new PageStore()
