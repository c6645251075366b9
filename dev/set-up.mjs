// Makes a machine that has only Node and npm ready: packages, a browser, FFmpeg and a Chinese font.
// Plain JavaScript, because it runs before anything is installed.
import { spawnSync } from 'node:child_process'
import { existsSync, readFileSync, statSync } from 'node:fs'
import { fileURLToPath } from 'node:url'

const root = fileURLToPath(new URL('..', import.meta.url))
const run = (program, args, options = {}) =>
  spawnSync(program, args, { cwd: root, stdio: 'inherit', shell: process.platform === 'win32', ...options }).status ===
  0
const found = (program, ...args) =>
  spawnSync(program, args, { stdio: 'ignore', shell: process.platform === 'win32' }).status === 0
const changed = file => statSync(`${root}/${file}`, { throwIfNoEntry: false })?.mtimeMs ?? 0

function fail(line) {
  console.error(line)
  process.exit(1)
}

const OLDEST = '20.18.1'
if (process.versions.node.localeCompare(OLDEST, 'en', { numeric: true }) < 0)
  fail(`需要 Node ${OLDEST} 或更新的版本，这里是 ${process.version}`)

const INSTALLED = 'node_modules/.package-lock.json'

/** Are the packages there? When npm runs twice at a time, its list of them can be all that is left. */
function isInstalled() {
  if (changed(INSTALLED) < changed('package-lock.json')) return false
  const { packages } = JSON.parse(readFileSync(`${root}/${INSTALLED}`, 'utf8'))
  return Object.keys(packages).every(place => existsSync(`${root}/${place}`))
}

if (!isInstalled()) {
  // Whoever interrupts it waits for npm to take back what it has begun, or the next one would lose its packages to it.
  process.on('SIGINT', () => {})
  if (!run('npm', ['ci', '--no-audit', '--no-fund'])) fail('npm ci 未能完成，请检查网络后重试')
  process.removeAllListeners('SIGINT')
}

const browsers = [
  process.env.LANYIN_BROWSER,
  '/Applications/Google Chrome.app/Contents/MacOS/Google Chrome',
  '/Applications/Microsoft Edge.app/Contents/MacOS/Microsoft Edge',
  'C:\\Program Files\\Google\\Chrome\\Application\\chrome.exe',
  'C:\\Program Files (x86)\\Microsoft\\Edge\\Application\\msedge.exe',
]
// Here whatever is missing can be installed without asking.
const apt = process.platform === 'linux' && process.getuid() === 0 && found('apt-get', '--version')
const debian = apt && readFileSync('/etc/os-release', 'utf8').includes('\nID=debian')
const needs = [
  {
    there: () =>
      browsers.some(path => path && existsSync(path)) ||
      ['chromium', 'google-chrome', 'microsoft-edge'].some(name => found(name, '--version')),
    packages: ['chromium'],
    by: { darwin: 'brew install --cask google-chrome', win32: 'winget install Google.Chrome' },
  },
  {
    // Draws videos and tests quicker; nothing depends on it.
    there: () => !debian || found('chromium-headless-shell', '--version'),
    packages: ['chromium-headless-shell'],
    optional: true,
    by: {},
  },
  {
    // A screen for the tests of real windows; without it they are left out.
    there: () => !debian || ['Xvfb', 'openbox', 'wmctrl', 'xprop'].every(name => found('which', name)),
    packages: ['xvfb', 'openbox', 'wmctrl', 'x11-utils'],
    optional: true,
    by: {},
  },
  {
    there: () => found('ffmpeg', '-version') && found('ffprobe', '-version'),
    packages: ['ffmpeg'],
    by: { darwin: 'brew install ffmpeg', win32: 'winget install Gyan.FFmpeg' },
  },
  {
    there: () =>
      process.platform !== 'linux' || !!spawnSync('fc-list', [':lang=zh-cn'], { encoding: 'utf8' }).stdout?.trim(),
    packages: ['fontconfig', 'fonts-noto-cjk'],
    by: {},
  },
  {
    there: () =>
      process.platform !== 'linux' ||
      !!spawnSync('fc-list', [':charset=1f600:color=true'], { encoding: 'utf8' }).stdout?.trim(),
    packages: ['fonts-noto-color-emoji'],
    by: {},
  },
  {
    // Shows what the browser has no dialog for; Windows and macOS bring their own helper along.
    there: () => process.platform !== 'linux' || !process.env.DISPLAY || found('zenity', '--version'),
    packages: ['zenity'],
    by: {},
  },
]
const missing = needs.filter(need => !need.there())
if (missing.length) {
  const packages = missing.filter(need => !need.optional).flatMap(need => need.packages)
  const extras = missing.filter(need => need.optional).flatMap(need => need.packages)
  const commands = missing.flatMap(need => need.by[process.platform] ?? [])
  if (apt) {
    const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' }
    const install = names =>
      !names.length || run('apt-get', ['install', '-y', '-qq', '--no-install-recommends', ...names], { env })
    run('apt-get', ['update', '-qq'], { env })
    if (!install(packages)) fail(`请先安装：apt-get install ${packages.join(' ')}`)
    install(extras)
  } else fail(`请先安装：${commands.join(' && ') || `sudo apt-get install ${packages.join(' ')}`}`)
}
