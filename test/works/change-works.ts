import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { purgeLibrary } from '../../src/desktop/works/bin/purge.ts'
import { archiveItems } from '../../src/desktop/works/bin/recycle-bin.ts'
import { registerImportedWork } from '../../src/desktop/works/import/imported-work.ts'
import { killAt } from './kill-at.ts'
import { openNamed } from './named.ts'
import { addProject, openWorks, PROJECT } from './open.ts'

// Run by `killed.test.ts` as a process of its own: prepares a data folder, then changes it and is killed at some step.

const [folder, change, step] = process.argv.slice(2) as [string, string, string]
const { store, storage, works, names, addWork, adopt } = openNamed(folder)
const source = join(folder, 'source.mp4')
writeFileSync(source, Buffer.alloc(3 << 19, 'video'))
const media = { duration: 1, width: 9, height: 16, codec: 'h264', pixelFormat: '', audio: false, audioCodec: '' }
Object.assign(works, { options: { store, storage, owner: () => 'me', probe: async () => ({ ...media, video: true }) } })

const changes: Record<string, () => unknown> = {
  import: () => works.import(PROJECT, [source]),
  purge() {
    const id = registerImportedWork(store, PROJECT, { owner: 'me' }, source)
    archiveItems(store, PROJECT, 'work', [id])
    killAt(Number(step))
    return purgeLibrary({ store, project: PROJECT, kind: 'work', id })
  },
  rename() {
    const id = addWork('old.mp4')
    const adopted = adopt(id, '新名字')
    killAt(Number(step))
    return names.sync(id, adopted)
  },
  move() {
    addProject(store, 'early', '')
    store.ownerProvider = undefined
    const file = join(storage.workDirectory('early'), 'a.mp4')
    writeFileSync(file, 'video')
    registerImportedWork(store, 'early', { owner: 'me' }, file)
    storage.register('early', file, 'work')
    store.transaction(() => store.put('project_owners', { project_id: 'early', owner: 'me' }))
    store.close()
    killAt(Number(step))
    return openWorks(folder)
  },
}
if (change === 'import') killAt(Number(step))
await changes[change]!()
