import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { failure } from '../../../shared/errors/local-errors.ts'
import { recoverPurges } from '../bin/purge.ts'
import { type Job, now, parsed, type WorkConfig } from './records.ts'
import { upgrade } from './schema.ts'
import { type OwnerProvider, Store } from './store.ts'

/** Opens the works of a data folder, or fails and leaves the file as it is. */
export function openStore(folder: string): Store {
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  const store = new Store(join(folder, 'kesto.sqlite'))
  try {
    store.transaction(() => {
      upgrade(store)
      endInterruptedWork(store)
    })
    recoverPurges(store)
    return store
  } catch (error) {
    store.close()
    throw error
  }
}

/** What the last run left unfinished says so. */
function endInterruptedWork(store: Store): void {
  const analysis = '上次分析未完成，点击重新分析可继续获取原结果'
  store.run("UPDATE analysis_jobs SET status = 'failed', error = ? WHERE status IN ('queued', 'running')", analysis)

  const stopped = store.rawRows<Job>("SELECT * FROM tasks WHERE status IN ('running', 'queued', 'canceling')")
  const local = failure({ code: 'LOCAL_INTERRUPTED' })
  for (const { id, config } of stopped) {
    const settings = parsed<WorkConfig>(config)
    const isLocal = settings?.ai?.mode === 'local'
    const error = isLocal ? `${local.reason}。${local.suggestion}` : '客户端上次退出时任务未完成，请重试'
    const next = isLocal ? JSON.stringify({ ...settings, localFailure: local }) : config
    const sql = "UPDATE tasks SET status = 'interrupted', phase = '已中断', error = ?, finished_at = ?, config = ?"
    store.run(`${sql} WHERE id = ?`, error, now(), next, id)
  }

  const calls = "UPDATE capability_calls SET status = 'interrupted', error = ? WHERE status = 'running' AND provider"
  store.run(`${calls} = 'local'`, '本地任务已中断，可重试，不扣云端积分')
  store.run(`${calls} <> 'local'`, '客户端退出期间调用结果未知，未自动重试')
}

/** From now on the store shows the signed-in account's projects only. */
export function bindOwner(store: Store, provider: OwnerProvider): void {
  store.ownerProvider = provider
  const done = store.rawRows("SELECT 1 FROM workspace_meta WHERE key = 'owner-migration-v1'").length
  if (!done) store.transaction(() => assignOwners(store))
}

/** Projects from before there were accounts belong to the one that their works name. */
function assignOwners(store: Store): void {
  const named = new Map<string, Set<string>>()
  const everybody = new Set<string>()
  for (const { project_id: project, config } of store.rawRows<Job>('SELECT project_id, config FROM tasks')) {
    const owner = parsed<WorkConfig>(config)?.owner
    if (!owner || typeof owner !== 'string') continue
    named.set(project, (named.get(project) ?? new Set()).add(owner))
    everybody.add(owner)
  }
  for (const { id } of store.rawRows<{ id: string }>('SELECT id FROM projects')) {
    const [owner, ...others] = named.get(id) ?? everybody
    if (owner && !others.length) store.run('INSERT OR IGNORE INTO project_owners VALUES (?, ?)', id, owner)
  }
  store.put('workspace_meta', { key: 'owner-migration-v1', value: 'done' })
}
