import { existsSync } from 'node:fs'
import { homedir } from 'node:os'
import { delimiter, join } from 'node:path'
import { fileURLToPath } from 'node:url'

// The browser that owns the application's windows: the one that a setting names, the one shipped with the
// application, Chrome or Edge where they install themselves, else whatever the path holds.

const shipped = fileURLToPath(new URL('../../../browser/', import.meta.url))

const places: { [platform in NodeJS.Platform]?: string[] } = {
  darwin: [
    join(shipped, 'Chromium.app/Contents/MacOS/Chromium'),
    ...['/Applications', join(homedir(), 'Applications')].flatMap(folder =>
      ['Google Chrome', 'Microsoft Edge', 'Chromium'].map(name => join(folder, `${name}.app/Contents/MacOS/${name}`)),
    ),
  ],
  win32: [
    join(shipped, 'chrome.exe'),
    ...[process.env.PROGRAMFILES, process.env['PROGRAMFILES(X86)'], process.env.LOCALAPPDATA].flatMap(folder =>
      folder
        ? [join(folder, 'Google/Chrome/Application/chrome.exe'), join(folder, 'Microsoft/Edge/Application/msedge.exe')]
        : [],
    ),
  ],
  linux: [join(shipped, 'chrome')],
}
const names =
  process.platform === 'win32'
    ? ['chrome.exe', 'msedge.exe', 'chromium.exe']
    : ['google-chrome', 'microsoft-edge', 'chromium', 'chromium-browser']

const onPath = (programs: string[]): string | undefined =>
  programs
    .flatMap(name => (process.env.PATH ?? '').split(delimiter).map(folder => join(folder, name)))
    .find(file => existsSync(file))

export function findBrowser(setting = process.env.LANYIN_BROWSER): string {
  const found = setting || places[process.platform]?.find(file => existsSync(file)) || onPath(names)
  if (!found) throw new Error('没有找到可用的浏览器，请安装 Google Chrome 或 Microsoft Edge 后重试')
  return found
}

/** For pages without a window: a browser made for only that starts in half the time. */
export const findHeadlessBrowser = (setting = process.env.LANYIN_BROWSER): string =>
  setting || onPath(['chromium-headless-shell', 'chrome-headless-shell']) || findBrowser()
