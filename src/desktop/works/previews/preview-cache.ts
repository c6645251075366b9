import { randomUUID } from 'node:crypto'
import { lstat, readdir, readFile, writeFile } from 'node:fs/promises'
import { basename, dirname, join, resolve } from 'node:path'
import { fileStamp, stampText } from '../../base/file-stamp.ts'
import { rename, rm } from '../../base/files.ts'
import { turns } from '../../base/turns.ts'

export interface CacheLimits {
  maxBytes?: number
  /** How long a file stays that nobody asks for, in milliseconds. */
  ttl?: number
  /** How long a file is safe after it was used, in milliseconds. */
  grace?: number
  now?(): number
}

/** Lies beside each file that this cache made; without a fitting one a file is never touched. */
interface Receipt {
  name: string
  signature: string
  accessedAt: number
}

const NAME = /^[0-9a-f]{64}\.(jpg|mp4)$/
const PARTIAL = /^[0-9a-f]{64}-[0-9a-f-]{36}\.partial\.(jpg|mp4)$/
const MAX_RECEIPT = 2048 // bytes
const HOUR = 3_600_000 // no program may take longer

const inTurn = turns<PreviewCache>()

/** Keeps the folder of made previews within bounds: the ones longest unused go first. */
export class PreviewCache {
  readonly directory: string
  private readonly limits: Required<CacheLimits>
  private readonly leases = new Map<string, number>()
  private readonly recent = new Map<string, number>()
  private identity: string | undefined

  constructor(directory: string, limits: CacheLimits = {}) {
    this.directory = resolve(directory)
    this.limits = { maxBytes: 2 * 1024 ** 3, ttl: 30 * 86_400_000, grace: 60_000, now: Date.now, ...limits }
  }

  private name(file: string): string | undefined {
    const path = resolve(file)
    return dirname(path) === this.directory && NAME.test(basename(path)) ? basename(path) : undefined
  }

  private receipt = (name: string): string => join(this.directory, `.kesto-preview-${name}.json`)

  /** Keeps a file until the answer is called. */
  retain(file: string): () => void {
    const { recent, leases } = this
    for (const name of recent.keys()) if (!this.isProtected(name)) recent.delete(name)
    const name = this.name(file)
    if (!name) return () => {}
    leases.set(name, (leases.get(name) ?? 0) + 1)
    this.markUsed(name)
    let isHeld = true
    return () => {
      if (!isHeld) return
      isHeld = false
      const left = leases.get(name)! - 1
      if (left) leases.set(name, left)
      else leases.delete(name)
      this.markUsed(name)
    }
  }

  private markUsed = (name: string) => this.recent.set(name, this.limits.now())

  private isProtected(name: string): boolean {
    return (
      this.leases.has(name) ||
      this.limits.now() - (this.recent.get(name) ?? Number.NEGATIVE_INFINITY) < this.limits.grace
    )
  }

  /** Takes a file that was just made into the cache. */
  record(file: string): Promise<void> {
    return inTurn(this, async () => {
      const name = this.name(file)
      if (!name) throw new Error('预览缓存路径无效')
      await this.checkFolder()
      const stamp = fileStamp(file)
      if (!stamp) throw new Error('预览缓存文件无效')
      await this.write({ name, signature: stampText(stamp), accessedAt: this.limits.now() })
      this.markUsed(name)
    })
  }

  /** Notes that a file was asked for; that never hinders whoever asked. */
  async touch(file: string): Promise<void> {
    const name = this.name(file)
    if (!name) return
    this.markUsed(name)
    await inTurn(this, async () => {
      await this.checkFolder()
      const receipt = await this.read(name)
      if (receipt) await this.write({ ...receipt, accessedAt: this.limits.now() })
    }).catch(() => {})
  }

  cleanup(): Promise<{ removed: number; bytes: number }> {
    return inTurn(this, () => this.evict())
  }

  private async evict() {
    await this.removeAbandoned().catch(() => {})
    const { maxBytes, ttl, now } = this.limits
    const done = { removed: 0, bytes: 0 }
    const files = await this.recorded().catch(() => [])
    let total = files.reduce((sum, { size }) => sum + size, 0)
    for (const { name, size, accessedAt } of files.sort((one, other) => one.accessedAt - other.accessedAt)) {
      const isWanted = total <= maxBytes && now() - accessedAt <= ttl
      if (isWanted || this.isProtected(name)) continue
      try {
        await this.checkFolder()
        if (!(await this.read(name)) || this.isProtected(name)) continue
        await rm(join(this.directory, name))
        await rm(this.receipt(name), { force: true })
        this.recent.delete(name)
      } catch {
        continue // another time
      }
      total -= size
      done.removed++
      done.bytes += size
    }
    return done
  }

  /** What was being made when the application was killed. */
  private async removeAbandoned(): Promise<void> {
    await this.checkFolder()
    for (const name of await readdir(this.directory)) {
      const file = join(this.directory, name)
      const isOld = () => this.limits.now() - fileStamp(file)!.mtime > HOUR
      if (PARTIAL.test(name) && isOld()) await rm(file)
    }
  }

  private async recorded() {
    await this.checkFolder()
    const names = (await readdir(this.directory)).map(entry => /^\.kesto-preview-(.+)\.json$/.exec(entry)?.[1] ?? '')
    const receipts = await Promise.all(names.filter(name => NAME.test(name)).map(name => this.read(name)))
    return receipts.filter(receipt => !!receipt)
  }

  /** The receipt of a file that is still the one it was written for. */
  private async read(name: string): Promise<(Receipt & { size: number }) | undefined> {
    try {
      const file = this.receipt(name)
      const info = await lstat(file)
      if (!info.isFile() || info.size > MAX_RECEIPT) return undefined
      const receipt = JSON.parse(await readFile(file, 'utf8')) as Receipt
      const stamp = fileStamp(join(this.directory, name))
      const fits = receipt.name === name && Number.isFinite(receipt.accessedAt)
      // Earlier versions wrote the number of the disk before it.
      return fits && stamp && receipt.signature.endsWith(stampText(stamp))
        ? { ...receipt, size: stamp.size }
        : undefined
    } catch {
      return undefined
    }
  }

  private async write({ name, signature, accessedAt }: Receipt): Promise<void> {
    const part = `${this.receipt(name)}.${randomUUID()}.tmp`
    try {
      await writeFile(part, JSON.stringify({ name, signature, accessedAt }), { flag: 'wx', mode: 0o600 })
      await rename(part, this.receipt(name))
    } finally {
      await rm(part, { force: true })
    }
  }

  /** Nothing is written or deleted in a folder that somebody put in this one's place. */
  private async checkFolder(): Promise<void> {
    const info = await lstat(this.directory, { bigint: true })
    const identity = `${info.dev}:${info.ino}`
    if (!info.isDirectory() || identity !== (this.identity ?? identity)) throw new Error('预览缓存目录已变化')
    this.identity = identity
  }
}
