import { execFileSync, spawn } from 'node:child_process'
import { copyFileSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { buildDesktop } from '../dev/build/build.ts'
import { MATERIALS } from '../dev/look-media.ts'
import { type Look, looks } from '../dev/look-samples.ts'
import { artworkQuestion } from '../dev/stand-ins/models/language/artwork.ts'
import type { ChatQuestion } from '../dev/stand-ins/models/language/chat.ts'
import { ffmpeg } from '../src/desktop/base/media.ts'
import { shipped } from '../src/desktop/base/resources.ts'
import { validate } from '../src/desktop/render/artwork/candidate.ts'
import { animationLibrary, posterFont } from '../src/desktop/render/composition/document.ts'
import { compositionHTML } from '../src/desktop/render/composition/render-composition.ts'
import { PICTURE } from '../src/desktop/render/renderer/encode.ts'
import { presets } from '../src/shared/video/subtitle-styles.ts'
import { fromCues } from '../src/shared/video/subtitle-track.ts'

type Plan = Look['plan']

const planOf = (name: string): Plan => looks.find(look => look.name === name)!.plan
const SHOWN = ['screen', 'product', 'photo'] as const

/** A talk with 40 captions a minute. */
function captioned(seconds: number): Plan {
  const texts = ['先看最常见的做法', '它不需要任何准备', '每天十分钟就够了', '坚持下去会有变化']
  const cues = Array.from({ length: seconds / 1.5 }, (_, i) => {
    return { start: i * 1.5, end: i * 1.5 + 1.45, text: texts[i % texts.length]!, sentenceIndex: i }
  })
  return { ...planOf('classic-title-portrait'), duration: seconds, cues, subtitleCues: fromCues(cues) }
}

/** A presenter who makes room for three pictures and five cards every minute. */
function designed(seconds: number): Plan {
  const [cards, pictures] = [planOf('scenes-circle-portrait'), planOf('material-scenes-circle-portrait')]
  const scenes = [...pictures.scenes!, ...cards.scenes!.slice(3)]
  const minutes = Array.from({ length: seconds / 60 }, (_, minute) => minute * 60)
  const later = <T extends { start: number; end: number }>(entries: T[]): T[] =>
    minutes.flatMap(by => entries.map(entry => ({ ...entry, start: entry.start + by, end: entry.end + by })))
  return {
    ...cards,
    visualAssets: pictures.visualAssets,
    duration: seconds,
    scenes: later(scenes.map(scene => ({ ...scene, itemStarts: [] }))),
    inserts: later(pictures.inserts),
    subtitleCues: later(cards.subtitleCues!),
  }
}

/** The same minute with drawings of their own in its second half. */
function withArtwork(plan: Plan): Plan {
  const scenes = plan.scenes!.map(scene => ({ ...scene, itemStarts: scene.items.map((_, i) => scene.start + 1 + i) }))
  const drawn = scenes.filter((_, i) => i >= scenes.length / 2)
  const parts = drawn.map(scene => {
    const asked = { width: 1080, height: 1920, theme: plan.visualTheme, scenes: [scene], materials: [] }
    const design = artworkQuestion.answer({ asked } as unknown as ChatQuestion) as string
    return { sceneId: scene.id, artwork: validate(JSON.parse(design), []) }
  })
  const size = { designWidth: 1080, designHeight: 1920 }
  return {
    ...plan,
    scenes,
    generatedArtwork: { version: 2, sceneVersion: 1, ...size, validated: true, parts, assetIds: [] },
  }
}

async function writeFolder(folder: string, plan: Plan): Promise<void> {
  mkdirSync(folder)
  const { duration } = plan
  const run = (...args: string[]) => execFileSync(ffmpeg, ['-v', 'error', ...args])
  const looped = (file: string) => ['-stream_loop', '-1', '-i', file, '-t', String(duration)]
  // With the grain of a camera, as real talks have it.
  const talk = join(folder, 'talk.mp4')
  run('-i', shipped('characters', 'ruoxi.mp4'), '-an', '-vf', 'noise=alls=3:allf=t', ...PICTURE, talk)
  run(...looped(talk), '-c', 'copy', join(folder, 'main.mp4'))
  run(...looped(shipped('bgm', 'morning-light.mp3')), '-c', 'copy', join(folder, 'music.mp3'))
  run('-f', 'lavfi', '-i', `sine=duration=${duration}`, join(folder, 'voice.wav'))
  for (const { file, name } of [animationLibrary, posterFont]) copyFileSync(file, join(folder, name))
  const html = await compositionHTML({ plan, width: 1080, height: 1920, preset: presets[0], musicVolume: 0.2 })
  const picture = (_: string, index: string) => ` src="${MATERIALS[SHOWN[Number(index) % SHOWN.length]!]}"`
  writeFileSync(join(folder, 'index.html'), html.replace(/ src="insert-(\d+)\.png"/g, picture))
}

/** Runs a program: how long it takes, and the most memory that it holds itself. */
async function measure(program: string, args: string[]): Promise<{ seconds: number; megabytes: number }> {
  const started = performance.now()
  const child = spawn(program, args, { stdio: ['ignore', 'ignore', 'inherit'] })
  let megabytes = 0
  const watch = setInterval(() => {
    const size = execFileSync('ps', ['-o', 'rss=', '-p', String(child.pid)], { encoding: 'utf8' })
    megabytes = Math.max(megabytes, Number(size) / 1024)
  }, 1000)
  const code = await new Promise(resolve => child.once('close', resolve))
  clearInterval(watch)
  if (code !== 0) throw new Error(`${program} ended with ${code}`)
  return { seconds: (performance.now() - started) / 1000, megabytes }
}

/** Rendering a video, against encoding the finished one again with the same settings. */
export default async function render(): Promise<string> {
  await buildDesktop() // what users run
  const base = mkdtempSync(join(tmpdir(), 'bench-render-'))
  const cases = [
    { name: 'a captioned talk of 1 minute', plan: captioned(60), aim: 1.2 },
    { name: 'the designed look, 1 minute', plan: designed(60), aim: 2 },
    { name: 'the same with artwork in half of its scenes', plan: withArtwork(designed(60)), aim: 1.3, against: 1 },
    { name: 'the designed look, 5 minutes', plan: designed(300), aim: 2 },
  ]
  const lines: string[] = []
  const times: number[] = []
  try {
    for (const [index, { name, plan, aim, against }] of cases.entries()) {
      const folder = join(base, String(index))
      const [video, again] = ['video.mp4', 'again.mp4'].map(file => join(folder, file)) as [string, string]
      await writeFolder(folder, plan)
      const renderer = ['build/desktop/render.js', '--dir', folder, '--output', video]
      const ours = await measure(process.execPath, renderer)
      times.push(ours.seconds)
      if (against !== undefined) {
        const ratio = (ours.seconds / times[against]!).toFixed(2)
        lines.push(`${name}: rendered in ${ours.seconds.toFixed(0)} s, ${ratio} times as long, aim ${aim} at most`)
        rmSync(folder, { recursive: true })
        continue
      }
      const reference = await measure(ffmpeg, ['-v', 'error', '-i', video, ...PICTURE, '-c:a', 'copy', again])
      const ratio = (ours.seconds / reference.seconds).toFixed(2)
      lines.push(
        `${name}: rendered in ${ours.seconds.toFixed(0)} s, encoded again in ${reference.seconds.toFixed(0)} s: ` +
          `ratio ${ratio}, aim ${aim} at most; ${ours.megabytes.toFixed(0)} MB`,
      )
      rmSync(folder, { recursive: true })
    }
    return lines.join('\n')
  } finally {
    rmSync(base, { recursive: true, force: true })
  }
}
