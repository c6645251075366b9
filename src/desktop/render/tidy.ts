import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import type { Task } from '../../shared/tasks/task.ts'
import { rm } from '../base/files.ts'
import type { Engine } from '../tasks/engine.ts'

// A finished render leaves what tells how it was made. What it was drawn from is put there again for whoever draws it anew.

const KEPT = ['plan.json', 'index.html', 'render.log', 'quality.json']

const leftIn = async (folder: string): Promise<string[]> =>
  (await readdir(folder)).filter(name => !KEPT.includes(name)).map(name => join(folder, name))

export async function tidyRender({ root }: Pick<Engine, 'root'>, { id }: Task<'render'>): Promise<void> {
  const tried = join(root, 'artwork', id) // its graphics
  for (const path of [...(await leftIn(join(root, 'renders', id))), tried])
    await rm(path, { recursive: true, force: true })
}

const PAUSE = 20 // milliseconds: nobody is to notice

/** The same for folders that were left whole, one after the other. */
export async function tidyRenders(engine: Engine): Promise<void> {
  const renders = join(engine.root, 'renders')
  const tasks = new Map(engine.all('render').map(task => [task.id, task]))
  const tried = new Set(await readdir(join(engine.root, 'artwork')).catch(() => []))
  for (const id of await readdir(renders)) {
    const task = tasks.get(id)
    if (task?.status !== 'succeeded' || engine.inflight.has(id)) continue
    if (!tried.has(id) && !(await leftIn(join(renders, id))).length) continue
    await tidyRender(engine, task).catch(() => {}) // the next start tries again
    await pause(PAUSE)
  }
}
