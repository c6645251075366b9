// Holds the folders apart: each imports from itself, from src/shared, and from what stands in its line here.
import { readdirSync, readFileSync } from 'node:fs'
import { dirname, join, relative, resolve } from 'node:path'
import { platformIds } from '../src/shared/publishing/platforms.ts'

/** Folders and files of src/desktop and src/page, or packages; "node" stands for all that comes with Node. */
const desktop: Record<string, string> = {
  'launch.ts': 'process.ts',
  'process.ts': 'node config main.ts',
  'main.ts': 'node config application.ts bridge local window browser',
  'application.ts':
    'node config bridge task-kinds.ts open-publishing.ts publishing opening local library tasks account window',
  'open-publishing.ts': 'node bridge publishing platforms platforms/accounts platforms/engine tasks account window',
  bridge:
    'node ws publishing works opening autopilot deletion library render narration tasks account window browser base',
  'task-kinds.ts': 'publishing autopilot library render narration tasks',
  publishing:
    'node platforms/accounts platforms/engine works deletion library tasks models account window browser base',
  platforms: `platforms/engine ${platformIds.map(id => `platforms/${id}`).join(' ')}`,
  'platforms/accounts': 'node config platforms platforms/engine account browser base',
  'platforms/engine': 'node config browser base',
  ...Object.fromEntries(platformIds.map(id => [`platforms/${id}`, 'node platforms/engine browser base'])),
  works: 'node undici @photostructure/sqlite narration models base',
  opening: 'node deletion library tasks base',
  autopilot: 'render narration tasks models base',
  deletion: 'node library tasks base',
  library: 'node narration tasks models window base',
  local: 'node sherpa-onnx-node yauzl narration tasks models account base',
  render: 'node acorn subset-font narration tasks models browser base',
  narration: 'node tasks models account base',
  tasks: 'node models account base',
  models: 'node account',
  account: 'node base',
  window: 'node devtools-protocol browser base',
  browser: 'node devtools-protocol base',
  base: 'node undici',
}
const page: Record<string, string> = {
  'main.ts': 'globals.ts wiring.ts frame kit',
  'globals.ts': 'screens frame host state kit',
  'wiring.ts': 'screens player frame state kit',
  screens: 'lit-html player frame host state kit',
  player: 'lit-html frame host state kit',
  frame: 'lit-html host state kit',
  host: 'state kit',
  state: '',
  kit: 'lit-html lucide-static',
}
/** What no menu leads to. Nothing that is shipped may import from here. */
const earlier: Record<string, string> = {
  'earlier/shared': '',
  'earlier/demo': '',
  'earlier/back-end': 'earlier/shared node undici desktop/works desktop/models desktop/window desktop/base',
  'earlier/studio': 'earlier/shared earlier/demo lit-html page/screens page/player page/frame page/state page/kit',
  'earlier/workbench': 'earlier/shared earlier/demo lit-html page/kit',
}
const lines: Record<string, string> = { 'src/shared': '' }
for (const [name, allowed] of Object.entries(desktop)) lines[`src/desktop/${name}`] = allowed
for (const [name, allowed] of Object.entries(page)) lines[`src/page/${name}`] = allowed
for (const [name, allowed] of Object.entries(earlier)) lines[`src/${name}`] = allowed

/** The longest that matches: a folder in a folder may have a line of its own. */
const folderOf = (file: string) =>
  Object.keys(lines)
    .filter(name => file === name || file.startsWith(`${name}/`))
    .sort((a, b) => b.length - a.length)[0]

/** What an import is called in the table. */
function nameOf(file: string, from: string): string {
  if (!from.startsWith('.')) return from.startsWith('node:') ? 'node' : from.match(/^(@[^/]+\/)?[^/]+/)![0]
  const target = relative('.', resolve(dirname(file), from)).replaceAll('\\', '/')
  if (target.startsWith('config/') || target === 'package.json') return 'config'
  return folderOf(target) ?? target
}

const IMPORTS = /(?:^(?:import|export|\}) .*\bfrom |^import |\bimport\()'([^'\n]+)'/gm

const faults: string[] = []
for (const name of readdirSync('src', { recursive: true, encoding: 'utf8' })) {
  const file = join('src', name).replaceAll('\\', '/')
  if (!file.endsWith('.ts') || file.endsWith('.test.ts')) continue
  const own = folderOf(file)
  if (!own) {
    faults.push(`${file}: give its folder a line in dev/check-imports.ts`)
    continue
  }
  const side = own.replace('src/', '') in earlier ? 'src/' : own.startsWith('src/page/') ? 'src/page/' : 'src/desktop/'
  const allowed = lines[own]!.split(' ').filter(Boolean)
  for (const [, from] of readFileSync(file, 'utf8').matchAll(IMPORTS)) {
    const used = nameOf(file, from!)
    if (used === own || used === 'src/shared' || allowed.includes(used.replace(side, ''))) continue
    const may = allowed.length ? `only ${allowed.join(', ')} and src/shared` : 'nothing but src/shared'
    faults.push(`${file} must not import ${from}: ${own} uses ${may}`)
  }
}
console.log(faults.length ? faults.join('\n') : 'imports: every folder keeps to its own')
process.exit(faults.length ? 1 : 0)
