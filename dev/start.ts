// Opens the application as its users get it. Without an account server in the configuration, development services
// play one for as long as the application runs. With --local-models this machine passes for one that runs models itself.
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { parseArgs } from 'node:util'
import configuration from '../config/cloud-services.json' with { type: 'json' }
import { buildDesktop, programs } from './build/build.ts'
import { buildPage } from './build/build-page.ts'
import { startAtHome } from './stand-ins/at-home.ts'
import { startPackStore } from './stand-ins/local-models/store.ts'
import { startPlatforms } from './stand-ins/platforms/server/start.ts'

const { env, platform } = process
if (platform === 'linux' && !env.DISPLAY && !env.WAYLAND_DISPLAY) {
  console.error('这台机器没有显示器，窗口无法打开。可以在这里运行 npm run demo：不需要窗口，直接生成一条示例成片。')
  process.exit(1)
}

const root = fileURLToPath(new URL('..', import.meta.url))
const kept = join(root, 'build', 'services')
mkdirSync(kept, { recursive: true })
const { values } = parseArgs({ options: { 'local-models': { type: 'boolean' } } })
const packs = values['local-models'] ? await startPackStore(join(kept, 'local-models')) : undefined
const machine = join(kept, 'machine.json')
if (packs) {
  packs.pace = 40 // slow enough to be seen
  writeFileSync(machine, JSON.stringify(packs))
}
const launch = packs ? 'dev/stand-ins/local-models/launch.ts' : programs.launch
const [services, platforms] = await Promise.all([
  configuration.server ? undefined : startAtHome(kept, packs && { packages: packs.packages }),
  env.LANYIN_PLATFORMS ? undefined : startPlatforms(),
  buildPage(),
  buildDesktop({ entryPoints: { ...programs, launch } }),
])

const application = spawn(process.execPath, [join(root, 'build/desktop/launch.js')], {
  env: {
    LANYIN_PLATFORMS: platforms?.settingsFile,
    ...env,
    LANYIN_MACHINE: packs && machine,
    LANYIN_SERVER: services?.origin,
    LANYIN_PAYMENTS: services?.paymentGateway,
  },
  stdio: 'inherit',
})
process.on('SIGINT', () => {}) // the terminal has interrupted the application as well, and that still has to save
process.on('SIGTERM', () => application.kill())
const [status] = await once(application, 'exit')
await Promise.all([services?.stop(), platforms?.stop()])
packs?.stop()
process.exit(status ?? 1)
