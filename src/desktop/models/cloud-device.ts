import { totalmem } from 'node:os'
import { cloud, cloudRouting } from '../../shared/tasks/routing.ts'
import type { LocalExecution } from './local-execution.ts'

// A machine that runs no models itself: all work goes to the cloud, and there is nothing to install.

const refuse = async () => {
  throw new Error('本机尚未安装创作资源，无法继续这条本地任务')
}

export const cloudDevice: LocalExecution = {
  prepareRouting: async () => cloudRouting,
  routingSnapshot: () => cloudRouting,
  routeFor: () => ({ ...cloud, routingVersion: 1 }),
  assertGenerationReady: async () => {},
  standardTalk: () => ({ available: true, inCloud: true, resourcesReady: false }),
  assertStandardTalk: async () => {},

  authorized: refuse,
  request: refuse,
  metering: { run: refuse, current: () => undefined, inScope: () => false },
  jobs: new Map(),

  async snapshot() {
    const { platform, arch } = process
    const ramBytes = totalmem()
    return {
      ...cloudRouting,
      mode: cloudRouting.executionMode,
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
        hardware: { platform, arch, ramBytes, gpus: [], gpuError: '', freeBytes: 0, maxVramMB: 0 },
        operation: null,
        bundle: {
          name: '创作资源包',
          size: 0,
          loaded: 0,
          complete: false,
          enabled: false,
          status: 'idle',
          progress: 0,
          message: '',
        },
      },
    }
  },
  async resourceAction({ action }) {
    if (action === 'pause') return { pausing: false }
    throw new Error('当前设备不支持创作资源安装')
  },
  close: async () => {},
}
