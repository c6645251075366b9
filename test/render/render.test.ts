import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { chmodSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { ffmpeg, ffprobe, probe } from '../../src/desktop/base/media.ts'
import { type RenderProgress, type RenderRun, render } from '../../src/desktop/render/run-renderer.ts'
import { until } from '../until.ts'
import { HEIGHT, sampleFolder, TALK, timing, VOICE, WIDTH } from './sample.ts'

interface Outcome {
  error?: Error
  log: string
  steps: RenderProgress[]
  outputs: string[] // files where the video should be
}

/** Renders a folder; the temporary files of the run lie inside it, too. */
async function run(
  folder: string,
  change: Partial<RenderRun> = {},
  env: Record<string, string> = {},
): Promise<Outcome> {
  const [outputs, temporary] = ['outputs', 'temporary'].map(name => join(folder, name))
  for (const made of [outputs!, temporary!]) mkdirSync(made)
  const steps: RenderProgress[] = []
  const onProgress = (step: RenderProgress) => void steps.push(step)
  const changed = { TMPDIR: temporary, ...env }
  const before = Object.keys(changed).map(name => [name, process.env[name]] as const)
  Object.assign(process.env, changed)
  const rendering = render({
    projectDir: folder,
    output: join(outputs!, 'video.mp4'),
    ffmpeg,
    ffprobe,
    onProgress,
    ...change,
  }).then(
    () => undefined,
    (failure: Error) => failure,
  )
  for (const [name, value] of before) {
    if (value === undefined) delete process.env[name]
    else process.env[name] = value
  }
  const error = await rendering
  return { error, log: readFileSync(join(folder, 'render.log'), 'utf8'), steps, outputs: readdirSync(outputs!) }
}

const onWindows = process.platform === 'win32'

/** The processes of a render: each names its folder somewhere in its arguments, which Windows doesn't list. */
function running(folder: string): string[] {
  if (onWindows) return []
  const all = execFileSync('ps', ['-eo', 'pid,args'], { encoding: 'utf8' })
  return all.split('\n').filter(line => line.includes(folder))
}

async function assertNothingRuns(folder: string): Promise<void> {
  await until(
    'the end of all processes',
    () => !running(folder).length,
    () => running(folder),
  )
}

/** When the knock of the voice is heard. */
function knock(file: string): number {
  const args = ['-v', 'error', '-i', file, '-ac', '1', '-ar', '8000', '-f', 's16le', '-']
  const bytes = execFileSync(ffmpeg, args, { maxBuffer: 1e8 })
  for (let at = 0; at < bytes.length; at += 2) if (Math.abs(bytes.readInt16LE(at)) > 4000) return at / 16_000
  return Number.NaN
}

test('a document becomes a video with its sound in place', async t => {
  const again = `${VOICE} ${timing(0.5, 1)} data-media-start="0.8" data-volume="0.9" data-track-index="8"></audio>`
  // A clip of the user's own may be over long before the next scene has covered it.
  const clip = `<video class="clip" src="insert-0.mp4" muted style="position:absolute;width:80px" data-track-index="2"`
  const body = `${again}${clip} ${timing(0, 1.5)} data-media-start="3.9"></video>${clip} ${timing(0, 1.5)} data-media-start="9"></video>`
  const folder = sampleFolder(t, { seconds: 1.5, body })
  const { error, log, steps, outputs } = await run(folder)
  assert.equal(error, undefined)
  assert.deepEqual(outputs, ['video.mp4'])
  const file = join(folder, 'outputs/video.mp4')
  const { width, height, duration, fps } = await probe(file)
  assert.deepEqual({ width, height, fps }, { width: WIDTH, height: HEIGHT, fps: '25/1' })
  assert.ok(Math.abs(duration - 1.5) < 0.05, `${duration} s`)
  assert.ok(Math.abs(knock(file) - 0.7) < 0.04, `the knock comes at ${knock(file)} s`)
  assert.match(log, /artifact validated\nRender complete\n$/)
  assert.ok(steps.length > 10)
  assert.deepEqual(steps.at(-1), { progress: 99, stage: 'checking', rendererCompleted: true })
  await assertNothingRuns(folder)
})

test('a document that can not be taken apart is drawn whole, frame by frame', async t => {
  const move = "tl.fromTo('#moving',{x:0},{x:30,duration:.4},0)"
  const samples = {
    'it mixes with what lies beneath': { body: '<b id="moving" style="mix-blend-mode:screen">+</b>', steps: move },
    'moves when it stands alone': {
      body: `<div style="display:flex;width:90px;white-space:nowrap;position:relative;z-index:2"><div style="overflow:hidden">a line that is cut<i
 id="moving" style="display:inline-block">+</i></div><b>end</b></div>`,
      steps: move,
    },
  }
  for (const [reason, sample] of Object.entries(samples)) {
    const folder = sampleFolder(t, { seconds: 0.4, ...sample })
    const { log, outputs } = await run(folder)
    assert.match(log, new RegExp(`every frame is drawn whole: .*${reason}`))
    assert.deepEqual(outputs, ['video.mp4'])
  }
})

const UNFINISHED = /合成未完成，已保留制作方案与日志/

interface Fault {
  sample: Parameters<typeof sampleFolder>[1]
  message?: RegExp
  reason: RegExp
  change?(folder: string): Partial<RenderRun>
  env?(folder: string): Record<string, string>
  /** It can't be brought about on Windows. */
  skip?: boolean
}

const FAULTS: Record<string, Fault> = {
  'a video that ends early': {
    sample: { seconds: 3, body: `${TALK} ${timing(0, 3)} data-media-start="2.5"></video>` },
    reason: /main\.mp4 ends before its time/,
  },
  'a picture that is missing': {
    sample: { seconds: 1, body: '<img src="gone.png">' },
    reason: /gone\.png can't be shown/,
  },
  'a script that fails': { sample: { seconds: 1, steps: 'nothing()' }, reason: /nothing is not defined/ },
  'an artwork that is never painted': {
    sample: {
      seconds: 1,
      body: '<b style="position:relative;z-index:2">+</b>',
      after: 'window.__vocaretPaint=()=>new Promise(()=>{})',
    },
    message: /专属动效在合成时没有响应/, // the video can be made without it
    reason: /once more: 专属画面帧同步超时/,
  },
  'an artwork that stops answering in the middle': {
    sample: {
      seconds: 1,
      body: `<iframe srcdoc="<div id='stage'>+</div>" style="position:absolute;z-index:2"></iframe>`,
      after: 'window.__vocaretPaint=()=>new Promise(end=>tl.time()<.5&&end())',
    },
    message: /专属动效在合成时没有响应/,
    reason: /once more: 专属画面执行超时/,
  },
  'a disk that is full': {
    sample: { seconds: 4 },
    reason: /ended early/,
    skip: onWindows,
    change(folder) {
      const program = join(folder, 'limited')
      writeFileSync(program, `#!/bin/sh\nulimit -f 40\nexec ${ffmpeg} "$@"\n`)
      chmodSync(program, 0o755)
      return { ffmpeg: program }
    },
  },
  'letters without a font': {
    sample: { seconds: 1, body: '没有字体' },
    reason: /no font on this machine has Chinese letters/,
    skip: onWindows,
    env(folder) {
      const file = join(folder, 'fonts.conf')
      writeFileSync(file, '<fontconfig><dir>/usr/share/fonts/truetype/dejavu</dir></fontconfig>')
      return { FONTCONFIG_FILE: file }
    },
  },
}

for (const [name, { sample, message = UNFINISHED, reason, change, env, skip }] of Object.entries(FAULTS)) {
  test(`${name} fails the render, and nothing is left of it`, { skip }, async t => {
    const folder = sampleFolder(t, sample)
    const { error, log, outputs } = await run(folder, change?.(folder), env?.(folder))
    assert.match(error?.message ?? '', message)
    assert.match(log, reason)
    assert.deepEqual(outputs, [])
    await assertNothingRuns(folder)
  })
}

test('a browser that ends, or a page that crashes, costs a render only time', { skip: onWindows }, async t => {
  const body = '<b id="moving" style="mix-blend-mode:screen">+</b>' // every frame needs the page
  /** The browser's processes are one group. */
  const processes = (folder: string, part: RegExp) => {
    const all = execFileSync('ps', ['-eo', 'pgid,pid,args'], { encoding: 'utf8' }).split('\n')
    const group = all
      .find(line => line.includes(folder) && line.includes('--remote-debugging-pipe'))
      ?.trim()
      .split(' ')[0]
    const own = all.filter(line => line.trim().startsWith(`${group} `) && part.test(line) && !line.includes('/bin/sh'))
    return own.map(line => Number(line.trim().split(/\s+/)[1]))
  }
  for (const lost of [/--remote-debugging-pipe/, /--type=renderer/]) {
    const folder = sampleFolder(t, { seconds: 1, body, steps: "tl.fromTo('#moving',{x:0},{x:30,duration:1},0)" })
    let killed = 0
    const { error, log, outputs } = await run(folder, {
      onProgress() {
        if (killed) return
        const all = processes(folder, lost)
        for (const id of all) process.kill(id, 'SIGKILL')
        killed = all.length
      },
    })
    assert.ok(killed, `nothing to end: ${lost}`)
    assert.equal(error, undefined, log)
    assert.match(log, /once more: /)
    assert.deepEqual(outputs, ['video.mp4'])
    await assertNothingRuns(folder)
  }
})

test('a render that is cancelled or killed leaves nothing running and no video', { skip: onWindows }, async t => {
  for (const end of ['cancel', 'kill'] as const) {
    const folder = sampleFolder(t, { seconds: 4 })
    const cancelled = new AbortController()
    let ended = false
    const { error, outputs, log } = await run(folder, {
      signal: cancelled.signal,
      onProgress() {
        if (ended) return
        ended = true
        if (end === 'cancel') cancelled.abort()
        else process.kill(Number.parseInt(running(folder).find(line => line.includes('--dir'))!, 10), 'SIGKILL')
      },
    })
    assert.match(error?.message ?? '', UNFINISHED)
    assert.ok(!outputs.includes('video.mp4'))
    const profiles = readdirSync(join(folder, 'temporary')).filter(name => name.startsWith('lanyin'))
    if (end === 'cancel') assert.deepEqual([...outputs, ...profiles], [])
    assert.match(log, end === 'cancel' ? /nobody waits for the video/ : /ended by SIGKILL/)
    await assertNothingRuns(folder)
  }
})
