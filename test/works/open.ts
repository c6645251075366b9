/*
 * Sets up the store, project storage and import over one data folder, and supplies temporary
 * folders and small videos for tests. The owner is read from the session object on each call, so a
 * test can change who is signed in after opening.
 */
import { randomUUID } from 'node:crypto'
import { copyFileSync, existsSync, mkdirSync, mkdtempSync, renameSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { TestContext } from 'node:test'
import { command, ffmpeg } from '../../src/desktop/base/media.ts'
import { openPreferences } from '../../src/desktop/library/preferences.ts'
import { bindOwner, openStore } from '../../src/desktop/works/database/open-store.ts'
import { now } from '../../src/desktop/works/database/records.ts'
import type { Store } from '../../src/desktop/works/database/store.ts'
import { openProjectStorage } from '../../src/desktop/works/folders/open-project-storage.ts'
import { WorkImport } from '../../src/desktop/works/import/work-import.ts'
import { probe } from '../../src/desktop/works/media.ts'

// The works of a data folder as the application opens them, with somebody signed in.

export const PROJECT = '11111111-1111-4111-8111-111111111111'

export function temporary(t: TestContext): string {
  const folder = mkdtempSync(join(tmpdir(), 'works #%03d-')) // names that FFmpeg has words for
  // Runs after the test whether it passed or failed; a folder that is already gone is no error.
  t.after(() => rmSync(folder, { recursive: true, force: true }))
  return folder
}

export function openWorks(folder: string, session: { owner: string | null } = { owner: 'me' }) {
  const store = openStore(folder)
  bindOwner(store, () => session.owner)
  // With nobody signed in, no project is added.
  if (session.owner) addProject(store, PROJECT, session.owner)
  const options = {
    store,
    preferences: openPreferences(folder),
    directory: folder,
    defaultRoot: join(folder, 'Projects'),
  }
  const storage = openProjectStorage(options)
  const works = new WorkImport({ store, storage, owner: () => session.owner, probe })
  return { store, storage, works, session }
}

export function addProject(store: Store, id: string, owner: string, name = '工程'): void {
  // A folder may be opened more than once, so an existing project stays untouched, name and owner
  // included.
  if (store.rawRows('SELECT 1 FROM projects WHERE id = ?', id).length) return
  // One transaction, so a kill cannot leave the project without its owner.
  store.transaction(() => {
    store.put('projects', { id, name, created_at: now(), updated_at: now() })
    if (owner) store.put('project_owners', { project_id: id, owner })
  })
}

/**
 * Kept outside the tests' own folders, so later runs find the videos already made.
 */
const made = join(tmpdir(), 'lanyin-test-videos')

/** A short video; the same arguments give the same bytes. */
export async function video(folder: string, name: string, args: string[] = []): Promise<string> {
  // Arguments become part of the name, without characters unfit for it: -c:v and libx264 for a.mp4
  // give -cvlibx264-a.mp4.
  const kept = join(made, `${args.join('').replace(/[^\w.-]/g, '')}-${name}`)
  if (!existsSync(kept)) {
    mkdirSync(made, { recursive: true })
    // Written under a random name in the same folder and renamed when complete, so a kept file is
    // never half written. The name comes last to keep its extension, from which FFmpeg picks the
    // format.
    const part = join(made, `${randomUUID()}-${name}`)
    // One second of test picture at ten frames a second, with a tone as sound.
    const sources = ['-f', 'lavfi', '-i', 'testsrc=s=320x568:r=10:d=1', '-f', 'lavfi', '-i', 'sine=d=1']
    await command(ffmpeg, ['-v', 'error', '-y', ...sources, '-pix_fmt', 'yuv420p', ...args, '-shortest', part])
    renameSync(part, kept) // several tests may make it at once
  }
  const file = join(folder, name)
  // Each caller gets a copy, so changing or deleting it leaves the kept video alone.
  copyFileSync(kept, file)
  return file
}
