import { all, isVisible, only, textOf } from '../../engine/in-page/elements.ts'
import { isAt, platforms } from '../../engine/in-page/platforms.ts'

const SHOWS_CODE = /扫码即同意|使用小红书.*扫码|打开小红书.*扫一扫/

let entered = false

/** Turns 小红书's login page from messages to its code, with one click in a document at most. */
export function enterScanMode(): boolean {
  if (entered || !isAt(platforms.xiaohongshu.hosts.creator) || !/^\/login\/?$/.test(location.pathname)) return false
  const text = textOf(document.body)
  if (SHOWS_CODE.test(text)) return (entered = true)
  if (!/手机号|短信登录/.test(text)) return false
  const corner = only(all('img').filter(isSwitch))
  if (!corner) return false
  entered = true
  corner.click()
  return true
}

function isSwitch(picture: HTMLElement): boolean {
  const { position, right, top, cursor } = getComputedStyle(picture)
  const { width, height } = picture.getBoundingClientRect()
  const inCorner = position === 'absolute' && right === '0px' && top === '0px'
  return width === 64 && height === 64 && inCorner && cursor === 'pointer' && isVisible(picture)
}
