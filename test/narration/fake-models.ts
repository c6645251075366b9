import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { TestContext } from 'node:test'
import { hash } from '../../src/desktop/base/digest.ts'
import type { Gateway } from '../../src/desktop/models/gateway.ts'
import {
  type Answer,
  type Given,
  type HttpCall,
  httpCall,
  type ModelRoute,
  proven,
} from '../../src/desktop/models/routes.ts'
import { narrationKinds } from '../../src/desktop/narration/kinds.ts'
import { Engine } from '../../src/desktop/tasks/engine.ts'

// Models without a model: each test says what a route answers, and reads what was asked.

export interface Asked extends Pick<HttpCall, 'method'> {
  route: string
  json: Record<string, unknown> // the body, when it is no form
  form: Buffer
}
type Reply = (call: Asked) => unknown

export interface FakeModels {
  engine: Engine
  /** The routes that were asked, with their method. */
  asked: string[]
  /** What a route answers from now on; the most particular beginning of a route counts. */
  answers: Record<string, Reply>
  reopen(): Engine
}

export function fakeModels(t: TestContext, answers: Record<string, Reply>): FakeModels {
  const root = mkdtempSync(join(tmpdir(), 'narration #%03d-')) // names that FFmpeg has words for
  const asked: string[] = []
  const call = async <R extends ModelRoute>(name: R, given: Given<R>): Promise<Answer<R>> => {
    const { method, path: route, type, body } = httpCall(name, given)
    asked.push(`${method} ${route}`)
    const key = Object.keys(answers)
      .filter(known => route.startsWith(known))
      .sort((a, b) => b.length - a.length)[0]
    if (!key) throw Object.assign(new Error(`no answer for ${route}`), { status: 404 })
    const isForm = type !== 'application/json'
    const json = isForm || !body ? {} : JSON.parse(body.toString())
    const answer = await answers[key]!({ route, method, json, form: isForm ? body! : Buffer.alloc(0) })
    return proven(name, answer as Answer<R>)
  }
  const gateway: Gateway = {
    call: call as Gateway['call'],
    isMetered: () => true,
    run: (_task, body) => body(),
    admit: async () => {},
    material: (_id, body) => body(),
    inScope: () => false,
    cancelUnsubmitted: async () => ({}),
  }
  const open = () => Object.assign(new Engine(root, { kinds: narrationKinds }), { gateway })
  const engine = open()
  t.after(async () => {
    await Promise.allSettled(engine.inflight.values())
    await engine.save()
    rmSync(root, { recursive: true, force: true })
  })
  return { engine, asked, answers, reopen: open }
}

/** A tone as a WAV file of 24 kHz. */
export function tone(seconds: number): Buffer {
  const samples = Math.round(seconds * 24_000)
  const wav = Buffer.alloc(44 + samples * 2)
  wav.write('RIFF', 0)
  wav.writeUInt32LE(36 + samples * 2, 4)
  wav.write('WAVEfmt ', 8)
  wav.writeUInt32LE(16, 16)
  wav.writeUInt16LE(1, 20)
  wav.writeUInt16LE(1, 22)
  wav.writeUInt32LE(24_000, 24)
  wav.writeUInt32LE(48_000, 28)
  wav.writeUInt16LE(2, 32)
  wav.writeUInt16LE(16, 34)
  wav.write('data', 36)
  wav.writeUInt32LE(samples * 2, 40)
  for (let n = 0; n < samples; n++) wav.writeInt16LE(Math.round(8000 * Math.sin(n / 10)), 44 + n * 2)
  return wav
}

/** A job that has just succeeded with these bytes. */
export const finished = (bytes: Buffer, result: object = {}) => ({
  status: 'succeeded',
  download_available: true,
  result: { bytes: bytes.length, sha256: hash(bytes), ...result },
})
