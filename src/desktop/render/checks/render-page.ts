import { RenderHost, type RenderPage } from '../render-host.ts'

/** Opens a document to be measured, in a browser of its own, which `close` ends. */
export async function openRenderPage(
  htmlFile: string,
  size?: { width: number; height: number },
): Promise<Pick<RenderPage, 'run' | 'resize'> & { close(): Promise<void> }> {
  const host = await RenderHost.start()
  const close = () => host.end()
  try {
    const page = await host.open(htmlFile)
    if (size) await page.resize(size.width, size.height)
    return { run: page.run, resize: (width, height) => page.resize(width, height), close }
  } catch (error) {
    await close()
    throw error
  }
}
