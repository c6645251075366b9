/*
 * Builds the Linux folder that users receive and starts it through a desktop link, with almost
 * nothing in its environment. The folder is made from the built page, this Node and the machine's
 * own FFmpeg programs; the page is then driven through the profile folder until the login appears.
 * Closing the page must end the application with a clean exit code. Last, the packed font cutter
 * is loaded from the folder and tried by itself.
 */
import assert from 'node:assert/strict'
import { execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, readdirSync, readFileSync, symlinkSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { pathToFileURL } from 'node:url'
import { makeFolder } from '../../dev/package/folder.ts'
import { systems } from '../../dev/package/systems.ts'
import { findBrowser } from '../../src/desktop/browser/find-browser.ts'
import { posterFont } from '../../src/desktop/render/composition/document.ts'
import { builtPage } from '../built-page.ts'
import { removeFolder } from '../remove-folder.ts'
import { drivenPage } from './drive.ts'

/**
 * `false` lets the test run; a string skips it and is reported as the reason.
 */
const skip = process.platform === 'linux' && process.arch === 'x64' ? false : 'packs the folder for Linux'
const which = (program: string) => execFileSync('which', [program], { encoding: 'utf8' }).trim()

test('the folder that users get starts on a machine that has nothing but a browser', { skip }, async t => {
  const place = mkdtempSync(join(tmpdir(), 'packed-'))
  t.after(() => removeFolder(place))
  await builtPage()
  const folder = join(place, 'folder')
  const programs = {
    node: process.execPath,
    ownNode: process.execPath,
    ffmpeg: which('ffmpeg'),
    ffprobe: which('ffprobe'),
  }
  await makeFolder(folder, systems['linux-x64']!, { ...programs, licences: {} })

  const profile = join(place, 'profile')
  const desktop = join(place, '桌面上的岚音')
  // The target is relative and is resolved from the folder that holds the link, here `place`.
  symlinkSync('folder/岚音口播/岚音口播', desktop)
  // `env` replaces the inherited environment instead of adding to it, so there is no `PATH`
  // through which programs of this machine could be found.
  const application = spawn(desktop, {
    env: {
      LANYIN_BROWSER: findBrowser(),
      LANYIN_HEADLESS: '1',
      LANYIN_DEBUGGING_PORT: '0',
      VOCARET_PROFILE: profile,
    },
    stdio: 'inherit',
  })
  // Listens before the page is closed; an exit that came earlier than the listener would be
  // missed, and the wait would not end.
  const ended = once(application, 'exit')
  const page = await drivenPage(profile)
  await page.waitForSelector('#account-username') // presenters were taken over with the FFmpeg inside
  await page.close()
  // Exit code 0 and no signal: it ended by itself and was not killed.
  assert.deepEqual(await ended, [0, null])

  // What is only read for the first drawing finds its engine there.
  const scripts = join(folder, systems['linux-x64']!.app, 'build/desktop')
  // Found by the start of its name, as the rest of the file name is not fixed here.
  const cutter = readdirSync(scripts).find(name => name.startsWith('subset-font'))!
  const { default: subset } = await import(pathToFileURL(join(scripts, cutter)).href)
  assert.ok((await subset(readFileSync(posterFont.file), '字')).length < 10_000)
})
