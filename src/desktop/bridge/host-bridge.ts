import { randomUUID } from 'node:crypto'
import type { IncomingMessage, Server, ServerResponse } from 'node:http'
import { buffer, text } from 'node:stream/consumers'
import { type WebSocket, WebSocketServer } from 'ws'
import type { Contract, HostError, HostFailure, Pushes, PushName } from '../../shared/contract.ts'
import type { HostResources } from '../../shared/page-state.ts'
import { callOf } from '../browser/connection.ts'
import type { MainWindow } from '../window/main-window.ts'
import { type BytesMark, type FileMark, hostScript } from './host-script.ts'
import { savesInOrder } from './save-order.ts'
import { type CaptionOperations, captionOperations } from './window-caption.ts'

// The page's only way to the back end: requests, pushes, and the save that a closing page waits for.

type BackEnd = Contract<string>

export interface HostOperation<Name extends keyof BackEnd> {
  /** Starts new paid work, and so waits until this machine is ready for it. */
  gated?: boolean
  run: (
    ...args: Parameters<BackEnd[Name]>
  ) => Name extends 'resources' ? InParts<HostResources> : Promise<ReturnType<BackEnd[Name]>>
}

/** The page reads each part of such an answer while the next is made. */
type InParts<Answer> = AsyncGenerator<Partial<Answer>>

/** One handler for every call of the contract. */
export type HostOperations = { [Name in keyof BackEnd]: HostOperation<Name> }

/** What the page may listen to. */
const pushes: Record<PushName, true> = { onProgress: true, onAccountSynced: true, onWindowState: true }

export interface OpenBackEnd {
  operations: HostOperations
  assertGenerationReady(): Promise<void>
}

export interface HostBridgeOptions {
  /** The page may ask before it is open. */
  backEnd: Promise<OpenBackEnd>
  window(): MainWindow | undefined
  platform?: NodeJS.Platform
}

type Reply = { value: unknown } | { refused: string }

/** Characters that a socket takes in no time. */
const LARGE = 1 << 18
const WRONG_SENDER = '无效的客户端请求'

export class HostBridge {
  readonly #options: HostBridgeOptions
  readonly #caption: CaptionOperations
  /** Only the script of the main page knows it. */
  readonly #secret = randomUUID()
  readonly #channels = new Set<WebSocket>()
  readonly #save: ReturnType<typeof savesInOrder>
  /** Posted bytes, until the call comes that names them. */
  readonly #bytes = new Map<string, Uint8Array>()
  /** Large parts of answers, until the page has taken them. */
  readonly #parts = new Map<string, { bytes: Buffer; taken(): void }>()

  constructor(options: HostBridgeOptions) {
    this.#options = options
    this.#save = savesInOrder(async serialized => {
      const { operations } = await options.backEnd
      return operations.saveState.run(serialized)
    })
    this.#caption = captionOperations(options.window, options.platform)
  }

  /** The script that makes `creatorHost` in the page of this origin. */
  script(origin: string): string {
    const platform = this.#options.platform ?? process.platform
    return callOf(hostScript, { origin, secret: this.#secret, platform, pushes: Object.keys(pushes) })
  }

  push<Name extends PushName>(name: Name, value: Pushes[Name]): void {
    const message = JSON.stringify({ push: name, value })
    for (const page of this.#channels) page.send(message)
  }

  /** Takes the page's connection. Whoever else finds the way is refused before it can ask for anything. */
  listen(server: Server): void {
    const sockets = new WebSocketServer({ noServer: true, maxPayload: 64 << 20 })
    server.on('upgrade', (request, socket, head) => {
      socket.on('error', () => {}) // whoever it was has gone
      if (request.url !== `/${this.#secret}` || !fromOwnPage(request))
        return socket.end(`HTTP/1.1 403 Forbidden\r\nConnection: close\r\n\r\n${WRONG_SENDER}`, () => socket.destroy())
      sockets.handleUpgrade(request, socket, head, page => {
        this.#channels.add(page)
        page.on('close', () => {
          this.#channels.delete(page)
          this.#bytes.clear()
          this.#parts.clear()
        })
        page.on('error', () => {}) // followed by "close"
        page.on('message', async data => {
          const [id, member, args] = this.#read(String(data))
          const sendPart = (text: string) =>
            new Promise<void>(taken => {
              const part = randomUUID()
              this.#parts.set(part, { bytes: Buffer.from(text), taken })
              page.send(JSON.stringify({ id, part }))
            })
          page.send(JSON.stringify({ id, ...(await this.#answer(member, args, sendPart)) }))
        })
      })
    })
  }

  /** Puts posted bytes in the place of their marks. */
  #read(message: string): [id: number, member: string, args: unknown[]] {
    if (!message.includes('"__bytes"')) return JSON.parse(message)
    return JSON.parse(message, (_, value: BytesMark | null) => {
      if (value?.__bytes === undefined) return value
      const bytes = this.#bytes.get(value.__bytes)
      this.#bytes.delete(value.__bytes)
      return bytes
    })
  }

  /** Answers what the page posts: its saves, bytes for a call, and its wish for a part of an answer. False for any other request. */
  save(request: IncomingMessage, response: ServerResponse): boolean {
    const [, secret, document = '', number = ''] = request.url!.split('/')
    if (request.method !== 'POST' || secret !== this.#secret) return false
    if (document === 'parts' && fromOwnPage(request)) {
      const { bytes, taken } = this.#parts.get(number) ?? {}
      this.#parts.delete(number)
      response.end(bytes, taken)
      return true
    }
    const posted = async () => {
      if (!fromOwnPage(request)) throw new Error(WRONG_SENDER)
      if (document === 'bytes') return void this.#bytes.set(number, await buffer(request))
      return this.#save(await text(request), { document, number: Number(number) })
    }
    posted()
      .catch(hostError)
      .then(value => response.end(JSON.stringify({ value })))
    return true
  }

  async #answer(member: string, args: unknown[], sendPart: SendPart): Promise<Reply> {
    if (Object.hasOwn(this.#caption, member)) {
      const caption = this.#caption[member as keyof CaptionOperations] as (...args: unknown[]) => Promise<unknown>
      return caption(...args).then(
        value => ({ value }),
        (error: Error) => ({ refused: error.message }),
      )
    }
    const { operations, assertGenerationReady } = await this.#options.backEnd
    if (!Object.hasOwn(operations, member)) return { refused: WRONG_SENDER }
    const operation = operations[member as keyof BackEnd] as {
      gated?: boolean
      run(...args: unknown[]): Promise<unknown> | InParts<object>
    }
    try {
      const given = await Promise.all(args.map(argument => this.#withPaths(argument)))
      if (operation.gated) await assertGenerationReady()
      return { value: await withoutLarge(operation.run(...given), sendPart) }
    } catch (error) {
      return { value: hostError(error as HostFailure) }
    }
  }

  /** Puts local paths in the place of files. JSON has made missing arguments null. */
  async #withPaths(argument: unknown): Promise<unknown> {
    if (isMark(argument)) return (await this.#paths([argument]))[0]
    if (Array.isArray(argument) && argument.length && argument.every(isMark)) return this.#paths(argument)
    return argument ?? undefined
  }

  #paths(marks: FileMark[]): Promise<string[]> {
    const take = (secret: string, taken: FileMark[]) =>
      (window as unknown as Record<string, (marks: FileMark[]) => File[]>)[secret]!(taken)
    return this.#options.window()!.pathsOf(take, this.#secret, marks)
  }
}

/** Resolves when the page has a part. */
type SendPart = (text: string) => Promise<void>

/** What is left of an answer when its large parts have gone ahead; nothing of one that is large as a whole. */
async function withoutLarge(answer: Promise<unknown> | InParts<object>, send: SendPart): Promise<unknown> {
  if (answer instanceof Promise) {
    const whole = await answer
    const text = JSON.stringify(whole) ?? ''
    if (text.length < LARGE) return whole
    send(text)
    return undefined
  }
  const rest = {}
  for await (const part of answer) {
    const text = JSON.stringify(part)
    if (text.length < LARGE) Object.assign(rest, part)
    else await send(text)
  }
  return rest
}

const isMark = (value: unknown): value is FileMark => !!value && typeof value === 'object' && '__file' in value

/** Frames and other sites name their own origin, other programs none or any: those don't know the secret. */
const fromOwnPage = ({ headers }: IncomingMessage): boolean => headers.origin === `http://${headers.host}`

const hostError = (failure: HostFailure): HostError => {
  const { message, code, status, balance, required, unitPrice, priceVersion, retryAfter } = failure
  return { __vocaretError: true, message, code, status, balance, required, unitPrice, priceVersion, retryAfter }
}
