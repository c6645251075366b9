import { homedir } from 'node:os'
import { join } from 'node:path'
import services from '../../config/cloud-services.json' with { type: 'json' }
import { type StartOptions, start } from './main.ts'

// The process: what it was started with, read in one place.

const { env, platform } = process

// Work in the background that fails has told its own story; it must not take the window with it.
process.on('unhandledRejection', error => console.error(error))

const home: { [platform in NodeJS.Platform]?: string } = {
  win32: env.APPDATA ?? join(homedir(), 'AppData/Roaming'),
  darwin: join(homedir(), 'Library/Application Support'),
}

/** Runs the application until the user has closed it. Development may give it another machine for its models. */
export async function run(machine?: StartOptions['machine']): Promise<never> {
  const application = await start({
    folder:
      env.VOCARET_PROFILE ||
      join(home[platform] ?? env.XDG_CONFIG_HOME ?? join(homedir(), '.config'), 'VocaretElectron'),
    server: services.server || env.LANYIN_SERVER || '',
    serverAddress: services.server && services.serverAddress,
    product: { ...services, paymentGateway: env.LANYIN_PAYMENTS || services.paymentGateway },
    // For development only.
    platforms: env.LANYIN_PLATFORMS,
    headless: env.LANYIN_HEADLESS === '1',
    debuggingPort: env.LANYIN_DEBUGGING_PORT === undefined ? undefined : Number(env.LANYIN_DEBUGGING_PORT),
    machine,
  })
  if (application) {
    for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, application.quit)
    await application.ended
  }
  process.exit()
}
