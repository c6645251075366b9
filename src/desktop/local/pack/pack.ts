/*
 * Fetches, installs and tries out the models of this computer, and tells whether local work may be
 * given to them. prepare, repair and recheck all lead into one run: install fills the folder, then
 * #prove starts the programs and runtime checks, and only after both is the pack 'ready'. The
 * record keeps root, pause, proof and trouble over restarts; fields in memory hold the last two
 * when it can't be written. Only one run exists at a time, and a stopped one must settle before
 * another begins or the root changes.
 */
import { existsSync } from 'node:fs'
import { basename, isAbsolute, join, relative, resolve } from 'node:path'
import type { BillingCapability } from '../../../shared/account/billing.ts'
import { DISK_FULL, isDiskFull } from '../../../shared/errors/disk-full.ts'
import type { HardwareReport } from '../../../shared/tasks/routing.ts'
import { JsonFile } from '../../base/json-file.ts'
import type { InstalledModels, Pack, PackOptions, PackReadiness, PackSnapshot } from '../types.ts'
import { capabilitiesOf, modelsOf } from './catalogue.ts'
import { type FolderRecord, PackFolder } from './folder.ts'
import { install, type Progress, type Step, tryProgram } from './install.ts'
import { assertWritable, placeBelow } from './places.ts'

// The models of this machine: fetched, checked, and enabled once each of them has started here.

interface PackRecord extends FolderRecord {
  paused: boolean // until the user goes on
  /** Once there was one, nobody waits for the pack any more. */
  proof?: 'ready' | 'unusable'
  version?: string // whose models have started here
  trouble?: string // what was in the way last time
}

const amount = (bytes: number) =>
  bytes < 2 ** 30 ? `${Math.round(bytes / 2 ** 20)} MB` : `${(bytes / 2 ** 30).toFixed(1)} GB`

const steps: Record<Step, (loaded: number, size: number) => string> = {
  loading: (loaded, size) => `正在下载，${amount(loaded)} / ${amount(size)}`,
  lost: () => '网络连接已断开，恢复后自动继续下载',
  checking: () => '正在检查资源完整性…',
  installing: () => '正在安装创作资源…',
  starting: () => '正在检查资源是否可用…',
}

/**
 * The user sees a message as it is only if it holds a Chinese character; one such as "ENOENT: no
 * such file" becomes the general advice to repair. A full disk is told apart first.
 */
function troubleOf({ message }: Error): string {
  if (isDiskFull(message)) return DISK_FULL
  return /\p{Script=Han}/u.test(message) ? message : '资源处理失败，请点击“检查修复”后重试'
}

export class ModelPack implements Pack {
  readonly #options: PackOptions
  readonly #record: JsonFile<PackRecord>
  readonly #folder: PackFolder
  /**
   * Stays set after an abort until the run has settled. `over` doesn't reject, as #run catches its
   * failures.
   */
  #running: { stop: AbortController; over: Promise<void> } | undefined
  #step: Step = 'checking'
  // As in the record, which a full disk doesn't take.
  #isAside: boolean
  #trouble: string | undefined

  constructor(options: PackOptions) {
    this.#options = options
    this.#record = new JsonFile<PackRecord>(join(options.folder, 'model-resources-state.json'), {
      fresh: () => ({ root: options.defaultRoot, paused: false, read: {} }),
    })
    this.#followData()
    this.#folder = new PackFolder(options.catalogue, this.#record)
    this.#isAside = this.#record.value.proof === 'unusable'
    this.#trouble = this.#record.value.trouble
  }

  /** The folder came here with the application's data, from another computer or user. */
  #followData(): void {
    const { root } = this.#record.value
    const { defaultRoot } = this.#options
    // A missing root whose last name differs from the default's is kept: it was chosen, and its
    // disk may only be away.
    if (!existsSync(root) && basename(root) === basename(defaultRoot) && existsSync(defaultRoot))
      this.#note({ root: defaultRoot })
  }

  /**
   * 'needed' ends with the first proof, good or bad. After that, a pack that is incomplete, set
   * aside or proven for another version is 'unusable': when the catalogue goes from version 1 to
   * 2, the proof still says 'ready', but the versions differ.
   */
  readiness(): PackReadiness {
    const { catalogue } = this.#options
    const { version, proof } = this.#record.value
    if (!catalogue.packages.length) return 'absent'
    if (!proof && !this.#isAside) return 'needed'
    return version === catalogue.version && !this.#isAside && this.#folder.isWhole() ? 'ready' : 'unusable'
  }

  capabilities(report: HardwareReport): ReadonlySet<BillingCapability> {
    return capabilitiesOf(this.#options.catalogue, report)
  }

  models(): InstalledModels {
    return modelsOf(this.#options.catalogue, this.#folder.root)
  }

  get paused(): boolean {
    return this.#record.value.paused
  }

  snapshot(): PackSnapshot {
    const { packages } = this.#options.catalogue
    const size = packages.reduce((sum, bundled) => sum + bundled.size, 0)
    const loaded = packages.reduce((sum, bundled) => sum + this.#folder.loaded(bundled), 0)
    const enabled = this.readiness() === 'ready'
    // Half loaded gives 0.475, all loaded 0.95, and the snapshot says 1 only when the pack is
    // ready. Without packages it is 0, not NaN.
    const progress = size ? (0.95 * loaded) / size : 0 // the rest is checked and started
    return {
      root: this.#folder.root,
      operation: this.#running ? { active: true } : null,
      bundle: {
        name: '创作资源包',
        size,
        loaded,
        complete: loaded === size,
        enabled,
        progress: enabled ? 1 : progress,
        ...this.#standing(enabled, loaded, size),
      },
    }
  }

  #standing(enabled: boolean, loaded: number, size: number): Pick<PackSnapshot['bundle'], 'status' | 'message'> {
    if (this.#running) return { status: 'running', message: steps[this.#step](loaded, size) }
    if (enabled) return { status: 'ready', message: '资源已就绪，可开始创作' }
    if (this.#trouble) return { status: 'error', message: this.#trouble }
    if (this.paused) return { status: 'paused', message: `已暂停，继续时从 ${amount(loaded)} 处接着下载` }
    if (loaded === size) return { status: 'idle', message: '已发现创作资源，一键启用即可使用' }
    return { status: 'idle', message: '首次使用需下载安装，后续自动加载' }
  }

  prepare(): void {
    this.#begin(false)
  }

  repair(): void {
    this.#begin(true)
  }

  #begin(thorough: boolean): void {
    // After a pause the old run may still be winding down, and #run does nothing while #running is
    // set, so the new start waits for it. A refusal then has no caller left and is shown as
    // trouble.
    if (this.#running?.stop.signal.aborted) {
      this.#running.over.then(() => this.#begin(thorough)).catch(error => this.#tell(error))
      return
    }
    if (this.#running) return
    this.#options.assertMayPrepare()
    this.#note({ paused: false, ...(thorough && { read: {} }) })
    this.#run(thorough)
  }

  /**
   * Doubt matters only for a ready pack: it turns 'unusable' at once and comes back when #prove
   * has gone through.
   */
  recheck({ doubted = false } = {}): void {
    if (doubted && this.readiness() !== 'ready') return // that is known
    if (doubted) this.#stepAside()
    // A pause holds back the download; a whole folder has none left and is checked all the same.
    if (!this.paused || this.#folder.isWhole()) this.#run(false)
  }

  #run(thorough: boolean): void {
    if (this.#running) return
    const stop = new AbortController()
    const tell = (step: Step) => {
      this.#step = step
      if (step === 'lost') this.#stepAside() // the store alone may be out of reach
    }
    this.#tell(undefined)
    const progress: Progress = { stop: stop.signal, tell }
    // The handlers wait until this method has returned, so #running is set below before `finally`
    // clears it.
    const over = install(this.#folder, this.#options, thorough, progress)
      .then(() => this.#prove(progress))
      .catch((error: Error) => {
        // A pause or a closing application is no failure: the proof stays and no trouble is told.
        if (stop.signal.aborted) return
        this.#stepAside()
        this.#tell(error)
      })
      .finally(() => {
        this.#running = undefined
      })
    this.#running = { stop, over }
  }

  /** Leaves all work to the cloud until everything has started. */
  #stepAside(): void {
    this.#isAside = true
    this.#note({ proof: 'unusable' })
  }

  #tell(error: Error | undefined): void {
    this.#trouble = error && troubleOf(error)
    this.#note({ trouble: this.#trouble })
  }

  #note(facts: Partial<PackRecord>): void {
    try {
      this.#record.change(known => Object.assign(known, facts))
    } catch {} // a full disk is in nobody's way
  }

  /** Starts everything once. Only what has answered here is given work. */
  async #prove({ stop, tell }: Progress): Promise<void> {
    const { catalogue, system, runtime } = this.#options
    const programs = catalogue.packages.flatMap(bundled => (bundled.type === 'archive' && bundled.programs) || [])
    tell('starting')
    for (const program of programs) await tryProgram(this.#folder.root, system, program, stop)
    for (const { kind } of catalogue.resources) await runtime.check(kind, stop)
    // Not through #note, which swallows errors: if this can't be written, #run's catch must get
    // it, and the pack stays aside.
    this.#record.change(known => Object.assign(known, { version: catalogue.version, proof: 'ready' }))
    this.#isAside = false
  }

  pause(): boolean {
    if (!this.#running) return false
    this.#running.stop.abort(new Error('已暂停'))
    this.#note({ paused: true })
    return true
  }

  async close(): Promise<void> {
    this.#running?.stop.abort(new Error('应用正在退出'))
    await this.#running?.over
  }

  async setRoot(root: string): Promise<void> {
    if (this.#running && !this.#running.stop.signal.aborted) throw new Error('请先暂停当前资源操作')
    await this.#running?.over
    if (!isAbsolute(root)) throw new Error('请选择有效目录')
    if (!relative(this.#folder.root, root)) return
    // Called only for its refusal: it throws if the new root or a folder above it is a link.
    placeBelow(root, 'probe')
    await assertWritable(root)
    this.#record.change(known => Object.assign(known, { root: resolve(root) }))
    this.#tell(undefined)
  }
}
