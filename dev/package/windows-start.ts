// Inside Windows' program: runs `app/boot.cjs` beside it. A single executable can load only what Node brings, and names
// itself twice.
import { existsSync } from 'node:fs'
import { createRequire } from 'node:module'
import { dirname, join } from 'node:path'
import { endIncomplete } from './incomplete.ts'

const boot = join(dirname(process.execPath), 'app', 'boot.cjs')
if (!existsSync(boot)) endIncomplete()
process.argv.splice(1, 1)
createRequire(boot)(boot)
