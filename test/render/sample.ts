import { execFileSync } from 'node:child_process'
import { copyFileSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { TestContext } from 'node:test'
import { ffmpeg } from '../../src/desktop/base/media.ts'
import { animationLibrary, posterFont } from '../../src/desktop/render/composition/document.ts'

// Small documents with small media.

export const [WIDTH, HEIGHT, FPS] = [216, 384, 25]

/** FFmpeg's sources: a talk, another video, a picture, and a voice that knocks at one second. */
const MEDIA: Record<string, string> = {
  'main.mp4': `testsrc2=size=${WIDTH}x${HEIGHT}:rate=${FPS}:duration=4`,
  'insert-0.mp4': 'testsrc=size=160x90:rate=30:duration=4',
  'insert-1.png': 'smptehdbars=size=200x120:duration=0.04',
  'voice.wav': "aevalsrc='0.8*sin(2*PI*1500*t)*between(t,1,1.1)':duration=4:sample_rate=44100",
}

interface Sample {
  seconds: number
  css?: string
  body?: string
  steps?: string // of the timeline `tl`
  after?: string // of the document, after its timeline
}

export const TALK = '<video id="main-video" class="clip" src="main.mp4" muted playsinline data-has-audio="false"'
export const VOICE = '<audio id="voice" src="voice.wav"'
export const timing = (start: number, seconds: number) => `data-start="${start}" data-duration="${seconds}"`

/** A render folder with a talk that fills the frame, its voice, and whatever a test adds. */
export function sampleFolder(t: TestContext, { seconds, css = '', body = '', steps = '', after = '' }: Sample): string {
  const folder = mkdtempSync(join(tmpdir(), 'render-sample-'))
  t.after(() => rmSync(folder, { recursive: true, force: true }))
  for (const [name, source] of Object.entries(MEDIA)) {
    const frames = name.endsWith('.png') ? ['-frames:v', '1'] : []
    execFileSync(ffmpeg, ['-v', 'error', '-f', 'lavfi', '-i', source, ...frames, join(folder, name)])
  }
  for (const { file, name } of [animationLibrary, posterFont]) copyFileSync(file, join(folder, name))
  const whole = timing(0, seconds)
  writeFileSync(
    join(folder, 'index.html'),
    `<!doctype html><html lang="zh-CN"><head><meta charset="utf-8"><script src="${animationLibrary.name}"></script><style>
*{box-sizing:border-box;margin:0}html,body,#root{width:${WIDTH}px;height:${HEIGHT}px;overflow:hidden}
body{background:#17201c;color:#f2f5ef;font-family:sans-serif}#root{position:relative}
#main-video{position:absolute;left:0;top:0;width:100%;height:100%;object-fit:contain;z-index:1}${css}</style></head><body>
<div id="root" data-composition-id="main" ${whole} data-width="${WIDTH}" data-height="${HEIGHT}" data-fps="${FPS}">
${TALK} ${whole} data-track-index="0"></video>${VOICE} ${whole} data-track-index="6"></audio>${body}</div><script>
window.__timelines=window.__timelines||{};const tl=gsap.timeline({paused:true});${steps}
tl.set({},{},${seconds});window.__timelines.main=tl;${after}</script></body></html>`,
  )
  return folder
}
