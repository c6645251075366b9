import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { makeVideo } from '../dev/make-video.ts'

const STEPS: [name: string, begins: (event: Record<string, unknown>) => boolean][] = [
  ['start and script', () => true],
  ['speech', ({ operation }) => operation === 'speech'],
  ['talking video', ({ operation }) => operation === 'talk'],
  ['subtitles, plan and files', ({ operation }) => operation === 'render'],
  ['rendering', ({ stage }) => stage === 'capture'],
  ['check', ({ stage }) => stage === 'checking'],
  ['export', ({ stage }) => stage === 'complete'],
]

/** The whole road from a subject to a minute of finished video: what each step takes of it. */
export default async function finishedVideo(): Promise<string> {
  const target = mkdtempSync(join(tmpdir(), 'bench-video-'))
  const begun = [performance.now()]
  try {
    const { video } = await makeVideo({
      subject: '手冲咖啡的三个误区',
      seconds: 60,
      target,
      onProgress(event) {
        if (STEPS[begun.length]?.[1](event)) begun.push(performance.now())
      },
    })
    const times = [...begun, performance.now()]
    const total = (times.at(-1)! - times[0]!) / 1000
    const lines = STEPS.map(([name], i) => {
      const seconds = (times[i + 1]! - times[i]!) / 1000
      return `  ${name}: ${seconds.toFixed(1)} s, ${Math.round((100 * seconds) / total)} %`
    })
    const length = video.duration!
    const ratio = (total / length).toFixed(1)
    return [
      `${length.toFixed(0)} s of finished video in ${total.toFixed(0)} s, ${ratio} times its length:`,
      ...lines,
    ].join('\n')
  } finally {
    rmSync(target, { recursive: true, force: true })
  }
}
