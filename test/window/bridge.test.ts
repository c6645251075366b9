import assert from 'node:assert/strict'
import { once } from 'node:events'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { WebSocket } from 'ws'
import { until } from '../until.ts'
import { openFixture } from './fixture.ts'

test('the page calls the back end', async t => {
  const refusal = Object.assign(new Error('积分不足'), {
    code: 'INSUFFICIENT_BALANCE',
    status: 402,
    balance: 3,
    retryAfter: 0,
  })
  const { main, page, folder } = await openFixture(t, {
    account: {
      run: async () => {
        throw refusal
      },
    },
    write: { gated: true, run: async () => assert.fail('not ready') },
    publishingCall: {
      run: async (_: string, [workId, { bytes }]: [string, { bytes: Uint8Array }]) => [
        workId,
        bytes.length,
        bytes.at(-1),
      ],
    } as never,
  })

  assert.equal(await page.run(() => firstSeen === creatorHost && Object.isFrozen(creatorHost)), true)
  assert.deepEqual(await page.run(() => creatorHost!.saveMaterial('m-1', { title: '春日' })), {
    name: 'saveMaterial',
    args: ['m-1', { title: '春日' }],
  })

  const failed = (call: () => Promise<unknown>) => page.run(call)
  const { code, status, balance, retryAfter } = (await failed(() =>
    creatorHost!.account().catch(error => error),
  )) as typeof refusal
  assert.deepEqual([code, status, balance, retryAfter], ['INSUFFICIENT_BALANCE', 402, 3, 0])
  const unready = await failed(() => creatorHost!.write({ direction: '', projectId: '' }).catch(error => error.code))
  assert.equal(unready, 'LOCAL_RESOURCES_NOT_READY')

  // A picked file arrives as its path, one made in memory has none.
  const film = join(folder, '样本 a.mp4')
  writeFileSync(film, 'film')
  const { objectId } = await page.call(() => {
    const input = document.createElement('input')
    input.type = 'file'
    document.body.append(input)
    return input
  })
  await page.send('DOM.setFileInputFiles', { objectId, files: [film] })
  const imported = await page.run(() => {
    const [picked] = document.querySelector('input')!.files!
    return creatorHost!.importMaterials('p-1', undefined, [picked!, new File(['x'], 'recording.wav')])
  })
  assert.deepEqual(imported, {
    name: 'importMaterials',
    args: ['p-1', null, [film, '']],
  })

  // So do bytes, wherever they stand in a call.
  const echoed = await page.run(() => {
    const picture = new Uint8Array(3 << 20).fill(7)
    return creatorHost!.publishingCall('importDroppedPublishCover', ['w-1', { bytes: picture }])
  })
  assert.deepEqual(echoed, ['w-1', 3 << 20, 7])

  const moved = { operation: 'material' as const, materials: [] }
  await page.run(() => {
    const heard: unknown[] = []
    Object.assign(window, { heard })
    const stop = creatorHost!.onProgress(event => heard.push(event))
    creatorHost!.onWindowState(state => heard.push(state))
    Object.assign(window, { stop })
  })
  const heard = () => page.run(() => (window as unknown as { heard: unknown[] }).heard)
  main.push('onProgress', moved)
  main.push('onWindowState', { maximized: 'yes' } as never)
  main.push('onWindowState', { maximized: true, fullscreen: false })
  await until('two events', async () => (await heard()).length > 1)
  await page.run(() => (window as unknown as { stop(): void }).stop())
  main.push('onProgress', moved)
  await page.run(() => creatorHost!.appInfo())
  assert.deepEqual(await heard(), [moved, { maximized: true, fullscreen: false }])
})

test('a large answer arrives whole, in whatever parts it was made', async t => {
  const LARGE = 300_000
  let asked = 0
  const { page } = await openFixture(t, {
    resources: {
      async *run() {
        asked++
        yield { executionMode: 'cloud' }
        yield { tasks: Array(LARGE).fill(0) }
        if (asked > 2) throw new Error('素材校验失败')
        yield { materials: Array(LARGE).fill(1), gone: ['a'] }
      },
    } as never,
    creationTasks: { run: async () => Array(LARGE).fill(2) },
  })
  const ask = () =>
    page.run(async () => {
      const [answer, rows] = await Promise.all([creatorHost!.resources(), creatorHost!.creationTasks('c-1')])
      const { executionMode, tasks, materials, gone } = answer
      return [executionMode, tasks.length, materials.length, gone, rows.length]
    })
  const whole = ['cloud', LARGE, LARGE, ['a'], LARGE]
  assert.deepEqual(await ask(), whole)
  assert.equal(asked, 1, 'it is asked for while the page loads')
  assert.deepEqual(await ask(), whole)
  assert.equal(await page.run(() => creatorHost!.resources().catch(({ message }) => message)), '素材校验失败')
})

test('nobody else does', async t => {
  const { main, page } = await openFixture(t, {}, 'linux')

  // A sealed frame tries every way; a frame of our own origin gets no bridge of its own.
  const intruder = `<script>
    const reached = [typeof creatorHost]
    try { reached.push(typeof parent.creatorHost) } catch (error) { reached.push(error.name) }
    const socket = new WebSocket('${main.origin.replace('http', 'ws')}/guessed')
    socket.onopen = socket.onerror = ({ type }) => parent.postMessage([...reached, type].join(), '*')
  </script>`
  const attempts = await page.run(
    srcdoc =>
      new Promise(resolve => {
        addEventListener('message', ({ data }) => resolve(data))
        document.body.append(Object.assign(document.createElement('iframe'), { sandbox: 'allow-scripts', srcdoc }))
      }),
    intruder,
  )
  assert.equal(attempts, 'undefined,SecurityError,error')
  const inner = await page.run(
    () =>
      new Promise(resolve => {
        const frame = Object.assign(document.createElement('iframe'), { src: '/' })
        frame.onload = () => resolve(typeof (frame.contentWindow as typeof globalThis | null)?.creatorHost)
        document.body.append(frame)
      }),
  )
  assert.equal(inner, 'undefined')

  const program = new WebSocket(`${main.origin}/guessed`, { origin: main.origin })
  program.on('error', () => {})
  const [, response] = await once(program, 'unexpected-response')
  assert.equal(response.statusCode, 403)

  // Plain refusals: no record of a failed operation.
  const refused = await page.run(() =>
    creatorHost!.windowState().catch((error: unknown) => error instanceof Error && error.message),
  )
  assert.equal(refused, '无效窗口调用')
})
