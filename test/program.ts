import { join } from 'node:path'

/** How Node starts a program: as it was bundled before all tests, or from its source when a test is started alone. */
export const program = (file: string): string[] =>
  process.env.LANYIN_TESTS_BUILT ? [join('build/tests', file.replace(/ts$/, 'js'))] : ['--import', 'tsx', file]
