import { buildPage } from '../dev/build/build-page.ts'

let built: Promise<unknown> | undefined

/** The page and the scripts for the platforms' pages: built before all tests, or by one that is started alone. */
export async function builtPage(): Promise<void> {
  if (!process.env.LANYIN_PAGE_BUILT) await (built ??= buildPage())
}
