import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { TestContext } from 'node:test'
import { Publishing } from '../../src/desktop/publishing/records/publishing.ts'
import { openStore } from '../../src/desktop/works/database/open-store.ts'
import type { WorkConfig } from '../../src/desktop/works/database/records.ts'
import type { PlatformAccount } from '../../src/shared/publishing/account.ts'
import { aDraft } from '../platforms/delivery.ts'

export { aDraft }

/** The records of a person, who has one account on each of some platforms. */
export function openRecords(t: TestContext, folder = mkdtempSync(join(tmpdir(), 'publishing-'))) {
  const works = openStore(folder)
  const person = { owner: 'me' as string | undefined }
  works.ownerProvider = () => person.owner
  const accounts: Record<string, Partial<PlatformAccount>> = {}
  for (const platform of ['douyin', 'kuaishou', 'channels', 'bilibili'] as const)
    accounts[platform] = { id: platform, name: `春日${platform}`, platform }
  const sources = {
    works,
    owner: () => person.owner,
    account(id: string) {
      if (!accounts[id]) throw new Error('平台账号不存在')
      return accounts[id] as PlatformAccount
    },
  }
  const publishing = new Publishing(join(folder, 'publishing'), sources)
  t.after(() => rmSync(folder, { recursive: true, force: true }))

  /** A finished video of a person, with a file. */
  function addWork(id: string, config: WorkConfig = {}, { owner = 'me', type = 'vocaret' } = {}): string {
    const time = new Date(0).toISOString()
    const file = join(folder, `${id}.mp4`)
    writeFileSync(file, id)
    works.transaction(() => {
      works.put('projects', { id: `of-${owner}`, name: '咖啡', created_at: time, updated_at: time })
      works.put('project_owners', { project_id: `of-${owner}`, owner })
      const row = { id, project_id: `of-${owner}`, type, status: 'success', output_path: file, created_at: time }
      works.put('tasks', { ...row, config: JSON.stringify({ owner, ...config }) })
    })
    return file
  }
  return { folder, works, person, accounts, sources, publishing, addWork }
}
