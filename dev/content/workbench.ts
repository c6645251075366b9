import { copyFile, mkdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { createCanvas, loadImage } from '@napi-rs/canvas'
import { command, ffmpeg } from '../../src/desktop/base/media.ts'
import { inResources } from './files.ts'

// What the earlier workbench shows before anybody has brought something: a presenter, clips, a tone, and platforms' logos.

const root = fileURLToPath(new URL('../..', import.meta.url))
const logos = join(root, 'src/page/static/platform-logos')
const run = (...args: string[]) => command(ffmpeg, ['-y', '-v', 'error', ...args])
const first = (from: string, to: string) => run('-i', from, '-frames:v', '1', '-q:v', '5', to)

/** How much of the presenter's picture is seen: half of the body, the face, and in between. */
const CROPS = ['iw:ih:0:0', 'iw*0.6:ih*0.6:iw*0.2:ih*0.08', 'iw*0.8:ih*0.8:iw*0.1:ih*0.05']

export async function makeWorkbenchMedia(): Promise<void> {
  const assets = join(root, 'src/earlier/workbench/assets')
  const file = (name: string) => join(assets, name)
  for (const folder of ['demo', 'platform-logos']) await mkdir(file(folder), { recursive: true })
  const presenter = inResources('characters', 'jingxing.mp4')
  const webm = ['-t', '2', '-an', '-c:v', 'libvpx', '-b:v', '300k']
  for (const [at, crop] of CROPS.entries()) {
    await run(
      '-ss',
      '2',
      '-i',
      presenter,
      '-vf',
      `crop=${crop},scale=360:640:force_original_aspect_ratio=increase,crop=360:640`,
      ...webm,
      file(`demo/person-${at}.webm`),
    )
    await run(
      '-f',
      'lavfi',
      '-i',
      'testsrc2=size=640x360:rate=25',
      '-vf',
      `hue=h=${at * 120}`,
      ...webm,
      file(`demo/insert-${at}.webm`),
    )
    for (const kind of ['person', 'insert'])
      await first(file(`demo/${kind}-${at}.webm`), file(`demo/${kind}-${at}.jpg`))
  }
  await copyFile(file('demo/person-0.jpg'), file('presenter.jpg'))
  const tone = ['-f', 'lavfi', '-i', 'sine=frequency=440:sample_rate=16000:duration=1']
  await run(...tone, file('test-tone.wav'))
  const picture = ['-f', 'lavfi', '-i', 'testsrc2=size=640x360:rate=30:duration=1']
  await run(
    ...picture,
    ...tone,
    '-c:v',
    'libx264',
    '-pix_fmt',
    'yuv420p',
    '-c:a',
    'aac',
    '-shortest',
    file('codec-test.mp4'),
  )
  for (const name of ['kuaishou', 'bilibili'])
    await copyFile(join(logos, `${name}.svg`), file(`platform-logos/${name}.svg`))
  for (const name of ['douyin', 'channels', 'xiaohongshu']) {
    const canvas = createCanvas(96, 96)
    const svg = (await readFile(join(logos, `${name}.svg`), 'utf8')).replace('<svg ', '<svg width="96" height="96" ')
    canvas.getContext('2d').drawImage(await loadImage(Buffer.from(svg)), 0, 0, 96, 96)
    await writeFile(file(`platform-logos/${name}.png`), await canvas.encode('png'))
  }
}
