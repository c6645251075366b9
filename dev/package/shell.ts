import { mkdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import application from '../../package.json' with { type: 'json' }
import type { Programs } from './folder.ts'
import { icns } from './icon.ts'
import type { System } from './systems.ts'
import { windowsProgram } from './windows-program.ts'

// What the user clicks, in the form of each system.

const { productName, version } = application

export interface Shell extends Pick<Programs, 'node' | 'ownNode'> {
  /** The application's folder in the one that the user gets. */
  app: string
  scratch: string
}

export const shells: Record<System['platform'], (shell: Shell) => Promise<void>> = {
  async win32({ app, node, ownNode, scratch }) {
    writeFileSync(join(app, '..', `${productName}.exe`), await windowsProgram(node, ownNode, scratch))
    write(join(app, '..', FIRST_TIME), WINDOWS_STOPS)
  },

  async darwin({ app }) {
    const contents = join(app, '../..')
    write(join(contents, 'Info.plist'), INFORMATION)
    write(join(contents, 'Resources/icon.icns'), await icns())
    write(join(contents, 'MacOS/lanyin'), MAC_START, 0o755)
    write(join(contents, '../..', FIRST_TIME), MAC_STOPS)
  },

  // A program that is only unpacked has neither name nor icon there: users make a link to it.
  async linux({ app }) {
    const start = '#!/bin/sh\ncd "$(dirname "$(readlink -f "$0")")/app" && exec ./node boot.cjs\n'
    write(join(app, '..', productName), start, 0o755)
  },
}

function write(file: string, content: string | Buffer, mode = 0o644): void {
  mkdirSync(dirname(file), { recursive: true })
  writeFileSync(file, content, { mode })
}

// Both systems stop a downloaded program that nobody has signed.
const FIRST_TIME = '首次打开.txt'
const WINDOWS_STOPS = `\ufeff请先完整解压安装包，再打开“${productName}.exe”。\r
如果 Windows 提示“Windows 已保护你的电脑”，请点“更多信息”，再点“仍要运行”。\r
`
const MAC_STOPS = `请打开“${productName}”。如果 macOS 提示无法验证它，请点“完成”，
再打开“系统设置 → 隐私与安全性”，在“安全性”一栏点“仍要打开”。
`

// It ends at once, and the application goes on in a group of its own: macOS starts nothing that runs already, but the
// second start is what shows the window again.
const MAC_START = `#!/bin/sh
set -m
cd "$(dirname "$0")/../Resources/app" && ./node boot.cjs </dev/null >/dev/null 2>&1 &
`

// The window is the browser's, which has its own place in the Dock: LSUIElement keeps an empty second one away.
const INFORMATION = `<?xml version="1.0" encoding="UTF-8"?>
<!DOCTYPE plist PUBLIC "-//Apple//DTD PLIST 1.0//EN" "http://www.apple.com/DTDs/PropertyList-1.0.dtd">
<plist version="1.0">
<dict>
  <key>CFBundleExecutable</key><string>lanyin</string>
  <key>CFBundleIconFile</key><string>icon</string>
  <key>CFBundleIdentifier</key><string>example.lanyin.desktop</string>
  <key>CFBundleInfoDictionaryVersion</key><string>6.0</string>
  <key>CFBundleName</key><string>${productName}</string>
  <key>CFBundleDisplayName</key><string>${productName}</string>
  <key>CFBundlePackageType</key><string>APPL</string>
  <key>CFBundleShortVersionString</key><string>${version}</string>
  <key>CFBundleVersion</key><string>${version}</string>
  <key>LSMinimumSystemVersion</key><string>11.0</string>
  <key>LSRequiresNativeExecution</key><true/>
  <key>LSUIElement</key><true/>
</dict>
</plist>
`
