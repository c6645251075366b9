import type { ChildProcess } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { whenAwakeFor } from '../base/awake.ts'
import { http } from '../base/http.ts'
import { terminate } from '../base/programs.ts'
import { engineError } from './local-failure.ts'
import { complaintsOf, endOf, start } from './programs.ts'
import type { ServerMessage, ServerSettings } from './server/server.ts'
import type { InstalledModels, Runtime, RuntimeOptions, SlotKind, WorkerAnswer, WorkerKind } from './types.ts'
import { IMPOSSIBLE, type WorkerMessage, type WorkerModels } from './workers/worker.ts'
import { speakable } from './workers/writing-out.ts'

// One card for everybody: whatever uses it waits in one line, and the language model leaves it to the others. What only
// the processor does waits in a line of its own.

export const CONTEXT = 16_384 // tokens that the language model sees at once
const PORT = 18_761
const IDLE = 60_000 // milliseconds that the model stays loaded for another question
const LONGEST = 20 * 60_000 // of one worker
const LONGEST_START = 5 * 60_000 // of the server: gigabytes may come from a slow disk, but a driver may also hang
const LONGEST_ANSWER = 90_000 // of one word

type Line = 'card' | 'processor'
const lineOf: Record<SlotKind, Line> = { qwen: 'card', talk: 'card', tts: 'processor', asr: 'processor' }

export class LocalRuntime implements Runtime {
  readonly server: { baseUrl: string; apiKey: string }
  readonly #options: RuntimeOptions
  readonly #port: number
  readonly #last: Record<Line, Promise<unknown>> = { card: Promise.resolve(), processor: Promise.resolve() }
  readonly #workers = new Set<ChildProcess>()
  #waiting = 0 // for the card, or at work on it
  #release?: NodeJS.Timeout
  #server?: ChildProcess
  #serverEnded?: Promise<unknown>
  #closed = false

  constructor(options: RuntimeOptions) {
    this.#options = options
    this.#port = options.port ?? PORT
    this.server = { baseUrl: `http://127.0.0.1:${this.#port}/v1`, apiKey: randomBytes(32).toString('hex') }
  }

  get serverId(): number | undefined {
    return this.#server?.pid
  }

  run<T>(kind: SlotKind, work: (signal: AbortSignal) => Promise<T>, signal = new AbortController().signal): Promise<T> {
    return this.#inTurn(lineOf[kind], signal, async () => {
      if (kind === 'qwen') await this.#startServer(signal)
      else if (lineOf[kind] === 'card') await this.stop()
      return work(signal)
    })
  }

  #inTurn<T>(line: Line, signal: AbortSignal, work: () => Promise<T>): Promise<T> {
    if (signal.aborted) return Promise.reject(signal.reason)
    clearTimeout(this.#release)
    if (line === 'card') this.#waiting++
    const turn = this.#last[line].then(() => {
      signal.throwIfAborted()
      return work()
    })
    // If the server died of it, the next one in the line has to know.
    const over = turn.catch(() => line === 'card' && Promise.race([this.#serverEnded, pause(500)]))
    this.#last[line] = over.then(() => line === 'card' && this.#waiting--)
    const calledOff = new Promise<never>((_, reject) => {
      signal.addEventListener('abort', () => reject(signal.reason), { once: true })
    })
    // What ends with the application hasn't failed: the next start goes on with it.
    return Promise.race([turn.finally(() => this.#closed && new Promise(() => {})), calledOff])
  }

  async #startServer(signal: AbortSignal): Promise<void> {
    if (this.#server) return
    const [model, projector] = this.#options.models().qwen?.files ?? []
    if (!model) throw engineError('no language model')
    await this.#startProgram({ model, projector }, signal)
  }

  /** Starts the language model's program, and waits until it is ready for what it was started for. */
  async #startProgram(files: Pick<ServerSettings, 'model' | 'projector'>, signal: AbortSignal): Promise<void> {
    const server = start('server')
    this.#server = server
    const complaints = complaintsOf(server)
    const ended = endOf(server).then((): ServerMessage => {
      if (this.#server === server) this.#server = undefined
      return { message: complaints() }
    })
    this.#serverEnded = ended
    const callOff = () => terminate(server)
    signal.addEventListener('abort', callOff)
    const stopWaiting = whenAwakeFor(LONGEST_START, callOff)
    server.send({
      ...files,
      context: CONTEXT,
      card: this.#options.card(),
      port: this.#port,
      key: this.server.apiKey,
    } satisfies ServerSettings)
    const told = new Promise<ServerMessage>(resolve => server.once('message', message => resolve(message as never)))
    const answer = await Promise.race([told, ended])
    stopWaiting()
    signal.removeEventListener('abort', callOff)
    signal.throwIfAborted()
    if ('ready' in answer) return
    await ended
    const log = `${answer.message}\n${complaints()}`
    await this.#log('model-server.log', log)
    throw engineError(log, answer.code)
  }

  async check(kind: SlotKind | 'card', signal = new AbortController().signal): Promise<void> {
    if (kind === 'card' && !this.#options.card()) return
    if (kind === 'qwen' || kind === 'card')
      return this.#inTurn('card', signal, async () => {
        await this.stop() // one that has been running for long proves nothing
        if (kind === 'card') await this.#startProgram({}, signal)
        else await this.#startServer(signal).then(() => this.#ask(signal))
        if (kind === 'card') await this.stop()
        else await this.releaseWhenIdle(() => true)
      })
    const answer = await this.run(kind, stop => this.work(kind, '--check', stop), signal)
    if (answer.outcome === 'done') return
    await this.#log(`${kind}.log`, answer.log)
    throw engineError(answer.log)
  }

  /** A card may take a model and then fail at its first word. */
  async #ask(signal: AbortSignal): Promise<void> {
    const { baseUrl, apiKey } = this.server
    const headers = { authorization: `Bearer ${apiKey}` }
    const body = JSON.stringify({ messages: [{ role: 'user', content: '你好' }], max_tokens: 1 })
    const question = { method: 'POST', headers, body, timeout: LONGEST_ANSWER, signal }
    const trouble = await http(`${baseUrl}/chat/completions`, question).then(
      async answer => (answer.ok ? undefined : answer.text()),
      String,
    )
    signal.throwIfAborted()
    if (trouble === undefined) return
    await this.stop()
    throw engineError(trouble)
  }

  async work(kind: WorkerKind, request: string, signal?: AbortSignal): Promise<WorkerAnswer> {
    signal?.throwIfAborted()
    const worker = start(kind, [request, JSON.stringify(foldersOf(this.#options.models()))])
    this.#workers.add(worker)
    const complaints = complaintsOf(worker)
    const stop = () => terminate(worker)
    signal?.addEventListener('abort', stop)
    const stopWaiting = whenAwakeFor(LONGEST, stop)
    let reason: string | undefined
    worker.on('message', (message: WorkerMessage) => {
      reason = message.reason
    })
    const code = await endOf(worker)
    stopWaiting()
    signal?.removeEventListener('abort', stop)
    this.#workers.delete(worker)
    signal?.throwIfAborted()
    if (code === 0) return { outcome: 'done' }
    const log = complaints() || `ended with ${code ?? worker.signalCode}`
    // A program ended by force or by a fault of its engine has codes of its own, on Windows even 1.
    if (code === IMPOSSIBLE && reason) return { outcome: 'impossible', reason, log }
    return { outcome: 'again', reason: '本地模型处理未完成，请在运行诊断中查看原任务', log }
  }

  speakable(text: string): string {
    return speakable(text, this.#options.models().tts!.folder)
  }

  async stop(): Promise<void> {
    if (!this.#server) return
    terminate(this.#server)
    await this.#serverEnded
  }

  async releaseWhenIdle(idle: () => boolean): Promise<void> {
    clearTimeout(this.#release)
    this.#release = setTimeout(() => {
      if (!this.#waiting && idle()) this.stop()
    }, IDLE).unref()
  }

  close(): void {
    this.#closed = true
    clearTimeout(this.#release)
    if (this.#server) terminate(this.#server)
    for (const worker of this.#workers) terminate(worker)
  }

  async #log(name: string, text: string): Promise<void> {
    await mkdir(this.#options.logs, { recursive: true })
    await writeFile(join(this.#options.logs, name), text, { mode: 0o600 })
  }
}

const foldersOf = ({ tts, asr, talk }: InstalledModels): WorkerModels => ({
  voice: tts?.folder,
  ear: asr?.folder,
  lips: talk?.folder,
})
