import { once } from 'node:events'
import { existsSync, mkdirSync, readFileSync } from 'node:fs'
import { createServer } from 'node:https'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { hash } from '../../../src/desktop/base/digest.ts'
import type { BundlePackage, PackageAddress, PackCatalogue, SlotKind } from '../../../src/desktop/local/types.ts'
import { makeCertificate } from '../platforms/server/certificate.ts'
import { makeModels } from './make.ts'
import { zip } from './zip.ts'

// A pack of small models, and the store that it is downloaded from.

const VERSION = 'small-1'
const PIECE = 64 << 10 // bytes
const MODELS = 'Resources/models'

const resources: { kind: SlotKind; folder: string; from: string; files: string[]; work?: ['SCRIPT'] }[] = [
  // It knows one answer, which is a script.
  { kind: 'qwen', folder: 'resource-04', from: '.', files: ['chat.gguf', 'eyes.gguf'], work: ['SCRIPT'] },
  {
    kind: 'tts',
    folder: 'resource-02',
    from: 'voice',
    files: ['tokens.txt', 'lexicon.txt', 'encoder.onnx', 'decoder.onnx', 'vocoder.onnx'],
  },
  { kind: 'asr', folder: 'resource-03', from: 'ear', files: ['tokens.txt', 'model.onnx'] },
]

export interface PackStore {
  catalogue: PackCatalogue
  /** For the account server, which tells where each package is. */
  packages: Record<string, PackageAddress>
  /** Whom a client of the store has to trust. */
  certificate: string
  /** Milliseconds that a piece takes; one that is on its way hears of a change. */
  pace: number
  stop(): void
}

/** The models are made once in a folder. */
export async function startPackStore(folder: string): Promise<PackStore> {
  mkdirSync(folder, { recursive: true })
  if (!existsSync(join(folder, 'ear', 'model.onnx'))) await makeModels(folder)
  const catalogued = resources.map(({ kind, folder: place, from, files, work }) => ({
    id: kind,
    kind,
    work,
    model: `small-${kind}`,
    folder: `${MODELS}/${place}`,
    files: files.map(path => {
      const content = readFileSync(join(folder, from, path))
      return { path, content, size: content.length, sha256: hash(content) }
    }),
  }))
  const [language, ...others] = catalogued
  const archived = others.flatMap(({ folder, files }) =>
    files.map(({ path, content }) => ({ name: `${folder}/${path}`, content })),
  )
  const archive = zip(archived)
  const contents = new Map([
    ['base-v1', archive],
    ...language!.files.map(({ path, content }) => [path, content] as const),
  ])
  const packages: BundlePackage[] = [
    {
      id: 'base-v1',
      type: 'archive',
      size: archive.length,
      sha256: hash(archive),
      holds: ['tts', 'asr'],
      unpackedBytes: archived.reduce((sum, { content }) => sum + content.length, 0),
    },
    ...language!.files.map(
      ({ path, size, sha256 }): BundlePackage => ({
        id: path,
        type: 'file',
        target: `${language!.folder}/${path}`,
        size,
        sha256,
      }),
    ),
  ]

  const { key, cert } = makeCertificate('localhost')
  const server = createServer({ key, cert }, async ({ url = '', headers }, answer) => {
    const content = contents.get(url.slice(`/${VERSION}/`.length))
    if (!content) return void answer.writeHead(404).end()
    const [, first, last] = /^bytes=(\d+)-(\d+)$/.exec(headers.range ?? '')!.map(Number) as [number, number, number]
    answer.writeHead(206, { 'content-range': `bytes ${first}-${last}/${content.length}` })
    for (let at = first; at <= last && !answer.destroyed; at += PIECE) {
      answer.write(content.subarray(at, Math.min(at + PIECE, last + 1)))
      for (let waited = 0; waited < store.pace && !answer.destroyed; waited += 50) await pause(50)
    }
    answer.end()
  })
  await once(server.listen(0, 'localhost'), 'listening')
  const address = `https://localhost:${(server.address() as AddressInfo).port}/`
  const store: PackStore = {
    catalogue: {
      version: VERSION,
      store: address,
      packages,
      resources: catalogued.map(({ files, ...resource }) => ({
        ...resource,
        files: files.map(({ content, ...file }) => file),
      })),
    },
    packages: Object.fromEntries(
      packages.map(({ id, size, sha256 }) => [
        id,
        { url: `${address}${VERSION}/${id}`, size, sha256, version: VERSION },
      ]),
    ),
    certificate: cert,
    pace: 0,
    stop() {
      server.close()
      server.closeAllConnections()
    },
  }
  return store
}
