import { constants } from 'node:fs'
import { copyFile, mkdtemp } from 'node:fs/promises'
import { join } from 'node:path'
import type { Task } from '../../shared/tasks/task.ts'
import { flushFiles, rm } from '../base/files.ts'
import { safeName } from '../base/safe-name.ts'
import type { Engine } from '../tasks/engine.ts'

const ENDINGS: Record<string, string> = { cover: '.jpg', srt: '.srt', vtt: '.vtt', report: '-检查报告.json' }

const LONGEST = 80 // letters
const BUDGET = 220 // bytes, with room for a number and the longest ending

/** What the files of a set are called, made from the work's title. */
export const bundleName = (title: string): string =>
  safeName(title.slice(0, LONGEST), '', { budget: BUDGET, otherwise: '口播作品' })

/** Copies a finished video with all that belongs to it under one free name: the whole set or nothing. */
export async function exportBundle(
  engine: Pick<Engine, 'file'>,
  task: Pick<Task, 'outputId' | 'artifacts'>,
  directory: string,
  title = '',
): Promise<string[]> {
  const entries = [{ source: engine.file(task.outputId), ending: '.mp4' }]
  for (const [kind, id] of Object.entries(task.artifacts ?? {})) {
    const ending = ENDINGS[kind]
    if (!ending) throw new Error('成片附件类型无效')
    entries.push({ source: engine.file(id), ending })
  }
  const staging = await mkdtemp(join(directory, '.vocaret-export-'))
  try {
    const staged = entries.map(({ ending }) => join(staging, `export${ending}`))
    for (const [i, { source }] of entries.entries()) await copyFile(source, staged[i]!, constants.COPYFILE_FICLONE)
    const name = bundleName(title)
    for (let count = 0; ; count++) {
      const names = entries.map(({ ending }) => (count ? `${name} (${count})` : name) + ending)
      if (
        await copyAll(
          staged,
          names.map(file => join(directory, file)),
        )
      )
        return names
    }
  } finally {
    await rm(staging, { recursive: true, force: true })
  }
}

/** False when a name is taken; a half-copied set is removed either way. */
async function copyAll(sources: string[], targets: string[]): Promise<boolean> {
  const written: string[] = []
  try {
    for (const [i, target] of targets.entries()) {
      await copyFile(sources[i]!, target, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE)
      written.push(target)
    }
    await flushFiles(written)
    return true
  } catch (error) {
    await Promise.all(written.map(file => rm(file, { force: true })))
    if ((error as NodeJS.ErrnoException).code === 'EEXIST') return false
    throw error
  }
}
