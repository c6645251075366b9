// Makes one finished video from a subject, through the same operations that the window calls, and without a window:
//   npm run demo -- "手冲咖啡的三个误区" [--seconds 15|30|60|120|180|300] [--ratio 9:16|16:9] [--presenter 若溪]
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, relative } from 'node:path'
import { fileURLToPath } from 'node:url'
import { parseArgs } from 'node:util'
import { openBackEnd } from '../src/desktop/application.ts'
import type { Dialogs } from '../src/desktop/shell/dialogs.ts'
import { createDefaultVisualElements } from '../src/shared/visual-elements.ts'
import { hostOf } from './host.ts'
import { startServices } from './services/start.ts'
import { DEMO_USER } from './services/store.ts'

const { values, positionals } = parseArgs({
  allowPositionals: true,
  options: {
    seconds: { type: 'string', default: '30' },
    ratio: { type: 'string', default: '9:16' },
    presenter: { type: 'string' },
  },
})
const subject = positionals[0] ?? '手冲咖啡的三个误区'
const target = fileURLToPath(new URL('../build/demo', import.meta.url))
mkdirSync(target, { recursive: true })

const STEPS: Record<string, string> = {
  write: '写文案',
  speech: '配音',
  talk: '口播视频',
  align: '对齐字幕',
  render: '合成成片',
}
let shown = ''
function show(event: unknown): void {
  const { operation, progress, stage, internal } = event as Record<string, unknown>
  const step = STEPS[operation as string]
  if (!step || internal) return
  const line = `${step} ${typeof progress === 'number' ? `${Math.round(progress)}%` : (stage ?? '')}`
  if (line !== shown) console.log(line)
  shown = line
}

const folder = mkdtempSync(join(tmpdir(), 'lanyin-demo-'))
const services = await startServices()
const backEnd = await openBackEnd({
  folder,
  server: services.origin,
  dialogs: { openFolder: async () => target } as Partial<Dialogs> as Dialogs,
  url: id => `/media/${encodeURIComponent(id)}`,
  push: (channel, value) => channel === 'vocaret:progress' && show(value),
})
const host = hostOf(backEnd.operations)
try {
  const started = Date.now()
  await host.accountLogin({ username: DEMO_USER.email, password: DEMO_USER.password })
  const own = { projectId: 'demo', creationId: 'demo' }
  const first = JSON.stringify({ projects: [{ id: 'demo', name: '演示', created_at: started }], works: [] })
  const { characters, music } = await host.resources(first)
  const presenter = characters.find(({ name }) => name === values.presenter) ?? characters[0]!
  const written = await host.write({ ...own, direction: subject, duration: Number(values.seconds) })
  console.log(`\n${written.text}\n`)
  const speech = await host.speech({ ...own, text: written.text, voiceId: presenter.voiceId })
  const talk = await host.talk({
    ...own,
    speechId: speech.id,
    characterId: presenter.id,
    resolution: '1080p',
    aspectRatio: values.ratio,
  })
  const video = await host.render({
    ...own,
    mainId: talk.id,
    style: 'elements',
    visualElements: createDefaultVisualElements(),
    subtitleMode: 'burned',
    subtitlePreset: 'classic-white',
    soundMode: 'light',
    musicId: music[0]?.id,
  })
  for (const { label, status, detail } of video.quality!.checks)
    if (status !== 'pass') console.log(`${label}：${detail}`)
  const { files = [] } = await host.exportBundle({ taskId: video.id, title: subject })
  const seconds = Math.round((Date.now() - started) / 1000)
  console.log(`\n${seconds} 秒完成，成片 ${Math.round(video.duration!)} 秒：`)
  for (const file of files) console.log(`  ${relative('.', join(target, file))}`)
} catch (error) {
  console.error((error as Error).message)
  process.exitCode = 1
} finally {
  await backEnd.close()
  await services.stop()
  rmSync(folder, { recursive: true, force: true })
}
