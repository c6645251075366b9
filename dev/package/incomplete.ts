import { spawnSync } from 'node:child_process'
import { dialogCommand } from '../../src/desktop/window/system-dialogs.ts'

/** Ends a start for which files are missing: opened inside the zip, taken out of its folder, or cleared by a scanner. */
export function endIncomplete(): never {
  const message = '请先完整解压安装包，再打开岚音口播'
  const [program, ...args] = dialogCommand(process.platform, { kind: 'error', title: '岚音启动失败', message })
  console.error(message)
  spawnSync(program, args, { windowsHide: true })
  process.exit(1)
}
