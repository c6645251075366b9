import { type BillingCapability, billingCapabilities, paidWork } from '../account/billing.ts'
import type { ExecutionRoute } from './task.ts'

type Route = Pick<ExecutionRoute, 'executionMode' | 'billingMode'>

/** Where each kind of work runs on this device. */
export interface RoutingSnapshot extends Route {
  version: 1
  hardwareSupported: boolean
  hardwareState: 'checking' | 'supported' | 'unsupported' | 'error'
  preparationRequired: boolean
  preparationState: 'checking' | 'error' | 'resources' | 'ready'
  capabilityRoutes: Record<BillingCapability, Route>
  message?: string
}

/** Work that may run on this machine where it can carry the models; all other work is done in the cloud. */
export const LOCAL_CAPABILITIES: ReadonlySet<BillingCapability> = new Set(
  billingCapabilities.filter(id => paidWork[id].model),
)

export const cloud = { executionMode: 'cloud', billingMode: 'cloud_metered' } as const

/** A route for each kind of work: what may run on this machine goes where the device says, the rest to the cloud. */
export const routesOf = (routeOf: (capability: BillingCapability) => Route): RoutingSnapshot['capabilityRoutes'] =>
  Object.fromEntries(
    billingCapabilities.map(id => [id, LOCAL_CAPABILITIES.has(id) ? routeOf(id) : cloud]),
  ) as RoutingSnapshot['capabilityRoutes']

/** A device that runs no models itself. */
export const cloudRouting: RoutingSnapshot = {
  version: 1,
  hardwareSupported: false,
  hardwareState: 'unsupported',
  preparationRequired: false,
  preparationState: 'ready',
  ...cloud,
  capabilityRoutes: routesOf(() => cloud),
}

/** What the panel of local resources shows. */
export interface LocalSnapshot extends RoutingSnapshot {
  mode: RoutingSnapshot['executionMode']
  supported: boolean
  installationReady: boolean // the disk has room, too
  checks: { label: string; ok: boolean }[]
  resources: PublicBundleSnapshot
}

/** The resource pack, as the page may see it. */
export interface PublicBundleSnapshot {
  root: string
  supported: boolean
  repairable: boolean
  hardware: HardwareReport
  operation: { active: true } | null
  bundle: {
    name: string
    size: number // bytes of all downloads
    loaded: number // how many of them are there
    complete: boolean
    enabled: boolean
    status: 'idle' | 'running' | 'paused' | 'error' | 'ready'
    progress: number // from 0 to 1
    message: string
  }
}

export interface HardwareReport {
  platform: string
  arch: string
  ramBytes: number
  gpus: { name: string; vendor: 'NVIDIA'; vramMB: number; freeMB: number; driver: string }[]
  gpuError: string // why there is no card
  freeBytes: number // where the resources are kept
  maxVramMB: number
}
