import type { WindowAction, WindowContract } from '../../shared/contract.ts'
import type { MainWindow } from '../window/main-window.ts'

// The caption buttons that the page draws on Windows. Their refusals are plain, like those of a wrong sender.

const ACTIONS: readonly unknown[] = ['minimize', 'toggle-maximize', 'close'] satisfies WindowAction[]

export type CaptionOperations = {
  [Name in keyof WindowContract]: (
    ...args: Parameters<WindowContract[Name]>
  ) => Promise<ReturnType<WindowContract[Name]>>
}

export function captionOperations(
  window: () => MainWindow | undefined,
  platform: NodeJS.Platform = process.platform,
): CaptionOperations {
  const owner = () => {
    const main = window()
    if (platform !== 'win32' || !main) throw new Error('无效窗口调用')
    return main
  }
  return {
    windowState: async () => owner().state(),
    async windowAction(action) {
      const main = owner()
      if (!ACTIONS.includes(action)) throw new Error('无效窗口操作')
      await main.act(action)
      return main.state().catch(() => ({ closed: true }))
    },
  }
}
