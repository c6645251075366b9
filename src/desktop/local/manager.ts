/*
 * Decides for each operation whether it runs on this device or in the cloud, and carries out the
 * local work. A look at the machine settles the hardware state; that state, the pack's readiness
 * and the account's edition together give the routing that routeFor reads. Local work then passes
 * through authorized, which ties it to one account, and through request, which hands it to the
 * local routes, with readiness checked once more before anything is charged. When an engine fails,
 * the error goes back to its caller and also has the pack rechecked, so the next route may be
 * another one.
 */
import { AsyncLocalStorage } from 'node:async_hooks'
import { wholeOf } from '../../shared/tasks/links.ts'
import {
  cloud,
  type HardwareReport,
  LOCAL_CAPABILITIES,
  type LocalSnapshot,
  type RoutingSnapshot,
} from '../../shared/tasks/routing.ts'
import type { ExecutionRoute, Task } from '../../shared/tasks/task.ts'
import type { Account } from '../account/account.ts'
import { hash } from '../base/digest.ts'
import type { LocalExecution, StandardTalk } from '../models/local-execution.ts'
import type { Answer, Given, ModelRoute } from '../models/routes.ts'
import { type ChargedPayload, type ChargedRecord, type ExecutionScope, frozen } from '../models/scope.ts'
import { spokenText } from '../narration/speech/speech-pronunciation.ts'
import type { Engine } from '../tasks/engine.ts'
import { type LocalCharging, localCharging } from './charge.ts'
import { localChat } from './chat.ts'
import { cardOf, eligibility, isWindows, lookAtMachine, routing } from './device.ts'
import { folderOf, LocalJobs } from './jobs.ts'
import { type LocalRoutes, localRoutes } from './routes.ts'
import type { Pack, PackCatalogue, PackOptions, PackReadiness, Runtime, System } from './types.ts'

// This machine as a place for models: what it can do, whether it is ready, and whose work runs here. It is looked at once;
// only the user's wish has it measured again.

export interface ManagerOptions {
  system: System
  catalogue: PackCatalogue
  logs: string // folder
  context: number // tokens that the language model sees at once
  /** Makes what runs the models and what keeps them; each may ask the manager. */
  parts(asks: Asks): { runtime: Runtime; pack: Pack }
}

/**
 * Functions and not values, because parts() is called in the constructor, before the machine has
 * been looked at. Until a look has succeeded card() gives undefined, assertMayPrepare throws and
 * resourceDownload has no report to read, so none of them is of use while the parts are being
 * made.
 */
export interface Asks extends Pick<PackOptions, 'resourceDownload' | 'assertMayPrepare'> {
  /** The name of the card that was found suitable. */
  card(): string | undefined
}

export class LocalManager implements LocalExecution {
  readonly device: string
  readonly metering: LocalCharging
  readonly #engine: Engine
  readonly #account: Account
  readonly #options: ManagerOptions
  readonly #runtime: Runtime
  readonly #pack: Pack
  readonly #jobs: LocalJobs
  readonly #routes: LocalRoutes
  /**
   * Follows the asynchronous calls of a task's body, so that authorized can tell a nested call
   * from a new one.
   */
  readonly #owners = new AsyncLocalStorage<{ user: string; revision: number }>()
  #running = 0 // bodies of tasks, without those inside another
  /**
   * Stays 'checking' until the first look ends, then 'supported', 'unsupported' or 'error'. Other
   * systems than Windows begin as 'unsupported', so prepareRouting never looks at them.
   */
  #hardware: RoutingSnapshot['hardwareState']
  /**
   * From the last look that succeeded. A later failure changes the state to 'error' but leaves
   * this in place.
   */
  #report: HardwareReport | undefined
  #trouble: string | undefined
  #looking: Promise<void> | undefined

  constructor(engine: Engine, account: Account, options: ManagerOptions) {
    const { system, logs, context } = options
    this.#engine = engine
    this.#account = account
    this.#options = options
    // Derived from the account's device, so it stays the same for as long as that does. Charging
    // and resource downloads both name the device by it.
    this.device = hash(`vocaret-local:${account.device}`)
    this.#hardware = isWindows(system) ? 'checking' : 'unsupported'
    const { runtime, pack } = options.parts({
      card: () => (system.simulated || !this.#report ? undefined : cardOf(this.#report)),
      resourceDownload: id => this.#resourceDownload(id),
      assertMayPrepare: () => this.#assertMayPrepare(),
    })
    this.#runtime = runtime
    this.#pack = pack
    // Asked anew at each use, since the pack can change while the manager lives.
    const models = () => pack.models()
    this.metering = localCharging({
      device: this.device,
      capabilityOf: task => this.#capabilityOf(task.operation, task.payload),
      prepareInference: task => this.#prepareInference(task),
      save: () => engine.save(),
    })
    // Jobs and chat get this run instead of the runtime's own. Only an error marked byEngine casts
    // doubt on the pack; an impossible request says nothing about the engine. The error is thrown
    // on either way, so the caller still sees the failure.
    const run: Runtime['run'] = (kind, work, signal) =>
      runtime.run(kind, work, signal).catch((error: { byEngine?: true }) => {
        if (error.byEngine) pack.recheck({ doubted: true })
        throw error
      })
    const parts = { runtime, run, charging: this.metering }
    this.#jobs = new LocalJobs({ engine, ...parts, models, logs })
    const folder = (task: ChargedRecord) => folderOf(engine, task)
    const prepare = (task: ChargedRecord) => this.#prepareInference(task)
    const chat = localChat({ ...parts, prepare, context, model: () => models().qwen!, folderOf: folder })
    const isReady = () => this.#readiness() === 'ready'
    this.#routes = localRoutes({ engine, runtime, jobs: this.#jobs, chat, models, isReady })
  }

  /**
   * Runs that are pending now, by task id. A finished job disappears from here, though its files
   * stay.
   */
  get jobs(): ReadonlyMap<string, unknown> {
    return this.#jobs.running
  }

  // ---- what this device can do

  async prepareRouting(): Promise<RoutingSnapshot> {
    // After a failed look the state is 'error' and no longer 'checking', so this returns at once
    // and doesn't try again.
    if (this.#hardware === 'checking') await this.#look()
    return this.routingSnapshot()
  }

  /** One look for everybody who asks meanwhile. A failed one is not repeated by itself: the cloud serves. */
  #look(): Promise<void> {
    const { system } = this.#options
    // Whoever comes while a look is under way gets the same promise. The pack's folder goes along
    // because the free space belongs to the report.
    this.#looking ??= lookAtMachine(system, this.#pack.snapshot().root)
      .then(
        report => {
          this.#report = report
          this.#hardware = eligibility(report).supported ? 'supported' : 'unsupported'
          this.#trouble = undefined
          if (this.#readiness() === 'unusable') this.#pack.recheck() // what was in its way may be gone
        },
        (error: Error) => {
          this.#hardware = 'error'
          this.#trouble = error.message
        },
      )
      .finally(() => {
        // Cleared after success and failure alike; otherwise the user's next check would get the
        // old look back.
        this.#looking = undefined
      })
    return this.#looking
  }

  #readiness(): PackReadiness {
    // The pack's own word counts only on a supported device. Anywhere else it is 'absent', even if
    // its files are there.
    return this.#hardware === 'supported' ? this.#pack.readiness() : 'absent'
  }

  routingSnapshot(): RoutingSnapshot {
    return routing({
      hardware: this.#hardware,
      pack: this.#readiness(),
      capabilities: this.#report ? this.#pack.capabilities(this.#report) : new Set(),
      edition: this.#account.edition,
      message: this.#trouble,
    })
  }

  #capabilityOf(operation: string, payload: object) {
    const kind = this.#engine.kinds[operation as Task['operation']]
    return kind?.capability?.(payload as never)
  }

  /**
   * The order matters: a part follows its whole before anything else is asked, and work that can't
   * run here goes to the cloud without waiting for the device check. Only what could run here
   * throws while the check is still going on.
   */
  routeFor(operation: string, payload: object, scope: ExecutionScope | undefined): ExecutionRoute {
    // A part goes where the whole goes, and is paid with it.
    if (scope && wholeOf({ payload }) === scope.task.id) return frozen(scope.task)
    const capability = this.#capabilityOf(operation, payload)
    const kind = this.#engine.kinds[operation as Task['operation']]
    // A kind without a capability runs no model by itself. It may be local only if it drives other
    // tasks, and then it takes the general mode instead of the route of one capability.
    const mayRunHere = capability ? LOCAL_CAPABILITIES.has(capability) : !!kind && 'drivesOthers' in kind
    if (!mayRunHere) return inCloud
    const now = this.routingSnapshot()
    if (now.hardwareState === 'checking') throw notChecked('设备检查尚未完成，请稍后重试')
    const { executionMode, billingMode } = capability ? now.capabilityRoutes[capability] : now
    // The text is tried before the task is bound to this device. A speech with unknown words thus
    // begins in the cloud instead of failing here.
    if (operation === 'speech' && executionMode === 'local' && !this.#canSpeak(payload)) return inCloud
    return { executionMode, billingMode, routingVersion: 1 }
  }

  /** The voice here would leave out what it doesn't know. */
  #canSpeak(speech: Spoken): boolean {
    try {
      this.#speakable(speech)
      return true
    } catch {
      return false
    }
  }

  #speakable({ text = '', pronunciationVersion }: Spoken): void {
    // Tests the text as it will be spoken, after the pronunciation has been applied. Routing turns
    // the error into a cloud route; #prepareInference lets it through, because by then the task is
    // already local.
    this.#runtime.speakable(spokenText(text, pronunciationVersion))
  }

  async assertGenerationReady(): Promise<void> {
    const { preparationRequired } = await this.prepareRouting()
    if (preparationRequired) throw notReady('请先完成创作资源包下载与安装，再开始生成')
  }

  // ---- talking videos of standard quality

  /** Without a model that moves lips the cloud makes them, whoever asks. */
  get #hasLips(): boolean {
    return this.#options.catalogue.resources.some(({ kind }) => kind === 'talk')
  }

  /**
   * Three answers that belong together. With a lips model, the LOCAL edition and a supported
   * device whose pack is still needed, inCloud and resourcesReady are both false, so available is
   * false too. While the device is being checked it is false in any case, even where the cloud
   * would do the work.
   */
  standardTalk(): StandardTalk {
    const readiness = this.#readiness()
    const resourcesReady = readiness === 'ready'
    const inCloud = !this.#hasLips || this.#account.edition === 'CLOUD' || readiness === 'unusable'
    return { available: this.#hardware !== 'checking' && (inCloud || resourcesReady), inCloud, resourcesReady }
  }

  /**
   * Refuses new standard talks that neither this device nor the cloud would make. A supported
   * device passes even when its pack isn't ready; that is left to the other checks.
   */
  async assertStandardTalk(known: Task | undefined, segmentOf: string | undefined): Promise<void> {
    const { hardwareState } = await this.prepareRouting()
    if (hardwareState === 'supported' || this.standardTalk().inCloud) return
    // A part is judged by its whole, since it may be new itself while the whole has long been
    // under way.
    const root = segmentOf ? this.#engine.find('talk', segmentOf) : known
    const isSent = ({ submitted, remoteId }: Task) => !!submitted || !!remoteId
    const parts = this.#engine.state.tasks.filter(({ payload }) => root && payload.segmentOf === root.id)
    // One sent part is enough, and so is a billing context: stopping there would strand work that
    // has already begun.
    if (root && (isSent(root) || root.billingContext || parts.some(isSent))) return // what was begun is finished
    // A failed look proves nothing about the card, so the user is asked to check again and not to
    // choose another quality.
    if (hardwareState === 'error') throw notChecked('设备检查尚未完成，请稍后重新检查')
    const message = '当前设备的新口播任务仅支持高质量，请重新选择口播质量'
    throw Object.assign(new Error(message), { code: 'TALK_HIGH_QUALITY_REQUIRED' })
  }

  // ---- work of tasks

  async authorized<T>(run: () => Promise<T>, { task }: { task: ChargedRecord }): Promise<T> {
    const { token, user, revision } = this.#account
    if (!token || !user) throw new Error('请先登录岚音')
    if (task.billingOwner && task.billingOwner !== user.id) throw new Error('请使用原账号继续任务')
    const outer = this.#owners.getStore()
    // A task inside another one for the same user and revision runs directly. The outer call has
    // its guard and its count already; counting it twice would change nothing but the bookkeeping,
    // and the engines are released only after the outermost body.
    if (outer?.user === user.id && outer.revision === revision) return run()
    // Taken before the body starts, because it compares the account at the end with the account of
    // this moment.
    const assertSame = this.#account.guard('账号已变化，原任务结果已保留')
    this.#running++
    try {
      const value = await this.#owners.run({ user: user.id, revision }, run)
      assertSame()
      return value
    } finally {
      this.#running--
      // The last body to end lets the engines go. The condition is handed over as a function, so
      // it can be asked again later, when another task may have begun.
      if (!this.#running) await this.#runtime.releaseWhenIdle(() => !this.#running)
    }
  }

  /** Asked before a task costs anything. */
  async #prepareInference({ operation, payload }: ChargedRecord): Promise<void> {
    const { hardwareState } = await this.prepareRouting()
    if (hardwareState !== 'supported')
      throw Object.assign(new Error('当前设备无法继续原创作任务，请保留任务记录'), { code: 'LOCAL_HARDWARE_REQUIRED' })
    if (this.#readiness() !== 'ready') throw notReady('创作资源尚未就绪，请先完成安装或修复后继续')
    if (operation === 'speech') this.#speakable(payload)
  }

  async request<R extends ModelRoute>(task: ChargedRecord, route: R, given: Given<R>): Promise<Answer<R>> {
    // The table may lack a route, and such a request fails here instead of quietly going to the
    // cloud.
    const answer = this.#routes[route] as ((task: Task, given: Given<R>) => Promise<Answer<R>>) | undefined
    if (!answer) throw new Error('本地模型请求路径无效')
    return answer(task as Task, given)
  }

  // ---- the pack

  #assertMayPrepare(): void {
    if (this.#hardware !== 'supported') throw new Error('当前设备不支持创作资源安装')
    // Running tasks may be using the very files that an installation would replace.
    if (this.#engine.inflight.size) throw new Error('请等待当前创作、配音或视频理解任务完成')
  }

  #resourceDownload(id: string) {
    // Needs the report of a successful look. The pack reaches this point only for an installation,
    // which assertMayPrepare allows on supported hardware alone.
    const { platform, arch, ramBytes, gpus } = this.#report!
    const cards = gpus.map(({ name, vramMB }) => ({ name, vram_mib: vramMB }))
    const device = { device_id: this.device, platform, arch, ram_bytes: ramBytes, gpus: cards }
    return this.#account.request<never>('/api/vocaret/local/resources/prepare', { package_id: id, device }, false)
  }

  /** What is known at this moment: nobody waits for the check of the device. */
  async snapshot(): Promise<LocalSnapshot> {
    this.prepareRouting() // begins it
    const { system } = this.#options
    const { platform, arch, memory } = system
    // Stands in until there is a report. Its missing cards and zeros are not findings, so the
    // checks that fail because of them are left out below, and only those that pass are shown.
    const unseen = { platform, arch, ramBytes: memory, gpus: [], gpuError: '', freeBytes: 0, maxVramMB: 0 }
    const hardware = this.#report ?? unseen
    const report = eligibility(hardware)
    const now = this.routingSnapshot()
    return {
      ...report,
      checks: this.#report ? report.checks : report.checks.filter(({ ok }) => ok),
      ...now,
      mode: now.executionMode,
      resources: { ...this.#pack.snapshot(), supported: isWindows(system), repairable: report.supported, hardware },
    }
  }

  async resourceAction({ action, root }: { action: string; root?: string }): Promise<unknown> {
    // Comes before any look at the device, so a download can be paused whatever state the hardware
    // is in.
    if (action === 'pause') return { pausing: this.#pack.pause() }
    if (action === 'check') {
      // Calls #look directly: prepareRouting would measure nothing once the state is settled.
      await this.#look()
      if (this.#hardware === 'supported') this.#pack.recheck()
      return this.snapshot()
    }
    await this.prepareRouting()
    if (this.#hardware !== 'supported') throw new Error('当前设备不支持创作资源安装')
    if (action === 'directory') {
      // The models must not move while a task may be reading them.
      if (this.#engine.inflight.size) throw new Error('请等待创作完成再更换资源目录')
      if (root) await this.#pack.setRoot(root)
      await this.#look() // the free space is another one
      return this.snapshot()
    }
    const begin = BEGIN[action]
    if (!begin) throw new Error('无效资源操作')
    // Not waited for. The answer says only that it has begun, and snapshot shows how it goes on.
    begin(this.#pack)
    return { started: true }
  }

  async close(): Promise<void> {
    // Engines stop first, so that none still uses the pack's files while the pack closes.
    this.#runtime.close()
    await this.#pack.close()
  }
}

type Spoken = Pick<ChargedPayload, 'text' | 'pronunciationVersion'>

/**
 * One object for all cloud routes that routeFor decides by itself, so whoever receives it must not
 * change it.
 */
const inCloud: ExecutionRoute = { ...cloud, routingVersion: 1 }

const BEGIN: Record<string, (pack: Pack) => void> = {
  begin: pack => pack.recheck(), // with the panel that asks for it
  install: pack => pack.prepare(),
  repair: pack => pack.repair(),
}

/**
 * Callers tell the two refusals apart by their code: here the device has not been judged yet,
 * below it has, but its resources are missing.
 */
const notChecked = (message: string) => Object.assign(new Error(message), { code: 'LOCAL_HARDWARE_CHECK_REQUIRED' })
const notReady = (message: string) => Object.assign(new Error(message), { code: 'LOCAL_RESOURCES_NOT_READY' })
