import { spawn } from 'node:child_process'
import { dirname, join } from 'node:path'
import { findBrowser } from '../../../src/desktop/browser/find-browser.ts'
import platforms from './platforms.json' with { type: 'json' }
import { startPlatforms } from './server/start.ts'

// Starts the stand-ins and a browser that can reach them, to be used by hand.

const { browserArguments, settingsFile, control, stop } = await startPlatforms()
const pages = Object.values(platforms).map(({ hosts }) => `https://${hosts.creator}/`)
console.log(`Settings: ${settingsFile}\nControl:  ${control}\nPages:    ${pages.join('\n          ')}`)

const profile = join(dirname(settingsFile), 'browser')
const asRoot = process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : []
const options = [
  `--user-data-dir=${profile}`,
  '--no-first-run',
  '--disable-features=Translate',
  ...asRoot,
  ...browserArguments,
]
const browser = spawn(findBrowser(), [...options, ...pages], { stdio: 'ignore' })
browser.on('error', error => console.log(`No browser: ${error.message}`))
browser.on('exit', stop)
