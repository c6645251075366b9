import { once } from 'node:events'
import { statfs } from 'node:fs/promises'
import { totalmem } from 'node:os'
import { dirname } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { type BillingCapability, paidWork } from '../../shared/account/billing.ts'
import { cloud, type HardwareReport, type RoutingSnapshot, routesOf } from '../../shared/tasks/routing.ts'
import { awakeLimit } from '../base/awake.ts'
import { openDownload } from '../base/http.ts'
import { ProgramError, runProgram } from '../base/programs.ts'
import type { PackReadiness, System } from './types.ts'

// What this machine is, and which work its models can take over. One look at it tells everything; the rest is decided.

type GpuInfo = HardwareReport['gpus'][number]

export const thisMachine: System = {
  platform: process.platform,
  arch: process.arch,
  memory: totalmem(),
  run: runProgram,
  fetch: openDownload,
}

const CARD_QUERY = ['--query-gpu=name,memory.total,memory.free,driver_version', '--format=csv,noheader,nounits']
const NO_CARD = /^(no devices were found|no supported devices (were )?found)\.?$/i
const [LIMIT, TRIES, PAUSE] = [30_000, 2, 2000] // milliseconds of all tries together, and between them

export const isWindows = ({ platform, arch }: { platform: string; arch: string }): boolean =>
  platform === 'win32' && arch === 'x64'

/** Measures the machine. `folder` is where the pack's files go, whether it is there yet or not. */
export async function lookAtMachine(system: System, folder: string): Promise<HardwareReport> {
  const { platform, arch, memory } = system
  const [cards, freeBytes] = await Promise.all([
    isWindows(system) ? lookForCards(system) : { gpus: [], gpuError: '' },
    freeSpace(system, folder),
  ])
  const maxVramMB = Math.max(0, ...cards.gpus.map(card => card.vramMB))
  return { platform, arch, ramBytes: memory, ...cards, freeBytes, maxVramMB }
}

interface Cards {
  gpus: GpuInfo[]
  gpuError: string
}

/** New work waits for this: it ends at its limit, even if the driver lets nobody end the program. */
function lookForCards(system: System): Promise<Cards> {
  const limit = awakeLimit(LIMIT)
  const late = once(limit, 'abort').then(() => Promise.reject(notChecked(limit.reason)))
  return Promise.race([askForCards(system, limit), late])
}

async function askForCards(system: System, signal: AbortSignal): Promise<Cards> {
  for (let tries = 1; ; tries++)
    try {
      const { stdout } = await system.run('nvidia-smi', CARD_QUERY, { signal })
      const output = stdout.trim()
      if (NO_CARD.test(output)) return { gpus: [], gpuError: '当前设备没有 NVIDIA 显卡' }
      return { gpus: cardsOf(output), gpuError: '' }
    } catch (error) {
      if (error instanceof ProgramError && (!error.started || NO_CARD.test(error.output.trim())))
        return { gpus: [], gpuError: '当前设备未安装 NVIDIA 检查工具或没有 NVIDIA 显卡' }
      if (tries === TRIES) throw notChecked(error)
      await pause(PAUSE) // the driver may just have been waking up
    }
}

const notChecked = (cause: unknown) =>
  Object.assign(new Error('显卡检查暂未完成，请检查 NVIDIA 驱动后重新检测', { cause }), {
    code: 'LOCAL_HARDWARE_CHECK_FAILED',
  })

function cardsOf(output: string): GpuInfo[] {
  const cards = output
    .split('\n')
    .filter(line => line.trim())
    .map((line): GpuInfo => {
      const [name = '', total, free, driver = ''] = line.split(',').map(part => part.trim())
      return { name, vendor: 'NVIDIA', vramMB: Number(total), freeMB: Number(free || Number.NaN), driver }
    })
  const isCard = ({ name, vramMB, freeMB, driver }: GpuInfo) =>
    /^nvidia/i.test(name) && vramMB > 0 && freeMB >= 0 && freeMB <= vramMB && driver
  if (!cards.length || !cards.every(isCard)) throw new Error('NVIDIA 检查结果无法解析')
  return cards
}

/** Free bytes where a folder is or will be. */
export async function freeSpace(system: System, folder: string): Promise<number> {
  if (system.disk !== undefined) return system.disk
  try {
    const { bavail, bsize } = await statfs(folder)
    return bavail * bsize
  } catch {
    return dirname(folder) === folder ? 0 : freeSpace(system, dirname(folder))
  }
}

const GB = 2 ** 30
const isSuitable = ({ name, vramMB }: GpuInfo) => /nvidia/i.test(name) && vramMB > 7680 // cards of 8 GB report less
const largestFirst = (a: GpuInfo, b: GpuInfo) => b.vramMB - a.vramMB

/** The card that the models use. */
export const cardOf = ({ gpus }: HardwareReport): string | undefined =>
  gpus.filter(isSuitable).toSorted(largestFirst)[0]?.name

export interface EligibilityReport {
  supported: boolean
  hardwareSupported: boolean
  installationReady: boolean
  checks: { label: string; ok: boolean }[]
}

export function eligibility(report: HardwareReport): EligibilityReport {
  const hardware = [
    { label: 'Windows x64 系统', ok: isWindows(report) },
    { label: 'NVIDIA 显卡，显存 8GB 及以上', ok: report.gpus.some(isSuitable) },
    { label: '系统内存 8GB 及以上', ok: report.ramBytes > 7.5 * GB },
  ]
  const disk = { label: '磁盘可用空间至少 25GB', ok: report.freeBytes >= 25 * GB }
  const supported = hardware.every(check => check.ok)
  return {
    supported,
    hardwareSupported: supported,
    installationReady: supported && disk.ok,
    checks: [...hardware, disk],
  }
}

export interface Standing {
  /** Of the last look; "error" when it failed. */
  hardware: RoutingSnapshot['hardwareState']
  pack: PackReadiness
  /** What the pack can do on this card. */
  capabilities: ReadonlySet<BillingCapability>
  /** Of the account. */
  edition: string | undefined
  /** Why the last look failed. */
  message?: string
}

const here = { executionMode: 'local', billingMode: 'local_metered' } as const

/** Where each kind of work runs. Whatever this machine can't do now or ever, the cloud does; only a download is waited for. */
export function routing({ hardware, pack, capabilities, edition, message }: Standing): RoutingSnapshot {
  const hardwareState = hardware === 'supported' && pack === 'absent' ? 'unsupported' : hardware
  const supported = hardwareState === 'supported'
  const serves = supported && pack !== 'unusable'
  const routeOf = (capability: BillingCapability) =>
    serves && capabilities.has(capability) && !(edition === 'CLOUD' && paidWork[capability].model === 'talk')
      ? here
      : cloud
  const isMissing = supported && pack === 'needed'
  return {
    version: 1,
    hardwareSupported: supported,
    hardwareState,
    preparationRequired: isMissing || hardwareState === 'checking',
    preparationState:
      hardwareState === 'checking' || hardwareState === 'error' ? hardwareState : isMissing ? 'resources' : 'ready',
    ...(serves ? here : cloud),
    capabilityRoutes: routesOf(routeOf),
    ...(message && { message }),
  }
}
