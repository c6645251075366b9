// Makes one finished video from a subject, without a window:
//   npm run demo -- "手冲咖啡的三个误区" [--seconds 15|30|60|120|180|300] [--ratio 9:16|16:9] [--presenter 若溪]
//   npm run demo -- "我的视频" --script FILE    narrates a text of your own
import { readFileSync } from 'node:fs'
import { join, relative } from 'node:path'
import { fileURLToPath } from 'node:url'
import { parseArgs } from 'node:util'
import { makeVideo } from './make-video.ts'

const { values, positionals } = parseArgs({
  allowPositionals: true,
  options: {
    seconds: { type: 'string', default: '30' },
    ratio: { type: 'string' },
    presenter: { type: 'string' },
    script: { type: 'string' },
  },
})
const target = fileURLToPath(new URL('../build/demo', import.meta.url))

const STEPS: Record<string, string> = {
  write: '写文案',
  speech: '配音',
  talk: '口播视频',
  align: '对齐字幕',
  render: '合成成片',
}
let shown = ''
function show({ operation, progress, stage, internal }: Record<string, unknown>): void {
  const step = STEPS[operation as string]
  if (!step || internal) return
  const line = `${step} ${typeof progress === 'number' ? `${Math.round(progress)}%` : (stage ?? '')}`
  if (line !== shown) console.log(line)
  shown = line
}

try {
  const started = Date.now()
  const { video, files } = await makeVideo({
    ...values,
    seconds: Number(values.seconds),
    script: values.script && readFileSync(values.script, 'utf8'),
    subject: positionals[0] ?? '手冲咖啡的三个误区',
    target,
    onScript: text => console.log(`\n${text}\n`),
    onProgress: show,
  })
  for (const { label, status, detail } of video.quality!.checks)
    if (status !== 'pass') console.log(`${label}：${detail}`)
  const seconds = Math.round((Date.now() - started) / 1000)
  console.log(`\n${seconds} 秒完成，成片 ${Math.round(video.duration!)} 秒：`)
  for (const file of files) console.log(`  ${relative('.', join(target, file))}`)
} catch (error) {
  console.error((error as Error).message)
  process.exitCode = 1
}
