import { clean } from '../deletion/local-cleanup.ts'
import { firstList } from '../library/first-list.ts'
import { readPageState, saveFrontendState } from '../library/page-state.ts'
import { ownResources, sounds } from '../library/resources.ts'
import { talkCapabilities } from '../narration/talk/talk-capabilities.ts'
import { openOutside } from '../window/open-outside.ts'
import type { HostOperations } from './host-bridge.ts'
import type { Services } from './services.ts'

export const applicationOperations = ({ engine, dialogs, version, product, ...services }: Services) =>
  ({
    appInfo: {
      async run() {
        const { supportEmail, paymentGateway } = product
        return { name: '岚音', version, dataDirectory: engine.root, supportEmail, paymentGateway }
      },
    },
    quitApp: { run: () => services.quit() },
    openData: { run: () => openOutside(engine.root) },
    openOfficialWebsite: {
      async run() {
        if (!product.website) throw new Error('官方网站暂未开放')
        return openOutside(product.website)
      },
    },
    activateRecovery: {
      async run() {
        services.background.start()
        return true
      },
    },
    firstList: {
      async run(projectId) {
        await services.libraryReady()
        return firstList(engine, projectId)
      },
    },
    resources: {
      async *run(firstState, tasksAt) {
        await services.libraryReady(firstState)
        const routing = engine.localManager.routingSnapshot()
        yield { executionMode: routing.executionMode, routing }
        yield { frontendState: tasksAt === undefined ? await readPageState(engine) : null }
        yield ownResources(engine, tasksAt)
        yield await sounds(engine)
      },
    },
    saveState: { run: serialized => saveFrontendState(engine, serialized) },
    deleteLocal: { run: request => clean(engine, request) },

    localSnapshot: { run: () => engine.localManager.snapshot() },
    localMode: {
      async run() {
        throw new Error('创作资源由设备能力自动安排，无需选择执行方式')
      },
    },
    localResources: { run: request => engine.localManager.resourceAction(request) },
    localDirectory: { run: async () => (await dialogs.openFolder('选择本地模型资源目录')) ?? null },
    videoCapabilities: { run: () => talkCapabilities(engine) },
  }) satisfies Partial<HostOperations>
