import type { Mirrors } from '../../browser/platform-window.ts'
import type { PlatformSettings } from '../engine/settings.ts'

// The usual host of the creator page's scripts fails at times. Three others have the same versioned files.

const FILES = /^\/kos\/nlav11104\/(static\/ks-cp|onvideo-cp\/static)\/.*\.(js|css|woff2?|ttf|svg|png|jpe?g|webp)$/

export function staticMirrors({ kuaishou }: PlatformSettings): Mirrors {
  const { staticFiles: host, mirror1, mirror2, mirror3 } = kuaishou.hosts
  const mirrors = [mirror1, mirror2, mirror3]
  let current = 0
  return {
    host,
    addressOf(address) {
      const url = new URL(address)
      if (url.protocol !== 'https:' || url.host !== host || !FILES.test(url.pathname)) return
      url.host = mirrors[current]!
      return url.href
    },
    next() {
      if (current === mirrors.length - 1) return false
      current++
      return true
    },
    reset() {
      current = 0
    },
  }
}

export const mirrorMessages = {
  reloading: '快手发布页加载失败，正在切换备用资源节点',
  unloadable: '快手官方发布页加载失败，多个静态资源节点均不可用；尚未上传或提交',
}
