import { existsSync, statSync } from 'node:fs'
import { access, mkdir, mkdtemp, readdir, rmdir } from 'node:fs/promises'
import { dirname, isAbsolute, join, relative, resolve } from 'node:path'
import type { BillingCapability } from '../../../shared/account/billing.ts'
import { DISK_FULL, isDiskFull } from '../../../shared/errors/disk-full.ts'
import { AccountError } from '../../account/account-error.ts'
import { hashFile } from '../../base/digest.ts'
import { rename, rm } from '../../base/files.ts'
import { JsonFile } from '../../base/json-file.ts'
import { freeSpace } from '../device.ts'
import type {
  BundlePackage,
  HardwareReport,
  InstalledModels,
  Pack,
  PackFile,
  PackOptions,
  PackProgram,
  PackReadiness,
  PackSnapshot,
} from '../types.ts'
import { capabilitiesOf, filesOf, modelsOf } from './catalogue.ts'
import { assertRoom, roomFor } from './disk-plan.ts'
import { type DownloadStep, download, lose } from './download.ts'
import { extract } from './extract.ts'
import { placeBelow } from './places.ts'

// The models of this machine: fetched, checked, and enabled once each of them has started here. Files say themselves what
// is there: one that has the catalogue's digest counts, wherever it came from.

interface PackRecord {
  root: string
  paused: boolean
  /** Whose models have been started here, and how that ended. */
  version?: string
  proof?: 'ready' | 'unusable'
  trouble?: string // why they are unusable
  /** What was read of files. One that hasn't changed since isn't read again. */
  read: Record<string, { size: number; mtime: number; sha256: string }>
}

const CHECK = 90_000 // milliseconds for a program to show that it runs

const sizeOf = (path: string) => statSync(path, { throwIfNoEntry: false })?.size ?? 0
const amount = (bytes: number) =>
  bytes < 2 ** 30 ? `${Math.round(bytes / 2 ** 20)} MB` : `${(bytes / 2 ** 30).toFixed(1)} GB`

const steps: Record<DownloadStep, string> = {
  loading: '', // told with its amounts
  lost: '网络连接已断开，恢复后自动继续下载',
  checking: '正在检查资源完整性…',
}

export class ModelPack implements Pack {
  readonly #options: PackOptions
  readonly #record: JsonFile<PackRecord>
  #running: { stop: AbortController; over: Promise<void> } | undefined
  #step = ''
  #failure: string | undefined

  constructor(options: PackOptions) {
    this.#options = options
    this.#record = new JsonFile<PackRecord>(join(options.folder, 'model-resources-state.json'), {
      fresh: () => ({ root: options.defaultRoot, paused: false, read: {} }),
    })
  }

  get #known(): PackRecord {
    return this.#record.value
  }

  get paused(): boolean {
    return this.#known.paused
  }

  // ---- what is there

  readiness(): PackReadiness {
    const { catalogue } = this.#options
    const { version, proof } = this.#known
    if (!catalogue.packages.length) return 'absent'
    if (version !== catalogue.version || !proof) return 'needed'
    return proof === 'unusable' || this.#isWhole() ? proof : 'needed'
  }

  #isWhole(): boolean {
    return this.#options.catalogue.packages.every(bundled => this.#filesOf(bundled).every(file => this.#isRead(file)))
  }

  /** Files with absolute paths. */
  #filesOf(bundled: BundlePackage): PackFile[] {
    const { root } = this.#known
    return filesOf(this.#options.catalogue, bundled).map(file => ({ ...file, path: join(root, file.path) }))
  }

  /** Was it right when it was read, and is it still the same? */
  #isRead({ path, sha256 }: PackFile): boolean {
    const read = this.#known.read[path]
    const now = statSync(path, { throwIfNoEntry: false })
    return read?.sha256 === sha256 && read.size === now?.size && read.mtime === now.mtimeMs
  }

  capabilities(report: HardwareReport): ReadonlySet<BillingCapability> {
    return capabilitiesOf(this.#options.catalogue, report)
  }

  models(): InstalledModels {
    return modelsOf(this.#options.catalogue, this.#known.root)
  }

  /** Bytes of a package that are there, be it in its place or on the way. */
  #loaded(bundled: BundlePackage): number {
    const files = this.#filesOf(bundled)
    if (files.every(({ path, size }) => sizeOf(path) === size)) return bundled.size
    return Math.min(sizeOf(this.#half(bundled)), bundled.size)
  }

  /** Its name carries the digest, or another version would go on with this one's half. */
  #half({ id, sha256 }: BundlePackage): string {
    return join(this.#known.root, 'downloads', `${id}-${sha256.slice(0, 16)}.part`)
  }

  snapshot(): PackSnapshot {
    const { packages } = this.#options.catalogue
    const sum = (bytes: (bundled: BundlePackage) => number) => packages.reduce((all, one) => all + bytes(one), 0)
    const [size, loaded] = [sum(bundled => bundled.size), sum(bundled => this.#loaded(bundled))]
    return {
      root: this.#known.root,
      operation: this.#running ? { active: true } : null,
      bundle: {
        ...{ name: '创作资源包', size, loaded, complete: loaded === size, enabled: this.readiness() === 'ready' },
        progress: size ? (0.95 * loaded) / size : 0, // the rest is checked and started
        ...this.#standing(loaded, size),
      },
    }
  }

  #standing(
    loaded: number,
    size: number,
  ): Partial<PackSnapshot['bundle']> & Pick<PackSnapshot['bundle'], 'status' | 'message'> {
    const { proof, trouble, paused } = this.#known
    if (this.#running)
      return { status: 'running', message: this.#step || `正在下载，${amount(loaded)} / ${amount(size)}` }
    if (this.readiness() === 'ready') return { status: 'ready', progress: 1, message: '资源已就绪，可开始创作' }
    const failure = this.#failure ?? (proof === 'unusable' ? trouble : undefined)
    if (failure) return { status: 'error', message: failure }
    if (paused) return { status: 'paused', message: `已暂停，继续时从 ${amount(loaded)} 处接着下载` }
    const isThere = loaded === size
    return {
      status: 'idle',
      message: isThere ? '已发现创作资源，一键启用即可使用' : '首次使用需下载安装，后续自动加载',
    }
  }

  // ---- getting it ready

  prepare(): void {
    this.#begin(false)
  }

  repair(): void {
    this.#begin(true)
  }

  recheck(): void {
    if (this.readiness() === 'unusable') this.#run(stop => this.#prove(stop))
  }

  #begin(anew: boolean): void {
    if (this.#running?.stop.signal.aborted) {
      this.#running.over.then(() => this.#begin(anew)).catch(error => this.#fail(error))
      return
    }
    if (this.#running) return
    this.#options.assertMayPrepare()
    this.#record.change(known => {
      known.paused = false
      if (anew) known.read = {}
      // While the models can't work here, the cloud goes on serving.
      if (known.proof === 'ready') known.proof = undefined
    })
    this.#run(async stop => {
      await this.#fetch(stop, anew)
      await this.#prove(stop)
    })
  }

  #run(work: (stop: AbortSignal) => Promise<void>): void {
    if (this.#running) return
    const { onChange = () => {} } = this.#options
    const stop = new AbortController()
    this.#failure = undefined
    const over = work(stop.signal)
      .catch((error: Error) => {
        if (!stop.signal.aborted) this.#fail(error)
      })
      .finally(() => {
        this.#running = undefined
        this.#step = ''
        onChange()
      })
    this.#running = { stop, over }
    onChange()
  }

  #fail({ message }: Error): void {
    const isTold = /\p{Script=Han}/u.test(message)
    this.#failure = isDiskFull(message) ? DISK_FULL : isTold ? message : '资源处理失败，请点击“检查修复”后重试'
  }

  pause(): boolean {
    if (!this.#running) return false
    this.#running.stop.abort(new Error('已暂停'))
    this.#record.change(known => {
      known.paused = true
    })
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
    if (!relative(this.#known.root, root)) return
    placeBelow(root, 'probe')
    try {
      await mkdir(root, { recursive: true })
      await rmdir(await mkdtemp(join(root, 'probe-')))
    } catch (cause) {
      throw new Error('无法写入该目录，请选择其它目录', { cause })
    }
    this.#record.change(known => Object.assign(known, { root: resolve(root), proof: undefined }))
    this.#failure = undefined
  }

  async #fetch(stop: AbortSignal, anew: boolean): Promise<void> {
    const { catalogue, system, runtime } = this.#options
    const { root } = this.#known
    this.#step = '正在检查资源完整性…'
    const missing: BundlePackage[] = []
    for (const bundled of catalogue.packages) if (!(await this.#isInstalled(bundled, stop, anew))) missing.push(bundled)
    const plan = missing.map(bundled => ({ ...bundled, loaded: Math.min(sizeOf(this.#half(bundled)), bundled.size) }))
    const isFirst = missing.length === catalogue.packages.length && plan.every(({ loaded }) => !loaded)
    assertRoom(roomFor(plan, isFirst), await freeSpace(system, root))
    if (missing.length) await runtime.stop() // it holds its files
    for (const bundled of missing) await this.#install(bundled, stop)
    await this.#tidy(join(root, 'downloads'))
  }

  /** Halves of earlier versions. The folder may be the user's own. */
  async #tidy(folder: string): Promise<void> {
    const names = await readdir(folder).catch(() => [])
    for (const name of names) if (/-[\da-f]{16}\.part$/.test(name)) await rm(join(folder, name), { force: true })
    await rmdir(folder).catch(() => {})
  }

  async #isInstalled(bundled: BundlePackage, stop: AbortSignal, anew: boolean): Promise<boolean> {
    for (const file of this.#filesOf(bundled)) if (!(await this.#isRight(file, stop))) return false
    if (bundled.type === 'file') return true
    try {
      for (const program of bundled.programs ?? [])
        if (anew) await this.#tryProgram(program, stop)
        else await access(placeBelow(this.#known.root, program.path))
      return true
    } catch {
      stop.throwIfAborted()
      return false
    }
  }

  async #isRight(file: PackFile, stop: AbortSignal): Promise<boolean> {
    const { path, size, sha256 } = file
    if (this.#isRead(file)) return true
    const before = statSync(path, { throwIfNoEntry: false })
    if (before?.size !== size || (await hashFile(path, stop)) !== sha256) return false
    this.#record.change(({ read }) => {
      read[path] = { size, mtime: before.mtimeMs, sha256 }
    })
    return true
  }

  async #install(bundled: BundlePackage, stop: AbortSignal): Promise<void> {
    const { system } = this.#options
    const { root } = this.#known
    const half = this.#half(bundled)
    const { size, sha256 } = bundled
    const tell = (step: DownloadStep) => {
      this.#step = steps[step]
    }
    await download({ size, sha256, address: () => this.#addressOf(bundled) }, half, {
      ...{ fetch: system.fetch, signal: stop, tell },
    })
    this.#step = '正在安装创作资源…'
    if (bundled.type === 'file') {
      const place = placeBelow(root, bundled.target)
      await mkdir(dirname(place), { recursive: true })
      await rename(half, place)
    } else await extract(half, root, stop)
    for (const file of this.#filesOf(bundled))
      if (!(await this.#isRight(file, stop)))
        throw new Error(`文件缺失或校验失败：${relative(root, file.path)}，请点击修复`)
    await rm(half, { force: true })
  }

  async #addressOf({ id, size, sha256 }: BundlePackage): Promise<string> {
    const { version, store } = this.#options.catalogue
    const found = await this.#options.resourceDownload(id).catch(error => {
      if (error instanceof AccountError) throw error
      return lose(error)
    })
    if (found.size !== size || found.sha256 !== sha256 || found.version !== version)
      throw new Error('资源清单与当前版本不匹配')
    if (!new URL(found.url).href.startsWith(`${store}${version}/`)) throw new Error('资源下载地址不正确')
    return found.url
  }

  /** Starts everything once. Only what has answered here is given work. */
  async #prove(stop: AbortSignal): Promise<void> {
    const { catalogue, runtime } = this.#options
    this.#step = '正在检查资源是否可用…'
    const tell = (proof: PackRecord['proof'], trouble?: string) =>
      this.#record.change(known => Object.assign(known, { version: catalogue.version, proof, trouble }))
    try {
      const programs = catalogue.packages.flatMap(bundled => (bundled.type === 'archive' && bundled.programs) || [])
      for (const program of programs) await this.#tryProgram(program, stop)
      for (const { kind } of catalogue.resources) await runtime.check(kind, stop)
      tell('ready')
    } catch (error) {
      stop.throwIfAborted()
      tell('unusable', (error as Error).message)
    } finally {
      await runtime.stop()
    }
  }

  async #tryProgram({ name, path, check }: PackProgram, stop: AbortSignal): Promise<void> {
    const program = placeBelow(this.#known.root, path)
    if (!existsSync(program)) throw new Error(`${name}缺失，请点击修复，自动补齐运行资源`)
    await this.#options.system.run(program, check, { timeout: CHECK, signal: stop }).catch(cause => {
      throw new Error(`${name}不可用，请点击修复`, { cause })
    })
  }
}
