import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { TestContext } from 'node:test'
import type { HostOperations } from '../../src/desktop/bridge/host-bridge.ts'
import { MainPage } from '../../src/desktop/bridge/main-page.ts'
import type { Session } from '../../src/desktop/browser/connection.ts'
import type { MainWindow } from '../../src/desktop/window/main-window.ts'
import { removeFolder } from '../remove-folder.ts'

// A small page in the real window, for roads that need nothing of the application's own page.

const html = `<!doctype html><meta charset="utf-8"><title>岚音</title><body style="margin:0">
  <a id="link" style="display:block;height:50px">elsewhere</a>
  <a id="blank" target="_blank" style="display:block;height:50px">a new window</a>
  <script>
    var firstSeen = globalThis.creatorHost, state = { projects: [], works: [], notes: '' }
    addEventListener('beforeunload', event => {
      try {
        creatorHost.saveStateSync(JSON.stringify(state))
      } catch (error) {
        document.title = error.message
        event.preventDefault()
      }
    })
  </script>`

/** What the page holds, for functions that run there. */
declare global {
  var firstSeen: unknown
  var state: { notes: string }
}

interface Fixture {
  main: MainPage
  window: MainWindow
  page: Session
  folder: string
}

/** Operations that a test leaves out answer what reached them. */
export async function openFixture(
  t: TestContext,
  operations: Partial<HostOperations> = {},
  platform?: NodeJS.Platform,
): Promise<Fixture> {
  const folder = mkdtempSync(join(tmpdir(), 'window-'))
  const root = join(folder, 'page')
  mkdirSync(root)
  writeFileSync(join(root, 'index.html'), html)
  const echo = (name: keyof HostOperations) => ({ run: async (...args: unknown[]) => ({ name, args }) })
  const echoes = {
    appInfo: echo('appInfo'),
    saveMaterial: echo('saveMaterial'),
    importMaterials: echo('importMaterials'),
    saveState: echo('saveState'),
  }
  const main = await MainPage.serve(folder, {
    root,
    mediaFile: async () => join(root, 'index.html'),
    kestoMedia: async () => new Response('Not available', { status: 404 }),
  })
  const backEnd = {
    operations: { ...echoes, ...operations } as unknown as HostOperations,
    assertGenerationReady: async () => {
      throw Object.assign(new Error('请先完成创作资源包下载与安装，再开始生成'), { code: 'LOCAL_RESOURCES_NOT_READY' })
    },
  }
  const window = await main.open({
    path: '/?v=1#ai',
    backEnd: Promise.resolve(backEnd),
    headless: true,
    platform,
  })
  t.after(async () => {
    window.end()
    await window.closed
    main.close()
    await removeFolder(folder)
  })
  return { main, window, page: window.page, folder }
}
