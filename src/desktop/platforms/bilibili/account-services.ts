/*
 * Asks the services of 哔哩哔哩 whether an account is logged in and how many fans and works it has.
 * Each question goes through ask, which takes a small answer with status 200 and code 0 and throws
 * otherwise. The login check turns such a failure into false, while the two counts pass it on to
 * the caller.
 */
import type { SessionResponse } from '../../browser/session-request.ts'
import type { PlatformSettings } from '../engine/settings.ts'

// What 哔哩哔哩's own services say of an account. Only the account's browser asks them, under its own name.

type Ask = (url: string) => Promise<SessionResponse>

interface Answer {
  code?: unknown
  data?: { isLogin?: unknown; mid?: unknown; follower?: unknown; video?: unknown }
}

const LARGEST = 65_536

async function ask(settings: PlatformSettings, request: Ask, path: string): Promise<Answer['data']> {
  const { status, body } = await request(`https://${settings.bilibili.hosts.api}${path}`)
  if (status !== 200 || body.length > LARGEST) throw new Error('B站统计暂未获取')
  const { code, data } = JSON.parse(body.toString()) as Answer
  if (code !== 0 || !data) throw new Error('B站统计暂未获取')
  return data
}

/**
 * One to 20 digits without a leading zero, so 0 fails, and so does the text "undefined" of a
 * missing mid.
 */
const isId = (id: string) => /^[1-9]\d{0,19}$/.test(id)

/**
 * Throws on missing, negative, fractional or text values rather than showing 0; 12345 gives the
 * display 12,345.
 */
function total(value: unknown): { count: number; display: string } {
  if (!Number.isSafeInteger(value) || (value as number) < 0) throw new Error('B站统计暂未获取')
  return { count: value as number, display: (value as number).toLocaleString('zh-CN') }
}

/** Whether the account's browser is logged in, whatever its pages show. */
export async function isBilibiliSession(settings: PlatformSettings, request: Ask): Promise<boolean> {
  const data = await ask(settings, request, '/x/web-interface/nav').catch(() => undefined)
  return data?.isLogin === true && isId(String(data.mid))
}

export async function bilibiliFans(settings: PlatformSettings, request: Ask, uid: string) {
  const data = await ask(settings, request, `/x/relation/stat?vmid=${encodeURIComponent(uid)}`)
  // The answer has to name the account asked for, or the number could be another's.
  if (!isId(uid) || String(data!.mid) !== uid) throw new Error('B站粉丝数量暂未获取')
  return total(data!.follower)
}

export async function bilibiliWorks(settings: PlatformSettings, request: Ask, uid: string) {
  if (!isId(uid)) throw new Error('B站作品数量暂未获取')
  return total((await ask(settings, request, `/x/space/navnum?mid=${encodeURIComponent(uid)}`))!.video)
}
