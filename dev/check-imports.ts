// Holds the layers apart: a file may import only from its own layer and from those further down its list.
import { readdirSync, readFileSync } from 'node:fs'
import { dirname, join, relative, resolve } from 'node:path'

const desktop = [
  'launch.ts',
  'main.ts',
  'application.ts',
  'bridge',
  'task-kinds.ts',
  'publishing',
  'platforms',
  'works',
  'opening',
  'autopilot',
  'deletion',
  'library',
  'local',
  'render',
  'narration',
  'tasks',
  'models',
  'account',
  'window',
  'browser',
  'base',
].map(name => `src/desktop/${name}`)
const page = ['main.ts', 'wiring.ts', 'globals.ts', 'screens', 'player', 'frame', 'host', 'state', 'kit'].map(
  name => `src/page/${name}`,
)
const lists = [
  [...desktop, 'src/shared'],
  [...page, 'src/shared'],
]

const layerOf = (file: string, list: string[]) =>
  list.findIndex(layer => file === layer || file.startsWith(`${layer}/`))
const isTest = (file: string) => file.endsWith('.test.ts')

const faults: string[] = []
for (const name of readdirSync('src', { recursive: true, encoding: 'utf8' })) {
  const file = join('src', name).replaceAll('\\', '/')
  if (!file.endsWith('.ts') || isTest(file)) continue
  const list = lists.find(layers => layerOf(file, layers) >= 0)
  if (!list) {
    faults.push(`${file}: no layer holds this file`)
    continue
  }
  for (const [, from] of readFileSync(file, 'utf8').matchAll(/(?:from|import)\s*\(?\s*'([^']+)'/g)) {
    if (!from!.startsWith('.')) {
      if (file.startsWith('src/shared/') && from!.startsWith('node:'))
        faults.push(`${file}: src/shared is pure, not ${from}`)
      continue
    }
    const target = relative('.', resolve(dirname(file), from!)).replaceAll('\\', '/')
    const to = layerOf(target, list)
    if (target.startsWith('src/') && (to < 0 || to < layerOf(file, list)))
      faults.push(`${file} must not import ${target}`)
    if (/^(dev|bench|test)\//.test(target)) faults.push(`${file} must not import ${target}`)
  }
}
console.log(faults.length ? faults.join('\n') : 'imports: every layer keeps its place')
process.exit(faults.length ? 1 : 0)
