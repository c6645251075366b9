/*
 * Supplies fixed answers for routing, the resource panel and resource actions. The snapshot
 * spreads the routing constant and adds the platform and memory it measures when called, so the
 * two can't disagree about the mode.
 */
import { totalmem } from 'node:os'
import type { BillingCapability } from '../../shared/account/billing.ts'
import type { RoutingSnapshot } from '../../shared/tasks/routing.ts'
import { LOCAL_CAPABILITIES } from '../tasks/local-routing.ts'

// A device that runs no models itself: all work goes to the cloud, and there is nothing to install.

const cloud = { executionMode: 'cloud', billingMode: 'cloud_metered' } as const

/**
 * Each name listed here becomes a key of capabilityRoutes; one left out would have no route.
 */
const capabilities: BillingCapability[] = [
  ...LOCAL_CAPABILITIES,
  'TALK_2K',
  'TALK_4K',
  'MUSIC',
  'AVATAR_IMAGE',
  'AVATAR_VIDEO',
  'PUBLISH',
]

/**
 * Unsupported hardware goes with a preparation that is ready, so nothing has to be waited for
 * before work starts.
 */
export const routing: RoutingSnapshot = {
  version: 1,
  hardwareSupported: false,
  hardwareState: 'unsupported',
  preparationRequired: false,
  preparationState: 'ready',
  ...cloud,
  capabilityRoutes: Object.fromEntries(capabilities.map(capability => [capability, cloud])),
}

/** What the panel of local resources shows here. */
export function localSnapshot() {
  const { platform, arch } = process
  const ramBytes = totalmem()
  return {
    ...routing,
    mode: routing.executionMode,
    supported: false,
    installationReady: false,
    checks: [
      { label: 'Windows x64 系统', ok: platform === 'win32' && arch === 'x64' },
      { label: 'NVIDIA 显卡，显存 8GB 及以上', ok: false },
      { label: '系统内存 8GB 及以上', ok: ramBytes > 7.5 * 2 ** 30 },
    ],
    resources: {
      root: '',
      supported: false,
      repairable: false,
      hardware: { platform, arch, ramBytes, gpus: [], disks: [], freeBytes: 0 },
      operation: null,
      bundle: {
        name: '创作资源包',
        size: 0,
        complete: false,
        enabled: false,
        status: 'idle',
        progress: 0,
        message: '',
      },
    },
  }
}

/**
 * Pausing succeeds because nothing is ever running here; any other action is rejected.
 */
export async function localResources({ action }: { action: string }): Promise<{ pausing: false }> {
  if (action === 'pause') return { pausing: false }
  throw new Error('当前设备不支持创作资源安装')
}
