import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import type { Task } from '../../shared/tasks/task.ts'
import { rm } from '../base/files.ts'
import type { Engine } from '../tasks/engine.ts'

// A finished render leaves what tells how it was made. What it was drawn from is put there again for whoever draws it anew.

const KEPT = ['plan.json', 'index.html', 'render.log', 'quality.json']

export async function tidyRender({ root }: Pick<Engine, 'root'>, { id }: Task<'render'>): Promise<void> {
  const folder = join(root, 'renders', id)
  for (const name of await readdir(folder))
    if (!KEPT.includes(name)) await rm(join(folder, name), { recursive: true, force: true })
  await rm(join(root, 'artwork', id), { recursive: true, force: true }) // where its graphics were tried out
}

const PAUSE = 20 // milliseconds: nobody is to notice

/** The same for folders that were left whole, one after the other. */
export async function tidyRenders(engine: Engine): Promise<void> {
  for (const id of await readdir(join(engine.root, 'renders'))) {
    const task = engine.find('render', id)
    if (task?.status !== 'succeeded' || engine.inflight.has(id)) continue
    await tidyRender(engine, task).catch(() => {}) // the next start tries again
    await pause(PAUSE)
  }
}
