import { randomUUID } from 'node:crypto'
import { mkdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { PlatformId } from '../../../shared/publishing/platforms.ts'
import { hash } from '../../base/digest.ts'
import { flushFiles, isThere, rename, rm } from '../../base/files.ts'
import { command, ffmpeg } from '../../base/media.ts'
import type { SessionResponse } from '../../browser/session-request.ts'
import type { PlatformSettings } from '../engine/settings.ts'
import { isBounded, rasterKind } from './raster.ts'
import type { PlatformAccounts, StoredAccount } from './store.ts'

type Ask = (url: string, options: { accept: string; limit: number; signal: AbortSignal }) => Promise<SessionResponse>

const LIMIT = 10_000
const LARGEST = 2 ** 21
const REDIRECTS = 3
const TYPES: Record<string, string> = {
  'image/png': 'png',
  'image/jpeg': 'jpeg',
  'image/jpg': 'jpeg',
  'image/webp': 'webp',
  'image/gif': 'gif',
}
const SIDE = "'max(1,round(SIDE*min(1,160/max(iw,ih))))'"
const SMALL = `scale=w=${SIDE.replace('SIDE', 'iw')}:h=${SIDE.replace('SIDE', 'ih')}`

/** The accounts' pictures, small and of our own making; the page never hears where they came from. */
export class Avatars {
  readonly #folder: string
  readonly #accounts: PlatformAccounts
  readonly #settings: PlatformSettings
  readonly #jobs = new Map<string, { url: string; stop: AbortController; done: Promise<void> }>()

  constructor(folder: string, accounts: PlatformAccounts, settings: PlatformSettings) {
    this.#folder = join(folder, 'avatars')
    this.#accounts = accounts
    this.#settings = settings
  }

  #directory({ owner, id }: StoredAccount): string {
    return join(this.#folder, owner, hash(id))
  }

  /** The account's picture, while its file is there. */
  file(account: StoredAccount): string | undefined {
    const { avatarVersion } = account
    if (!avatarVersion || !/^[0-9a-f]{64}$/.test(avatarVersion)) return undefined
    const file = join(this.#directory(account), `${avatarVersion}.png`)
    return isThere(file) ? file : undefined
  }

  /** Takes over a picture from the platform. Whatever goes wrong, the account keeps the one that it has. */
  async take(id: string, url: string, ask: Ask, isCurrent: () => boolean): Promise<void> {
    const account = this.#accounts.row(id)
    if (account.avatarSource === url && this.file(account)) return
    const running = this.#jobs.get(id)
    if (running?.url === url) return running.done
    running?.stop.abort()
    const stop = new AbortController()
    const signal = AbortSignal.any([stop.signal, AbortSignal.timeout(LIMIT)])
    const done = this.#fetch(account, url, ask, signal, isCurrent).catch(() => {})
    const job = { url, stop, done }
    this.#jobs.set(id, job)
    await done
    if (this.#jobs.get(id) === job) this.#jobs.delete(id)
  }

  async #fetch(account: StoredAccount, url: string, ask: Ask, signal: AbortSignal, isCurrent: () => boolean) {
    const folder = this.#directory(account)
    const old = this.file(account)
    const picture = await download(this.#settings, account.platform, url, ask, signal)
    const part = join(folder, `.${randomUUID()}.tmp`)
    await mkdir(folder, { recursive: true, mode: 0o700 })
    try {
      const bytes = await shrink(picture, part)
      const version = hash(bytes)
      if (signal.aborted || !isCurrent()) return
      const file = join(folder, `${version}.png`)
      await rename(part, file)
      await flushFiles([file])
      try {
        // It may have been removed meanwhile, or somebody else has signed in.
        if (!isCurrent()) throw new Error('头像已不属于当前账号')
        this.#accounts.updateSession(account.id, { avatarVersion: version, avatarSource: url })
      } catch (error) {
        if (file !== old) await rm(file, { force: true })
        throw error
      }
      if (old && old !== file) await rm(old, { force: true })
    } finally {
      await rm(part, { force: true })
    }
  }

  async remove(account: StoredAccount): Promise<void> {
    this.#jobs.get(account.id)?.stop.abort()
    this.#jobs.delete(account.id)
    await rm(this.#directory(account), { recursive: true, force: true })
  }
}

/** Pictures come from the platform's own hosts only, at every step of the way. */
function pictureAddress(settings: PlatformSettings, platform: PlatformId, address: string): string {
  const refuse = () => new Error('头像地址无效')
  if (address.length > 4096 || !URL.canParse(address)) throw refuse()
  const { protocol, username, password, port, hash: fragment, hostname } = new URL(address)
  const own = settings[platform].images.some(domain => `.${hostname}`.endsWith(`.${domain}`))
  if (protocol !== 'https:' || username || password || port || fragment || !own) throw refuse()
  return address
}

async function download(
  settings: PlatformSettings,
  platform: PlatformId,
  first: string,
  ask: Ask,
  signal: AbortSignal,
) {
  const asked = new Set<string>()
  for (let url = first; ; ) {
    pictureAddress(settings, platform, url)
    if (asked.has(url) || asked.size > REDIRECTS) throw new Error('头像重定向无效')
    asked.add(url)
    const { status, location, type, body } = await ask(url, {
      accept: 'image/png,image/jpeg,image/webp,image/gif',
      limit: LARGEST,
      signal,
    })
    if (status >= 300 && status < 400 && location) {
      url = new URL(location, url).href
      continue
    }
    if (status !== 200 || !body.length) throw new Error('头像下载失败')
    const kind = TYPES[type.split(';')[0]!.trim().toLowerCase()]
    if (!kind || rasterKind(body) !== kind || !isBounded(body)) throw new Error('头像类型无效')
    return body
  }
}

/** The same picture as a PNG of at most 160 pixels, drawn anew: nothing else of the file is kept. */
async function shrink(picture: Buffer, target: string): Promise<Buffer> {
  const source = `${target}.source`
  await writeFile(source, picture, { mode: 0o600 })
  try {
    const input = ['-v', 'error', '-protocol_whitelist', 'file', '-i', source, '-map_metadata', '-1']
    await command(ffmpeg, [...input, '-frames:v', '1', '-vf', SMALL, '-c:v', 'png', '-f', 'image2', '-y', target])
    return await readFile(target)
  } finally {
    await rm(source, { force: true })
  }
}
