import {
  closeSync,
  copyFileSync,
  fstatSync,
  fsyncSync,
  ftruncateSync,
  lstatSync,
  openSync,
  readFileSync,
  readSync,
  writeSync,
} from 'node:fs'
import { DatabaseSync } from '@photostructure/sqlite'
import { placeFile, replaceFileSync, rmSync } from '../../base/files.ts'
import type { AssetRow, Job, ProjectRow } from './records.ts'

type Database = InstanceType<typeof DatabaseSync>
export type Value = string | number | null

/** Answers the key of the signed-in account, or nothing. */
export type OwnerProvider = () => string | null | undefined

/** The file belongs to this process alone: asking for it anew takes longer than most reads. */
function open(file: string): Database {
  const db = new DatabaseSync(file, { timeout: 5000 }) // milliseconds that it waits for an application that is ending
  // On a Mac what is flushed in the usual way is still in the disk's memory, and a power cut takes it in any order.
  db.exec('PRAGMA locking_mode = EXCLUSIVE; PRAGMA fullfsync = ON')
  return db
}

/** Failures that the user can do something about, by SQLite's codes and words: a read that fails comes without a code. */
const PROBLEMS: [codes: number[], words: RegExp, message: string][] = [
  [[5], /database is locked/, '作品记录正被另一个程序使用，请关闭它后重试'],
  [[8, 10, 13, 14], /readonly|disk I\/O|is full|unable to open/, '作品记录未能保存，请检查磁盘空间后重试'],
  [[11, 26], /malformed|not a database/, '作品记录损坏，请保留文件并联系支持'],
]

function explained(error: unknown): unknown {
  const { code, errcode, message } = error as Error & { code?: string; errcode?: number }
  const says = (words: RegExp) => code === 'ERR_SQLITE_ERROR' && !errcode && words.test(message)
  const known = PROBLEMS.find(([codes, words]) => codes.includes((errcode ?? 0) & 0xff) || says(words))
  return known ? new Error(known[2], { cause: error }) : error
}

function reading<T>(work: () => T): T {
  try {
    return work()
  } catch (error) {
    throw explained(error)
  }
}

/** The open stores by their files: who opens one again takes it over. */
const openStores = new Map<string, Store>()

/**
 * The one database of projects and finished works. Everything is synchronous, and nobody waits inside a transaction.
 * What serves the user is read with `rows`, which shows the signed-in account's projects only.
 */
export class Store {
  readonly file: string
  /** There was nothing in the file, or no file. */
  readonly isNew: boolean
  db: Database
  /** Without one, nothing is anybody's: that is how maintenance sees the store. */
  ownerProvider: OwnerProvider | undefined
  /** Why nothing may be written at the moment. */
  readOnly: string | undefined
  /** Changes with everything that is written, so that what was read before can be kept until then. */
  version = 0
  /** Is told where a file was kept that somebody has put in the place of this one. */
  onReplaced?: (kept: string) => void
  /** Reads the file also when it has lost its name. Closed after the database: closing it gives up the lock. */
  private handle: number
  private statements = new Map<string, ReturnType<Database['prepare']>>()

  constructor(file: string) {
    this.file = file
    openStores.get(file)?.close()
    this.handle = openSync(file, 'a+', 0o600)
    this.isNew = !fstatSync(this.handle).size
    this.db = open(file)
    openStores.set(file, this)
  }

  /** Rows of every account. */
  rawRows<Row extends object>(sql: string, ...values: Value[]): Row[] {
    const rows = reading(() => this.prepared(sql).all(...values) as Row[])
    for (const row of rows) Object.setPrototypeOf(row, Object.prototype) // they come without one
    return rows
  }

  /** The rows whose `project_id` names a project of the signed-in account. */
  rows<Row extends { project_id: string }>(sql: string, ...values: Value[]): Row[] {
    const owned = new Map<string, boolean>()
    return this.rawRows<Row>(sql, ...values).filter(({ project_id: id }) => {
      if (!owned.has(id)) owned.set(id, this.ownsProject(id))
      return owned.get(id)
    })
  }

  /** The signed-in account's projects, the last changed first. */
  projects(): ProjectRow[] {
    const all = this.rawRows<ProjectRow>('SELECT * FROM projects ORDER BY updated_at DESC, rowid DESC')
    return all.filter(({ id }) => this.ownsProject(id))
  }

  asset(id: string): AssetRow {
    const [row] = this.rows<AssetRow>('SELECT * FROM assets WHERE id = ?', id)
    if (!row) throw new Error('素材不存在或已移出项目')
    return row
  }

  /** A finished work, or a job that makes one. */
  task(id: string): Job {
    const [row] = this.rows<Job>('SELECT * FROM tasks WHERE id = ?', id)
    if (!row) throw new Error('任务不存在')
    return row
  }

  projectOwner(id: string): string {
    const [row] = this.rawRows<{ owner: string }>('SELECT owner FROM project_owners WHERE project_id = ?', id)
    return row?.owner ?? ''
  }

  ownsProject(id: string): boolean {
    if (!this.ownerProvider) return true
    const owner = this.ownerProvider()
    return !!owner && this.projectOwner(id) === owner
  }

  assertProject(id: string): void {
    const exists = () => this.rawRows('SELECT id FROM projects WHERE id = ?', id).length > 0
    if (typeof id !== 'string' || !this.ownsProject(id) || !exists()) throw new Error('项目不存在')
  }

  /** One statement that changes something, inside a transaction. Answers how many rows it changed. */
  run(sql: string, ...values: Value[]): number {
    this.version++
    return Number(this.prepared(sql).run(...values).changes)
  }

  /** Puts a row in, in place of one with the same key. */
  put(table: string, row: Record<string, Value>): void {
    const columns = Object.keys(row)
    const marks = columns.map(() => '?').join()
    this.run(`INSERT OR REPLACE INTO ${table} (${columns.join()}) VALUES (${marks})`, ...Object.values(row))
  }

  /** All of it is on the disk afterwards, or nothing. Inside another one it succeeds or fails by itself. */
  transaction<T>(work: () => T): T {
    if (this.readOnly) throw new Error(this.readOnly)
    const [begin, commit, rollback] = this.db.isTransaction
      ? ['SAVEPOINT part', 'RELEASE part', 'ROLLBACK TO part; RELEASE part']
      : ['BEGIN IMMEDIATE', 'COMMIT', 'ROLLBACK']
    try {
      if (!this.db.isTransaction) this.keepPlace()
      this.db.exec(begin!)
      const result = work()
      this.db.exec(commit!)
      return result
    } catch (error) {
      if (this.db.isTransaction) this.db.exec(rollback!)
      this.version++
      throw explained(error)
    }
  }

  /** A copy of the whole database beside it: the file is complete between transactions. */
  copyTo(file: string): void {
    this.keepPlace()
    copyFileSync(this.file, file)
    const copy = openSync(file, 'r+')
    fsyncSync(copy)
    closeSync(copy)
  }

  /**
   * Goes back to such a copy, which must stay until that is done. The file is written over, not replaced: on Windows a
   * statement that waits for the collector still holds it.
   */
  restore(copy: string): void {
    this.close()
    rmSync(`${this.file}-journal`, { force: true })
    const file = openSync(this.file, 'r+')
    try {
      const content = readFileSync(copy)
      writeSync(file, content, 0, content.length, 0)
      ftruncateSync(file, content.length)
      fsyncSync(file)
    } finally {
      closeSync(file)
    }
    this.reopen()
  }

  private reopen(): void {
    this.handle = openSync(this.file, 'a+', 0o600)
    this.db = open(this.file)
    this.version++
  }

  /**
   * A cloud drive replaces the file while it is open: what is written from then on would go with the old one, which has no
   * name any more. The old one takes its place again, and the other is kept beside it.
   */
  private keepPlace(): void {
    const { ino, size } = fstatSync(this.handle, { bigint: true })
    const found = lstatSync(this.file, { bigint: true, throwIfNoEntry: false })
    if (found?.ino === ino) return
    const own = Buffer.alloc(Number(size))
    readSync(this.handle, own, 0, own.length, 0)
    const other = found && readFileSync(this.file)
    const kept = other && !other.equals(own) ? `${this.file}.replaced-${Date.now()}` : undefined
    if (kept) placeFile(this.file, kept)
    if (kept || !other) replaceFileSync(this.file, own)
    this.close()
    this.reopen()
    if (kept) this.onReplaced?.(kept)
  }

  close(): void {
    this.statements.clear()
    if (!this.db.isOpen) return
    // The file is free from the next read on, though a statement may still wait for the collector.
    try {
      this.db.exec('PRAGMA locking_mode = NORMAL; SELECT 1 FROM sqlite_master')
    } catch {} // it is no database
    this.db.close()
    closeSync(this.handle)
  }

  private prepared(sql: string) {
    let statement = this.statements.get(sql)
    if (!statement) this.statements.set(sql, (statement = this.db.prepare(sql)))
    return statement
  }
}
