import { once } from 'node:events'
import {
  createReadStream,
  existsSync,
  mkdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { createServer } from 'node:https'
import type { AddressInfo } from 'node:net'
import { basename, join } from 'node:path'
import { Transform } from 'node:stream'
import { setTimeout as pause } from 'node:timers/promises'
import { rangeFor } from '../../../src/desktop/base/byte-range.ts'
import { hashFile } from '../../../src/desktop/base/digest.ts'
import type { CatalogResource, PackageAddress, PackCatalogue } from '../../../src/desktop/local/types.ts'
import { zip } from '../../package/zip.ts'
import { makeCertificate } from '../platforms/server/certificate.ts'
import { makeModels } from './make.ts'
import { HOST, type StorePlace } from './reach-store.ts'

// A real pack of small models, and the store that it is fetched from.

const VERSION = 'small-1'
const STORE = `https://${HOST}/win32-x64/`

export interface PackStore extends StorePlace {
  catalogue: PackCatalogue
  /** What the account server answers for each package. */
  packages: Record<string, PackageAddress>
  stop(): Promise<void>
}

interface StoreOptions {
  /** Keeps the pack for another time. */
  folder: string
  /** Bytes in a second, so that somebody can watch it. */
  pace?: number
}

export async function startPackStore({ folder, pace }: StoreOptions): Promise<PackStore> {
  const list = join(folder, 'catalogue.json')
  if (!existsSync(list)) writeFileSync(list, JSON.stringify(await makePack(folder)))
  const catalogue = JSON.parse(readFileSync(list, 'utf8')) as PackCatalogue
  const { key, cert } = makeCertificate(HOST)
  const server = createServer({ key, cert }, (request, response) => {
    const file = join(folder, basename(request.url!))
    if (!existsSync(file)) return response.writeHead(404).end()
    const { size } = statSync(file)
    const { start, end } = rangeFor(request.headers.range ?? 'bytes=0-', size)!
    response.writeHead(206, { 'content-range': `bytes ${start}-${end}/${size}`, 'content-length': end + 1 - start })
    const slowly = new Transform({
      transform: (piece, _, done) => void pause(pace ? (1000 * piece.length) / pace : 0).then(() => done(null, piece)),
    })
    createReadStream(file, { start, end }).pipe(slowly).pipe(response)
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  const addressOf = ({ id, size, sha256 }: PackCatalogue['packages'][number]): [string, PackageAddress] => [
    id,
    { url: `${STORE}${VERSION}/${id}`, size, sha256, version: VERSION },
  ]
  return {
    ...{ catalogue, port: (server.address() as AddressInfo).port, certificate: cert },
    packages: Object.fromEntries(catalogue.packages.map(addressOf)),
    async stop() {
      const closed = new Promise(resolve => server.close(resolve))
      server.closeAllConnections()
      await closed
    },
  }
}

/** The packages, named after their ids, beside the list of them. */
async function makePack(folder: string): Promise<PackCatalogue> {
  const [made, laid] = [join(folder, 'models'), join(folder, 'archive')]
  for (const path of [made, laid]) rmSync(path, { recursive: true, force: true })
  await makeModels(made)
  const place = (name: string) => `Resources/models/resource-${name}`
  mkdirSync(join(laid, 'Resources', 'models'), { recursive: true })
  renameSync(join(made, 'voice'), join(laid, place('02')))
  renameSync(join(made, 'ear'), join(laid, place('03')))
  const factsOf = async (file: string) => ({ size: statSync(file).size, sha256: await hashFile(file) })
  const filesIn = (path: string, names: string[]) =>
    Promise.all(names.map(async name => ({ path: name, ...(await factsOf(join(path, name))) })))

  const voice = ['encoder.onnx', 'decoder.onnx', 'vocoder.onnx', 'tokens.txt', 'lexicon.txt']
  const resources: CatalogResource[] = [
    {
      ...{ id: 'qwen-vision', kind: 'qwen', model: 'small-chat', work: ['SCRIPT'], folder: place('04') },
      files: (await filesIn(made, ['chat.gguf', 'eyes.gguf'])).map((file, i) => ({
        ...file,
        path: ['core.gguf', 'vision.gguf'][i]!,
      })),
    },
    {
      ...{ id: 'qwen-tts', kind: 'tts', model: 'small-voice', work: ['SPEECH'], folder: place('02') },
      files: await filesIn(join(laid, place('02')), voice),
    },
    {
      ...{ id: 'whisper-small', kind: 'asr', model: 'small-ear', work: ['ASR'], folder: place('03') },
      files: await filesIn(join(laid, place('03')), ['model.onnx', 'tokens.txt']),
    },
  ]
  const unpackedBytes = resources
    .slice(1)
    .reduce((sum, { files }) => files.reduce((all, { size }) => all + size, sum), 0)
  await zip(laid, join(folder, 'base-v1'))
  renameSync(join(made, 'chat.gguf'), join(folder, 'core'))
  renameSync(join(made, 'eyes.gguf'), join(folder, 'vision'))
  return {
    ...{ version: VERSION, store: STORE, resources },
    packages: [
      {
        ...{ id: 'base-v1', type: 'archive', unpackedBytes, holds: ['qwen-tts', 'whisper-small'] },
        ...(await factsOf(join(folder, 'base-v1'))),
      },
      ...(await Promise.all(
        ['core', 'vision'].map(async id => ({
          ...{ id, type: 'file' as const, target: `${place('04')}/${id}.gguf` },
          ...(await factsOf(join(folder, id))),
        })),
      )),
    ],
  }
}
