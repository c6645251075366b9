/*
 * Runs the pack against a store and engines played in memory, with real files in temporary
 * folders. openPack() builds one small catalogue and its archive; a test then changes the
 * catalogue, the queue of faults or the broken engine, starts a pack and waits in settled() for
 * its operation to end. The bytes that the store counts show whether a download was resumed,
 * repeated or spared. Some later tests call download(), extract() and roomFor() directly.
 */
import assert from 'node:assert/strict'
import { randomBytes } from 'node:crypto'
import fs, {
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import test, { type TestContext } from 'node:test'
import { type ZipEntry, zip } from '../../../../dev/stand-ins/local-models/zip.ts'
import { until } from '../../../../test/until.ts'
import { hash } from '../../base/digest.ts'
import { engineError } from '../local-failure.ts'
import type { BundlePackage, Download, PackCatalogue, PackOptions, Runtime, SlotKind, System } from '../types.ts'
import { roomFor } from './disk-plan.ts'
import { download } from './download.ts'
import { extract } from './extract.ts'
import { ModelPack } from './pack.ts'

const STORE = 'https://packs.example/win32-x64/'
const GB = 2 ** 30

function folderOf(t: TestContext): string {
  const folder = mkdtempSync(join(tmpdir(), '资源 包-'))
  t.after(() => rmSync(folder, { recursive: true }))
  return folder
}

interface Store {
  files: Record<string, Buffer>
  /** Bytes of its answers. */
  sent: number
  /** What happens to the next requests instead of an answer. */
  faults: ((answer: () => Download) => Download | Promise<Download>)[]
  fetch: System['fetch']
}

function openStore(files: Record<string, Buffer>): Store {
  const store: Store = {
    files,
    sent: 0,
    faults: [],
    async fetch(url, { headers = {}, signal }) {
      const [, first, last] = headers.Range!.match(/^bytes=(\d+)-(\d+)$/)!.map(Number)
      // Looked up at each request, so a test may swap the whole map later.
      const file = store.files[url]!
      // Both ends of a Range header are inclusive, but subarray() leaves its end out.
      const body = file.subarray(first, last! + 1)
      // Bytes are counted in full when the answer is made, even if its body is then cut short. A
      // fault that doesn't call `answer` counts nothing.
      const answer = () => {
        store.sent += body.length
        return answerOf(url, 206, pieces(body, signal!), `bytes ${first}-${last}/${file.length}`)
      }
      return store.faults.length ? store.faults.shift()!(answer) : answer()
    },
  }
  return store
}

const answerOf = (url: string, status: number, body: AsyncIterable<Uint8Array>, range = '', length = 0): Download => ({
  url,
  status,
  body,
  headers: { get: name => ({ 'content-range': range, 'content-length': `${length}` })[name] || null },
})

/**
 * Looks at the signal before each piece of 100,000 bytes, so an abort takes effect between pieces.
 * With `until` below the length it ends in an error, as a broken connection does.
 */
async function* pieces(body: Uint8Array, signal?: AbortSignal, until = body.length) {
  for (let at = 0; at < until; at += 100_000) {
    signal?.throwIfAborted()
    yield body.subarray(at, Math.min(at + 100_000, until))
  }
  if (until < body.length) throw new Error('terminated')
}

/**
 * 9,000,000 bytes are a little more than one range of 8,388,608, so `core` takes two requests, the
 * second for 611,392 bytes. The other two fit into one each.
 */
const [core, voice, ear] = [9_000_000, 300_000, 1000].map(length => randomBytes(length)) as [Buffer, Buffer, Buffer]
const file = (path: string, bytes: Buffer) => ({ path, size: bytes.length, sha256: hash(bytes) })

/** A pack of one file and one archive, on a machine whose engines are played. */
function openPack(t: TestContext) {
  // Holds the files of two resources, and a program that the catalogue doesn't name until a test
  // adds `programs`.
  const base = zip([
    { name: 'Resources/models/resource-02/', mode: 0o040755 },
    { name: 'Resources/models/resource-02/decoder.onnx', content: voice },
    { name: 'Resources/models/resource-03/model.onnx', content: ear },
    { name: 'Runtime/voice/python.exe' },
  ])
  const store = openStore({ [`${STORE}3/core.gguf`]: core, [`${STORE}3/base.zip`]: base })
  const resource = (kind: SlotKind, folder: string, ...files: ReturnType<typeof file>[]) => ({
    id: kind,
    kind,
    model: `small-${kind}`,
    folder: `Resources/models/${folder}`,
    files,
  })
  const catalogue: PackCatalogue = {
    version: '3',
    store: STORE,
    packages: [
      {
        id: 'base-v1',
        type: 'archive',
        unpackedBytes: 301_000,
        holds: ['tts', 'asr'],
        size: base.length,
        sha256: hash(base),
      },
      {
        id: 'core',
        type: 'file',
        target: 'Resources/models/resource-04/core.gguf',
        size: core.length,
        sha256: hash(core),
      },
    ],
    resources: [
      { ...resource('qwen', 'resource-04', file('core.gguf', core)), minVramMB: 6000 },
      resource('tts', 'resource-02', file('decoder.onnx', voice)),
      resource('asr', 'resource-03', file('model.onnx', ear)),
    ],
  }
  const folder = folderOf(t)
  const checked: SlotKind[] = []
  const machine = { catalogue, store, folder, checked, broken: undefined as SlotKind | 'card' | undefined }
  const runtime = {
    // `broken` is read at each call, so a test can break or mend an engine after the pack has
    // started.
    async check(kind: SlotKind | 'card') {
      if (kind === machine.broken) throw engineError('', 'LOCAL_NO_CARD')
      if (kind !== 'card') checked.push(kind)
    },
    stop: async () => {},
  } as unknown as Runtime
  const names: Record<string, string> = { 'base-v1': 'base.zip', core: 'core.gguf' }
  const options: PackOptions = {
    system: { platform: 'win32', arch: 'x64', memory: 0, disk: 100 * GB, run: undefined as never, fetch: store.fetch },
    runtime,
    catalogue,
    folder,
    defaultRoot: join(folder, 'models'),
    async resourceDownload(id) {
      const { size, sha256 } = catalogue.packages.find(bundled => bundled.id === id)!
      return { url: `${STORE}${catalogue.version}/${names[id]}`, size, sha256, version: catalogue.version }
    },
    assertMayPrepare() {},
  }
  // Returns the same object, not a copy, because `check` above and the tests must see one
  // `broken`. Each start() makes another pack over the same folder and options, as a restart
  // would.
  return Object.assign(machine, { options, start: () => new ModelPack(options) })
}

/** Until nothing runs any more. */
async function settled(pack: ModelPack): Promise<string> {
  // The first look comes at once, so the operation has to be under way before this is called.
  // Otherwise the status is returned as it stands.
  while (pack.snapshot().operation) await new Promise(resolve => setTimeout(resolve, 5))
  const { status, message } = pack.snapshot().bundle
  return `${status} ${message}`
}

test('a pack is fetched once, whatever ends in the middle, and enabled when all of it has started', async t => {
  const machine = openPack(t)
  const { store, catalogue } = machine
  const first = machine.start()
  assert.equal(first.readiness(), 'needed')
  // The first answer is the whole archive, which is installed before `core` begins. The second is
  // core's first range, and the pause falls into it.
  store.faults = [
    answer => answer(),
    answer => {
      first.pause()
      return answer()
    },
  ]
  first.prepare()
  assert.match(await settled(first), /^paused 已暂停，继续时从 \d+ MB 处接着下载$/)
  await first.close()

  const next = machine.start()
  next.recheck()
  assert.match(await settled(next), /^paused/, 'a pause holds')
  // A rejected fetch is a lost connection: it is tried again after 500 milliseconds and uses up
  // none of the four tries.
  store.faults = [() => Promise.reject(new Error('no network')), answer => answer()]
  next.prepare()
  next.pause()
  next.prepare() // before the pause is over
  assert.equal(await settled(next), 'ready 资源已就绪，可开始创作')
  const all = catalogue.packages.reduce((sum, { size }) => sum + size, 0)
  // The store counts a called-off range in full, so up to 8,388,608 bytes may be counted twice.
  assert.ok(store.sent <= all + (8 << 20), 'only the request that was called off is made again')
  // Both packs share this list: the paused one never came as far as starting an engine.
  assert.deepEqual(machine.checked, ['qwen', 'tts', 'asr'])
  assert.deepEqual(readFileSync(next.models().qwen!.files[0]!), core)
  assert.deepEqual(readFileSync(join(next.models().tts!.folder, 'decoder.onnx')), voice)
  assert.ok(!existsSync(join(next.snapshot().root, 'downloads')))
  const card = (maxVramMB: number) => ({ maxVramMB }) as Parameters<typeof next.capabilities>[0]
  // 8000 meets the 6000 that `qwen` asks for. 4000 doesn't, which leaves the work of `tts` and
  // `asr`.
  assert.ok(next.capabilities(card(8000)).has('SCRIPT') && !next.capabilities(card(8000)).has('TALK_720'))
  assert.deepEqual([...next.capabilities(card(4000))], ['SPEECH', 'ASR'])

  const elsewhere = join(machine.folder, '另一台电脑')
  mkdirSync(elsewhere)
  // Files are recorded by absolute path, so no record fits the new place. Each file is read again
  // and passes by its digest.
  renameSync(next.snapshot().root, join(elsewhere, 'models'))
  machine.options.defaultRoot = join(elsewhere, 'models')
  store.sent = 0
  const there = machine.start()
  there.recheck()
  assert.equal(await settled(there), 'ready 资源已就绪，可开始创作')
  assert.equal(store.sent, 0, 'it came along with the data')
})

test('only what is damaged is fetched anew, and a folder tells itself what it holds', async t => {
  const machine = openPack(t)
  const pack = machine.start()
  const run = async (begin: () => void, bytes: number) => {
    machine.store.sent = 0
    begin()
    assert.match(await settled(pack), /^ready/)
    assert.equal(machine.store.sent, bytes)
  }
  const [base, whole] = machine.catalogue.packages.map(({ size }) => size) as [number, number]
  await run(() => pack.prepare(), base + whole)

  const decoder = join(pack.models().tts!.folder, 'decoder.onnx')
  // A new time alone makes the record void. The file is then hashed, found right and recorded with
  // that time, and nothing is sent.
  utimesSync(decoder, 1, 1)
  assert.equal(pack.readiness(), 'unusable')
  await run(() => pack.prepare(), 0)
  writeFileSync(decoder, randomBytes(voice.length))
  utimesSync(decoder, 1, 1) // nothing tells but its content
  assert.equal(pack.readiness(), 'ready')
  // The decoder is part of the archive, so the whole archive comes again, but `core` doesn't.
  await run(() => pack.repair(), base)

  const { root } = pack.snapshot()
  await pack.setRoot(root)
  assert.equal(pack.readiness(), 'ready')
  const moved = join(machine.folder, '另一个')
  // The copies are right but have no record under their new paths, so they don't count until they
  // have been hashed.
  cpSync(root, moved, { recursive: true })
  await pack.setRoot(moved)
  assert.equal(pack.readiness(), 'unusable')
  await run(() => pack.prepare(), 0)
  assert.ok(pack.models().qwen!.files[0]!.startsWith(moved))
  await assert.rejects(pack.setRoot('models'), /有效目录/)
  symlinkSync(root, join(machine.folder, 'link'), 'junction')
  // The link is a parent of the chosen folder, not the folder itself, and is refused all the same.
  await assert.rejects(pack.setRoot(join(machine.folder, 'link', 'x')), /符号链接/)
})

test('an update takes over what it has under another name, and leaves nothing behind', async t => {
  const machine = openPack(t)
  const { catalogue, store } = machine
  const pack = machine.start()
  pack.prepare()
  await settled(pack)
  // Both paths are taken now, because the packs share the catalogue object that is changed below.
  const [model] = pack.models().qwen!.files as [string]
  const ears = join(pack.models().asr!.folder, 'model.onnx')
  const [base, file] = catalogue.packages as [BundlePackage, Extract<BundlePackage, { type: 'file' }>]
  catalogue.version = '4'
  // The target says where the file is put, and the resource's path where models() looks for it, so
  // both get the same `2`. The digest stays, which lets the old file be renamed.
  catalogue.packages = [{ ...base, holds: ['tts'] } as BundlePackage, { ...file, target: `${file.target}2` }]
  catalogue.resources = catalogue.resources.filter(({ kind }) => kind !== 'asr')
  catalogue.resources[0]!.files[0]!.path += '2'
  store.sent = 0
  const next = machine.start()
  assert.equal(next.readiness(), 'unusable', 'nobody waits for an update')
  next.recheck()
  assert.match(await settled(next), /^ready/)
  assert.deepEqual([store.sent, existsSync(model), existsSync(`${model}2`), existsSync(ears)], [0, false, true, false])
})

test("a drive's own folder can hold the pack, though Windows refuses to make it", async t => {
  const pack = openPack(t).start()
  const drive = folderOf(t)
  const { mkdir } = fs.promises
  // Without the sync, named imports of the built-in module would keep calling the real mkdir().
  const set = (make: typeof mkdir) => {
    fs.promises.mkdir = make
    syncBuiltinESMExports()
  }
  t.after(() => set(mkdir))
  // Refuses this one path. Others go to the real function, captured before the swap.
  set(((path: string, options: object) =>
    path === drive ? Promise.reject(new Error('EPERM')) : mkdir(path, options)) as typeof mkdir)
  await pack.setRoot(drive)
  pack.prepare()
  assert.match(await settled(pack), /^ready/)
})

test('where an engine does not start, the cloud serves until it does, whatever else changes', async t => {
  const machine = openPack(t)
  const pack = machine.start()
  const noCard = 'error 创作引擎无法使用这台电脑的显卡。请更新 NVIDIA 显卡驱动后重新检查'
  // install() checks the card before it looks at the disk or asks for a byte.
  machine.broken = 'card'
  pack.prepare()
  assert.equal(await settled(pack), noCard)
  assert.equal(machine.store.sent, 0, 'nothing comes that would be of no use')
  // The card passes now, so everything is downloaded and the failure comes from starting an
  // engine. The message is the same because the fake throws one error for both.
  machine.broken = 'tts'
  pack.prepare()
  assert.equal(await settled(pack), noCard)
  machine.catalogue.version = '4'
  machine.store.files = Object.fromEntries(
    Object.entries(machine.store.files).map(([url, bytes]) => [url.replace('/3/', '/4/'), bytes]),
  )
  // Neither a new pack, nor a newer version, nor another folder clears the earlier failure.
  const updated = machine.start()
  await updated.setRoot(join(machine.folder, 'other'))
  assert.equal(updated.readiness(), 'unusable')
  machine.broken = undefined
  updated.recheck()
  assert.equal(updated.readiness(), 'unusable', 'nobody waits for it')
  assert.match(await settled(updated), /^ready/)

  machine.broken = 'qwen'
  // `doubted` takes readiness away at once, before the check has found anything.
  updated.recheck({ doubted: true })
  assert.equal(updated.readiness(), 'unusable')
  assert.equal(await settled(updated), noCard)
  machine.broken = undefined
  updated.recheck()
  await settled(updated)
  assert.equal(updated.readiness(), 'ready')
})

test('a program is run when it is the one that the catalogue names, and laid out anew when it does not run', async t => {
  const machine = openPack(t)
  const { options, catalogue, store } = machine
  const [base] = catalogue.packages as [Extract<BundlePackage, { type: 'archive' }>]
  const path = 'Runtime/voice/python.exe'
  // Once named here, the program is among the files known by their digests, and is also run with
  // its `check` arguments.
  base.programs = [{ name: '配音运行环境', ...file(path, Buffer.alloc(0)), check: ['--version'] }]
  const pack = machine.start()
  let isBroken = false
  options.system.run = async program => {
    assert.equal(readFileSync(program, 'utf8'), '')
    if (isBroken) throw new Error('damaged')
    return { stdout: '3.11' }
  }
  const run = async (begin: () => void, sent: number) => {
    store.sent = 0
    begin()
    const ended = await settled(pack)
    assert.equal(store.sent, sent)
    return ended
  }
  pack.prepare()
  assert.match(await settled(pack), /^ready/)
  writeFileSync(join(pack.snapshot().root, path), 'something else')
  assert.match(await run(() => pack.recheck(), base.size), /^ready/)
  isBroken = true
  // Every digest is right but the program fails when run, so the archive comes once more. When it
  // still fails, the error is told instead of going round again.
  assert.equal(await run(() => pack.repair(), base.size), 'error 配音运行环境不可用，请点击修复')
})

test('what can not be fetched is told of', async t => {
  // With nothing there yet, at least 25 GB are asked for, so a disk with 24 GB is refused although
  // this pack is tiny.
  const cases: [expected: string, change: (machine: ReturnType<typeof openPack>) => void][] = [
    [
      '目标磁盘空间不足，安装还需约 25 GB 可用空间，请清理磁盘或更换资源目录',
      ({ options }) => (options.system.disk = 24 * GB),
    ],
    [
      '无法写入该目录，请选择其它目录',
      ({ folder, options }) => {
        // A plain file in the place of a parent folder makes it impossible to create anything
        // below.
        writeFileSync(join(folder, 'taken'), '')
        options.defaultRoot = join(folder, 'taken', 'models')
      },
    ],
    ['资源清单与当前版本不匹配', ({ options }) => changeAddress(options, { version: '2' })],
    ['资源下载地址不正确', ({ options }) => changeAddress(options, { url: `${STORE}3/../2/core.gguf` })],
  ]
  await Promise.all(
    cases.map(async ([expected, change]) => {
      const machine = openPack(t)
      change(machine)
      const pack = machine.start()
      mkdirSync(join(machine.folder, 'model-resources-state.json')) // a full disk keeps no records either
      pack.prepare()
      assert.equal(await settled(pack), `error ${expected}`)
      assert.equal(pack.readiness(), 'unusable', 'the cloud serves')
    }),
  )
})

test('nobody waits for a store that is out of reach', async t => {
  const machine = openPack(t)
  // Far more than the four useless answers that end a download. Lost connections aren't counted,
  // so it goes on waiting.
  machine.store.faults = Array(99).fill(() => Promise.reject(new Error('no route')))
  const pack = machine.start()
  pack.prepare()
  assert.equal(pack.readiness(), 'needed')
  await until('the cloud serves', () => pack.readiness() === 'unusable')
  assert.equal(pack.snapshot().bundle.message, '网络连接已断开，恢复后自动继续下载')
  pack.pause()
  await settled(pack)
  assert.equal(pack.readiness(), 'unusable')
})

function changeAddress(options: PackOptions, wrong: object) {
  const { resourceDownload } = options
  options.resourceDownload = async id => ({ ...(await resourceDownload(id)), ...wrong })
}

test('a download survives its network and believes only what it asked for', async t => {
  const url = `${STORE}x`
  // Offers the whole file whatever range was asked for. `until` ends the body early while
  // content-length still names the full size.
  const whole = (until?: number) => () => answerOf(url, 200, pieces(core, undefined, until), '', core.length)
  // One object can serve several requests, because its length of 22 is refused before the body is
  // read.
  const page = answerOf(url, 200, pieces(Buffer.from('<html>维护中</html>')), '', 22)
  const halfway = (answer: Download) => ({ ...answer, body: pieces(core, undefined, 1_000_000) })
  // Seven faults exceed the four tries, yet the first two cases succeed: new bytes reset the
  // count, and a lost connection isn't counted. In the third, 8,388,608 bytes are there when the
  // whole file comes, so only the last 611,392 are added. In the fourth the whole file breaks off
  // at 8,000,000 each time, which adds nothing and uses up the tries. A range said to end at byte
  // 99 is exceeded by the first piece of 100,000.
  const cases: [faults: Store['faults'], result?: RegExp][] = [
    [Array(7).fill((answer: () => Download) => halfway(answer()))], // connections that end, each with some bytes
    [Array(7).fill(() => Promise.reject(new Error('offline')))],
    [[answer => answer(), () => page, whole()]], // a server that then knows no ranges
    [[answer => answer(), ...Array(4).fill(whole(8_000_000))], /下载连接中断/],
    [Array(4).fill(() => page), /下载响应无效/],
    [Array(4).fill(() => answerOf(url, 503, pieces(ear))), /下载服务返回 503/],
    [Array(4).fill((answer: () => Download) => ({ ...answer(), url: 'http://x/' })), /下载地址未使用 HTTPS/],
    [Array(4).fill(() => answerOf(url, 206, pieces(ear), `bytes 0-999/${1e9}`)), /下载断点响应不匹配/],
    [Array(4).fill(() => answerOf(url, 206, pieces(core), 'bytes 0-99/9000000')), /下载内容超出清单大小/],
    [Array(4).fill((answer: () => Download) => ({ ...answer(), body: pieces(Buffer.alloc(0)) })), /未返回数据/],
    [Array(2).fill(() => answerOf(url, 200, pieces(Buffer.alloc(core.length)), '', core.length)), /校验失败/],
  ]
  const folder = folderOf(t)
  for (const [i, [faults, result]] of cases.entries()) {
    const store = openStore({ [url]: core })
    store.faults = faults
    const target = join(folder, `${i}`)
    const wanted = { size: core.length, sha256: hash(core), address: async () => url }
    const loading = download(wanted, target, { fetch: store.fetch, signal: new AbortController().signal, pace: 0 })
    if (result) await assert.rejects(loading, result)
    else {
      await loading
      assert.deepEqual(readFileSync(target), core)
    }
  }
})

test('an archive comes to lie below its folder, or not at all', async t => {
  const folder = folderOf(t)
  const root = join(folder, 'root')
  const lay = async (...entries: ZipEntry[]) => {
    writeFileSync(join(folder, 'a.zip'), zip(entries))
    await extract(join(folder, 'a.zip'), root, new AbortController().signal)
  }
  await lay({ name: 'resource-manifest.json', content: '{}' }, { name: 'Resources/模型/a', content: '好' })
  assert.equal(readFileSync(join(root, 'Resources', '模型', 'a'), 'utf8'), '好')
  // Leads back out of the root: an entry below `Runtime` would land in `folder`.
  symlinkSync(folder, join(root, 'Runtime'), 'junction')
  // Some climb out or are absolute, some begin with an unexpected name, one passes through a link
  // and one is a link. The manifest's name with `.exe` after it fails because the pattern is
  // anchored at its end.
  const refused: ZipEntry[] = [
    ...['Resources/../../a', '/Resources/a', 'C:/a', 'Resources\\..\\a', 'Resources/a:b', 'Resources//a'].map(name => ({
      name,
    })),
    ...['other/a', 'resource-manifest.json.exe', 'Runtime/through-a-link'].map(name => ({ name })),
    { name: 'Resources/link', content: '/etc', mode: 0o120777 },
  ]
  for (const entry of refused)
    await assert.rejects(lay({ ...entry, content: entry.content ?? 'x' }), /资源|Error|invalid|path/, entry.name)
  // Seen from the root, `Resources/../../a` is `a` in `folder`, so a leak would show here.
  assert.ok(!existsSync(join(folder, 'a')) && !existsSync(join(folder, 'through-a-link')))
})

test('the disk has to hold an archive beside its content, but only for a while', () => {
  const archive = { size: 4 * GB, loaded: 1 * GB, unpackedBytes: 10 * GB }
  assert.equal(roomFor([], true), 0)
  // 3 GB still to load and 10 GB unpacked make 13, and the reserve adds half a GB.
  assert.equal(roomFor([archive], false), 13.5 * GB)
  // With the archive gone, 9 GB more are taken than at the start: 10 unpacked less the 1 that was
  // there. The next 6 make 15, which is above the first peak of 13.
  assert.equal(roomFor([archive, { size: 6 * GB, loaded: 0 }], false), 15.5 * GB)
  assert.equal(roomFor([{ size: 1, loaded: 0 }], true), 25 * GB)
})
