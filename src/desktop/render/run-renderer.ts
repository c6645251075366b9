import { spawn } from 'node:child_process'
import { createWriteStream, existsSync } from 'node:fs'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { setTimeout as pause } from 'node:timers/promises'
import { whenAwakeFor } from '../base/awake.ts'
import { rename } from '../base/files.ts'
import { findHeadlessBrowser } from '../browser/find-browser.ts'
import { ARTWORK_FAILED, type RenderProgress, readProgress } from './progress.ts'
import { policy } from './render-browser.ts'
import { RENDERER } from './renderer-version.ts'

export type { RenderProgress }

export interface RenderRun {
  projectDir: string // holds the document and its media; the renderer's log is written there
  output: string
  ffmpeg: string
  ffprobe: string
  onProgress?(progress: RenderProgress): void
  signal?: AbortSignal
}

/** The artwork in the video can't be shown after all; without it the video can be made. */
export class ArtworkFailure extends Error {}

const LIMIT = 30 * 60_000

/** Runs the renderer as a process of its own: whatever becomes of it, the application goes on. */
export async function render(run: RenderRun): Promise<{ renderer: string; version: string }> {
  const { projectDir, output, onProgress = () => {}, signal } = run
  const browser = installedBrowser()
  const { gpu, workers } = policy()
  const args = ['render', '--dir', projectDir, '--output', output, '--fps', '25', '--quality', 'standard']
  args.push('--workers', String(workers), ...(gpu === 'software' ? ['--no-browser-gpu'] : []))
  const env = {
    ...process.env,
    LANYIN_BROWSER: browser,
    LANYIN_FFMPEG: run.ffmpeg,
    LANYIN_FFPROBE: run.ffprobe,
  }
  const logFile = join(projectDir, 'render.log')
  await rename(logFile, join(projectDir, 'render-before.log')).catch(() => {}) // it may tell why this run is needed
  const log = createWriteStream(logFile)
  log.on('error', () => {}) // a disk that is full fails the video itself
  const child = spawn(process.execPath, [...program(), ...args], {
    env,
    stdio: ['ignore', 'pipe', 'pipe', 'ipc'], // by the last it notices when the application has gone
    windowsHide: true,
  })
  // Left alone it puts its browser and half-made files away; a signal gives it no time for that on Windows.
  const stop = () => {
    if (child.connected) child.disconnect()
    setTimeout(() => child.kill('SIGKILL'), 15_000).unref()
  }
  signal?.addEventListener('abort', stop)
  const stopClock = whenAwakeFor(LIMIT, () => {
    log.write('stopped: it took too long\n')
    stop()
  })
  if (signal?.aborted) stop()
  const told = [child.stdout!, child.stderr!].map(stream => {
    stream.on('data', chunk => log.write(chunk))
    return new Promise(resolve => stream.once('close', resolve))
  })
  createInterface(child.stdout!).on('line', line => {
    const progress = readProgress(line)
    if (progress) onProgress(progress)
  })

  let failure = `${RENDERER.name} 合成未完成，已保留制作方案与日志，请重试原合成任务`
  child.once('error', ({ message }) => {
    log.write(`${message}\n`)
    failure = `${RENDERER.name} 渲染进程无法启动`
  })
  // Once the channel has been closed from here, its end alone is told.
  const [code, killed] = await new Promise<unknown[]>(resolve => {
    const end = (...how: unknown[]) => resolve(how)
    child.once('exit', end).once('close', end)
  })
  // Its last words, which say what went wrong, come after its end. Whatever it has left behind may hold the pipes.
  await Promise.race([Promise.all(told), pause(2000, undefined, { ref: false })])
  if (code !== 0) log.write(`ended ${killed ? `by ${killed}` : `with ${code}`}\n`)
  signal?.removeEventListener('abort', stop)
  stopClock()
  await new Promise<void>(resolve => log.end(() => resolve()))
  if (code === ARTWORK_FAILED) throw new ArtworkFailure('专属动效在合成时没有响应')
  if (code !== 0 || !existsSync(output)) throw new Error(failure)
  onProgress({ progress: 99, stage: 'checking', rendererCompleted: true })
  return { renderer: RENDERER.name, version: RENDERER.version }
}

function installedBrowser(): string {
  try {
    const browser = findHeadlessBrowser()
    if (existsSync(browser)) return browser
  } catch {}
  throw new Error('渲染组件缺失，请重新安装岚音口播后再合成')
}

/** The renderer's program: bundled beside the application, or as it is written here. */
function program(): string[] {
  const bundled = join(import.meta.dirname, 'render.js')
  if (existsSync(bundled)) return [bundled]
  return ['--import', import.meta.resolve('tsx'), join(import.meta.dirname, 'command-line.ts')]
}
