import { clean } from '../deletion/local-cleanup.ts'
import { readPageState, saveFrontendState } from '../library/page-state.ts'
import { libraryResources } from '../library/resources.ts'
import { localResources, localSnapshot, routing } from '../local/cloud-device.ts'
import { talkCapabilities } from '../narration/talk/talk-capabilities.ts'
import { openOutside } from '../window/open-outside.ts'
import type { HostOperations } from './host-bridge.ts'
import type { Services } from './services.ts'

export const applicationOperations = ({ engine, dialogs, ...services }: Services) =>
  ({
    'app-info': { run: async () => ({ name: '岚音', version: services.version, dataDirectory: engine.root }) },
    'quit-app': { run: () => services.quit() },
    'open-data': { run: () => openOutside(engine.root) },
    'open-official-website': {
      async run() {
        if (!services.website) throw new Error('官方网站暂未开放')
        return openOutside(services.website)
      },
    },
    'activate-recovery': {
      async run() {
        services.background.start()
        return true
      },
    },
    resources: {
      async run(firstState?: string) {
        await services.libraryReady(firstState)
        const resources = await libraryResources(engine)
        const frontendState = await readPageState(engine)
        return { ...resources, executionMode: routing.executionMode, routing, frontendState }
      },
    },
    'save-state': { run: (serialized: unknown) => saveFrontendState(engine, serialized) },
    'delete-local': { run: (request: Parameters<typeof clean>[1]) => clean(engine, request) },

    'local-snapshot': { run: async () => localSnapshot() },
    'local-mode': {
      async run() {
        throw new Error('创作资源由设备能力自动安排，无需选择执行方式')
      },
    },
    'local-resources': { run: localResources },
    'local-directory': { run: async () => (await dialogs.openFolder('选择本地模型资源目录')) ?? null },
    'video-capabilities': { run: () => talkCapabilities(engine) },
  }) satisfies Partial<HostOperations>
