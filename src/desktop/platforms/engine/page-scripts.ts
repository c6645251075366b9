import { readFileSync } from 'node:fs'
import type { PlatformId } from '../../../shared/publishing/platforms.ts'
import type { PlatformSite, PublishRun } from './publish-run.ts'
import type { PlatformSettings } from './settings.ts'

// The scripts that run in pages of the platforms: a bundle for each, with names of its own.

const texts = new Map<PlatformId, string>()

function textOf(platform: PlatformId): string {
  const bundle = new URL(`../../../../build/in-page/${platform}.js`, import.meta.url)
  const text = texts.get(platform) ?? readFileSync(bundle, 'utf8')
  texts.set(platform, text)
  return text
}

/** An expression that installs a platform's scripts in a page and whose value holds them. */
export function pageScripts({ browserArguments: _, ...settings }: PlatformSettings, platform: PlatformId): string {
  return `(PLATFORMS => { ${textOf(platform)}\nreturn pageScripts })(${JSON.stringify(settings)})`
}

interface CallingPage {
  call<Result>(script: string, argument?: unknown, options?: CallOptions): Promise<Result>
}
interface CallOptions {
  readOnly?: boolean
  limit?: number
}

// biome-ignore lint/suspicious/noExplicitAny: each script says what it takes
type Script = (argument: any) => unknown
type Names<Scripts> = { [Name in keyof Scripts]: Scripts[Name] extends Script ? Name & string : never }[keyof Scripts]
type Called<Script> = Script extends (...args: infer Arguments) => infer Result ? [Arguments, Awaited<Result>] : never

/** Looks at a delivery's page, as long as it stands on the platform's site. `name` is the platform's. */
export const prober =
  <State>(name: string, isOurs = ({ origin }: URL, site: PlatformSite) => origin === site.origin) =>
  ({ page, site }: PublishRun): Promise<State> => {
    if (!page?.open || !URL.canParse(page.url) || !isOurs(new URL(page.url), site))
      return Promise.reject(new Error(`${name}窗口尚未准备好`))
    return page.call<State>('pageProbe', undefined, { readOnly: true })
  }

/** Calls the scripts of one platform, as its bundle exports them. */
export const caller =
  <Scripts>() =>
  <Name extends Names<Scripts>>(
    page: CallingPage,
    script: Name,
    argument?: Called<Scripts[Name]>[0][0],
    options?: CallOptions,
  ): Promise<Called<Scripts[Name]>[1]> =>
    page.call(script, argument, options)
