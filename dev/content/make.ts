// Makes the media and lists in resources/ anew; words choose: presenters voices music sounds fonts styles words workbench
import { execFileSync } from 'node:child_process'
import { existsSync, readFileSync } from 'node:fs'
import { fileURLToPath } from 'node:url'
import type { Catalog } from '../../src/shared/library/catalog.ts'
import { inResources, writeJson } from './files.ts'
import { makeFonts } from './fonts.ts'
import { makeMusic } from './music.ts'
import { makePresenters } from './presenters.ts'
import { makeSounds } from './sounds.ts'
import { makeStyleExamples } from './style-examples.ts'
import { makeVoices } from './voices.ts'
import { makeWords } from './words.ts'
import { makeWorkbenchMedia } from './workbench.ts'

const words = process.argv.slice(2)
/**
 * Without words every part is made; a word that names no part matches nothing and is passed over
 * in silence.
 */
const asked = (word: string) => !words.length || words.includes(word)

const file = inResources('catalog.json')
/**
 * The old catalogue is read first so that making one list keeps the other: with just `music`
 * asked, `voices` is written back as it was read. Without a file both lists begin empty.
 */
const catalog: Catalog = existsSync(file) ? JSON.parse(readFileSync(file, 'utf8')) : { voices: [], music: [] }
if (asked('voices')) catalog.voices = await makeVoices()
if (asked('music')) catalog.music = await makeMusic()
// Written on each run that gets this far, even if neither list was asked for. If making voices or
// music throws, the old catalogue stays as it was.
writeJson(catalog, 'catalog.json')
if (asked('presenters')) await makePresenters()
if (asked('sounds')) await makeSounds()
if (asked('fonts')) await makeFonts()
if (asked('styles')) await makeStyleExamples()
if (asked('words')) {
  await makeWords()
  // A process of its own reads the words just made.
  execFileSync('npx', ['tsx', fileURLToPath(new URL('line-breaks.ts', import.meta.url))], { stdio: 'inherit' })
}
if (asked('workbench')) await makeWorkbenchMedia()
