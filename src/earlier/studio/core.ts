import { hideNotice, status } from '../../page/kit/notice.ts'
import { fresh, isStale, Scope } from '../../page/kit/scope.ts'
import { validResolution } from '../../shared/creation/output-format.ts'
import { kestoErrors } from '../../shared/errors/error-texts.ts'
import { latest } from '../../shared/latest.ts'
import { offerCloudCreation } from './resources/cloud-offer.ts'
import type { Persona, StudioData, StudioServices, Voice } from './services.ts'

export type StudioRoute = 'ai' | 'creationQueue' | 'persona' | 'people' | 'quick'

/** What all views of the studio have in common. */
export interface Studio {
  readonly services: StudioServices
  /** The open project; replaced whole at every refresh. */
  data: StudioData
  projectId: string
  voices: Voice[]
  readonly mode: 'cloud' | 'local'
  route: StudioRoute
  readonly persona: Persona | undefined
  /** Draws what is open, whoever was to be seen when the drawing was asked for. */
  show(): void
  go(route: StudioRoute): void
  refresh(): Promise<void>
  /** Looks at what has come of something that went well, whether or not this look does: the next one comes by itself. */
  catchUp(): Promise<void>
  openProject(id: string): Promise<void>
  loadVoices(): Promise<void>
  /** What new videos are made in. A choice stays for the next ones, too. */
  readonly resolution: string
  rememberCreationResolution(value: string): void
  /**
   * Waits for an answer that is for this account, project and persona. After a change of one of them it is nobody's: what
   * would follow it doesn't happen.
   */
  mine<T>(answer: Promise<T>): Promise<T>
  /** Ends with this account, project and persona. */
  readonly signal: AbortSignal
  /** Something that begins anew with another account, project or persona. */
  kept<T>(make: () => T): () => T
  /** Does what the user asked for, one thing at a time, and tells why it failed. What was left behind holds nobody up. */
  run(work: () => unknown): Promise<void>
  /** Shows a failure in a way of its own, or answers false. */
  takes(failure: unknown): boolean
  tell(failure: unknown): void
}

export async function createStudio(services: StudioServices, first: string, draw: () => void): Promise<Studio> {
  const scope = new Scope()
  let busy: AbortSignal | undefined
  let wanted = first

  const take = (data: StudioData, id: string) => {
    studio.data = data
    studio.projectId = id
    const { account } = data
    const { persona } = studio
    const who = account.loggedIn ? (account.user?.id ?? account.user?.username ?? 'signed-in') : 'signed-out'
    const { signal } = scope
    scope.enter([who, studio.projectId, persona?.id, persona?.updated_at].join('|'))
    if (signal.aborted) hideNotice() // its progress would stand there for ever
  }
  const studio: Studio = {
    services,
    data: await services.snapshot(first),
    projectId: first,
    voices: [],
    get mode() {
      return studio.data.mode ?? 'cloud'
    },
    route: 'ai',
    get persona() {
      const { personas, activePersonaId } = studio.data
      return personas.find(({ id }) => id === activePersonaId) ?? personas[0]
    },
    show: draw,
    go(route) {
      studio.route = route
      draw()
    },
    async refresh() {
      const { projectId } = studio
      take(await studio.mine(services.snapshot(projectId)), projectId)
      draw()
    },
    catchUp: () => studio.refresh().catch(() => {}),
    async openProject(id) {
      wanted = id
      const data = await studio.mine(services.snapshot(id))
      if (wanted !== id) return
      take(data, id)
      draw()
    },
    async loadVoices() {
      const voices = await studio.mine(services.voices(studio.mode))
      if (!voices.length) throw new Error('音色暂时不可用，请稍后刷新')
      studio.voices = voices
      draw()
    },
    get resolution() {
      return chosen().resolution
    },
    rememberCreationResolution(value) {
      chosen().resolution = value
      draw()
      saveResolution().catch(() => studio.resolution === value && status('默认分辨率暂未保存，请重新选择重试'))
    },
    mine: answer => fresh(answer, scope),
    get signal() {
      return scope.signal
    },
    kept(make) {
      let since: AbortSignal | undefined
      let value: ReturnType<typeof make>
      return () => {
        if (since !== scope.signal) value = make()
        since = scope.signal
        return value
      }
    },
    async run(work) {
      const { signal } = scope
      if (busy === signal) return
      busy = signal
      try {
        await work()
      } catch (failure) {
        studio.tell(failure)
      } finally {
        if (busy === signal) busy = undefined
        draw()
      }
    },
    takes: failure => offerCloudCreation(studio, failure) || services.takeFailure(failure),
    tell(failure) {
      if (isStale(failure) || studio.takes(failure)) return
      status(kestoErrors.message(failure))
    },
  }
  const chosen = studio.kept(() => {
    const { resolution } = studio.data
    return { resolution: validResolution(resolution) ? resolution : '1080p' }
  })
  const saveResolution = latest(async () => {
    await services.saveCreationDefaults({ resolution: studio.resolution })
  })
  take(studio.data, first)
  return studio
}

/** A dialog that is for this account, project and persona, and goes with them. */
export function keepWith({ signal }: Studio, dialog: HTMLDialogElement): HTMLDialogElement {
  const close = () => dialog.close()
  signal.addEventListener('abort', close)
  dialog.addEventListener('close', () => signal.removeEventListener('abort', close))
  return dialog
}

/** How a button stands that asks for something: where it can't be done it says so, and isn't there to fail. */
export const offer = ({ services }: Studio, name: keyof StudioServices, disabled = false) => {
  const refusal = services.refusals[name]
  return { disabled: disabled || !!refusal, title: refusal }
}

/** The newest voice of the user's own, else the last one there is. */
export const latestCreationVoice = (voices: Voice[]): Voice | undefined =>
  voices.findLast(({ custom }) => custom) ?? voices.at(-1)

/** Materials that can be cut into a video. */
export const playable = ({ data }: Studio) =>
  data.assets.filter(({ kind, state, metadata }) => kind === '视频' && state === '可用' && !!metadata?.duration)

/** Music that can be laid under a video. */
export const bgmOptions = ({ data }: Studio, chosen: string) => [
  { id: '', name: '不使用背景音乐' },
  ...data.assets.filter(
    ({ id, kind, state, category }) =>
      kind === '音频' && state === '可用' && (category !== '历史预置配乐' || id === chosen),
  ),
]
