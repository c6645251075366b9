import { readlinkSync, rmSync, statfsSync } from 'node:fs'
import { hostname } from 'node:os'
import { join } from 'node:path'

// On Linux a browser writes into its profile on which computer it runs, and never opens one that names another. That may
// be a folder which was copied while it was open, or this computer before it was renamed. On macOS it writes the same, but
// takes such a profile over by itself: there each network may give the computer another name.

/** What `statfs` tells of ext4, xfs, btrfs, f2fs, zfs, bcachefs, overlayfs and tmpfs: no other computer writes there. */
const LOCAL = new Set([0xef53, 0x58465342, 0x9123683e, 0xf2f52010, 0x2fc12fc1, 0xca451a4e, 0x794c7630, 0x1021994])

/** Makes a profile free that can't be in use; refuses one that may be open on another computer. */
export function dropForeignLock(
  profile: string,
  kind = () => statfsSync(profile).type,
  platform: string = process.platform,
): void {
  if (platform !== 'linux') return
  const lock = join(profile, 'SingletonLock')
  let holder: string
  try {
    holder = readlinkSync(lock) // the computer's name, a hyphen and the number of its process
  } catch {
    return // nobody has it open
  }
  const computer = holder.slice(0, holder.lastIndexOf('-'))
  if (computer === hostname()) return
  if (!LOCAL.has(kind()))
    throw new Error(
      `数据目录正在另一台电脑（${computer}）上使用，请先在那里关闭岚音；如果那里没有运行，请删除 ${lock} 后重试`,
    )
  rmSync(lock)
}
