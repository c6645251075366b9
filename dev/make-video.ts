/*
 * Makes a complete video without a window, by starting the services and the back end and calling
 * the operations in turn. Each step hands its id to the next: the speech goes into the talk, the
 * talk into the render, and the render into the export. The work happens in a temporary folder,
 * while the finished files go to the wished target.
 */
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { openBackEnd } from '../src/desktop/application.ts'
import type { Dialogs } from '../src/desktop/window/dialogs.ts'
import type { TaskResult } from '../src/shared/tasks/task.ts'
import { createDefaultVisualElements } from '../src/shared/video/visual-elements.ts'
import { hostOf } from './host.ts'
import { startServices } from './stand-ins/account/start.ts'
import { DEMO_USER } from './stand-ins/account/store.ts'

export interface VideoWish {
  subject: string
  seconds: number
  script?: string // instead of one that is written on the subject
  ratio?: string
  presenter?: string // by name; the first one when nobody has it
  /** Gets the finished files. */
  target: string
  onScript?(text: string): void
  onProgress?(event: Record<string, unknown>): void
}

/** Makes one finished video from a subject, through the same operations that the window calls. */
export async function makeVideo(wish: VideoWish): Promise<{ video: TaskResult; files: string[] }> {
  const { subject, seconds, ratio = '9:16', target, onScript, onProgress = () => {} } = wish
  mkdirSync(target, { recursive: true })
  const folder = mkdtempSync(join(tmpdir(), 'lanyin-video-'))
  const services = await startServices()
  // The services have to run first, because the back end needs their address. The folder dialog
  // answers with the target at once, so the export waits for nobody.
  const backEnd = await openBackEnd({
    folder,
    server: services.origin,
    dialogs: { openFolder: async () => target } as Partial<Dialogs> as Dialogs,
    url: id => id,
    push: (_, event) => onProgress(event as Record<string, unknown>),
  })
  const host = hostOf(backEnd.operations)
  // Set only after the export, so that a failed run keeps its folder, which the error message
  // names.
  let isMade = false
  try {
    await host.accountLogin({ username: DEMO_USER.email, password: DEMO_USER.password })
    // These ids match the project described in the JSON below.
    const own = { projectId: 'demo', creationId: 'demo' }
    const first = JSON.stringify({ projects: [{ id: 'demo', name: '演示', created_at: Date.now() }], works: [] })
    const { characters, music } = await host.resources(first)
    const presenter = characters.find(({ name }) => name === wish.presenter) ?? characters[0]!
    // An empty script counts as none, so one is written on the subject.
    const text = wish.script || (await host.write({ ...own, direction: subject, duration: seconds })).text
    onScript?.(text)
    const speech = await host.speech({ ...own, text, voiceId: presenter.voiceId })
    const character = { characterId: presenter.id, resolution: '1080p', aspectRatio: ratio }
    const talk = await host.talk({ ...own, speechId: speech.id, ...character })
    const video = await host.render({
      ...own,
      mainId: talk.id,
      style: 'elements',
      visualElements: createDefaultVisualElements(),
      subtitleMode: 'burned',
      subtitlePreset: 'lemon-bold',
      soundMode: 'light',
      musicId: music[0]?.id,
    })
    const { files = [] } = await host.exportBundle({ taskId: video.id, title: subject })
    isMade = true
    return { video, files }
  } catch (cause) {
    throw new Error(`${(cause as Error).message}\n制作过程保留在 ${folder}`, { cause })
  } finally {
    // The back end closes while its services still run, and its folder goes last, when nothing
    // uses it any more.
    await backEnd.close()
    await services.stop()
    if (isMade) rmSync(folder, { recursive: true, force: true })
  }
}
