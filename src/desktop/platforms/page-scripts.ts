import { readFileSync } from 'node:fs'
import type * as scripts from './in-page/main.ts'
import type { PlatformSettings } from './settings.ts'

/** The scripts that run in pages of the platforms, by the names under which they are called there. */
export type PageScripts = typeof scripts

const bundle = new URL('../../../build/in-page/platforms.js', import.meta.url)
let text: string | undefined

/** An expression that installs the scripts in a page and whose value holds them. */
export function pageScripts({ browserArguments: _, ...settings }: PlatformSettings): string {
  text ??= readFileSync(bundle, 'utf8')
  return `(PLATFORMS => { ${text}\nreturn pageScripts })(${JSON.stringify(settings)})`
}
