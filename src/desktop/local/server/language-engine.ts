import { createRequire } from 'node:module'
import { setTimeout as pause } from 'node:timers/promises'

// llama.cpp as a library for Node, one package for each system and kind of card. The package above them, which chooses
// one, brings hundreds of megabytes and silently takes the processor when one is missing.

export interface ChatMessage {
  role: string
  content: string | { type: string; text?: string; image_url?: { url: string } }[]
}

export interface Reading {
  jinja: true
  enable_thinking: boolean
  reasoning_format: 'none' | 'auto'
  response_format?: { type: string; schema?: object }
}

export interface Answer {
  /** Only in what comes before the whole answer. */
  token?: string
  text: string
  content?: string
  reasoning_content?: string
  stopped_limit: boolean
  context_full: boolean
  timings: {
    cache_n: number
    prompt_n: number
    predicted_n: number
    prompt_per_second: number
    predicted_per_second: number
  }
}

export interface Model {
  getFormattedChat(
    messages: ChatMessage[],
    template: undefined,
    reading: Reading & { add_generation_prompt: boolean },
  ): { prompt: string }
  tokenize(text: string, pictures?: string[]): Promise<{ tokens: Int32Array }>
  initMultimodal(options: { path: string; use_gpu: boolean }): boolean
  /** Empty when the processor does everything. */
  getUsedDevices(): string[]
  /** The engine's queue; its plain `completion` never works again after a failure. */
  enableParallelMode(options: { n_parallel: number; n_batch: number }): boolean
  queueCompletion(options: object, told: (error: Error | null, answer: Answer) => void): { requestId: number }
  cancelRequest(id: number): void
}

interface LlamaContext {
  new (options: {
    model: string
    n_ctx: number
    n_threads: number
    n_gpu_layers: number
    n_parallel: number
    ctx_shift: boolean
    cache_type_k: 'q8_0'
    cache_type_v: 'q8_0'
    devices?: string[]
  }): Model
  getBackendDevicesInfo(): { backend: string; deviceName: string }[]
  toggleNativeLog(enabled: boolean, told: (level: string, text: string) => void): void
}

interface ModelOptions {
  /** The card that calculates, by the name that its driver gives it; without one the processor does. */
  card: string | undefined
  context: number
  threads: number
}

const noCard = (message: string) => Object.assign(new Error(message), { code: 'LOCAL_NO_CARD' })

/** The engine numbers its cards and tells their names only in its log. */
async function deviceOf(engine: LlamaContext, card: string): Promise<string> {
  let log = ''
  engine.toggleNativeLog(true, (_, text) => {
    log += text
  })
  const count = engine.getBackendDevicesInfo().filter(({ backend }) => backend === 'Vulkan').length
  const names = () => [...log.matchAll(/^ggml_vulkan: (\d+) = (.*?) \(/gm)]
  for (let tries = 0; names().length < count && tries < 50; tries++) await pause(20)
  const [, number] = names().find(([, , name]) => name === card) ?? []
  if (number === undefined) throw noCard(`${card} doesn't speak Vulkan 1.2: ${log || 'no card does'}`)
  return `Vulkan${number}`
}

function engineFor(card: string | undefined): LlamaContext {
  const name = `@fugood/node-llama-${process.platform}-${process.arch}${card ? '-vulkan' : ''}`
  return createRequire(import.meta.url)(name).LlamaContext
}

/** Fails where the engine can't use a card. */
export async function findCard(card: string): Promise<void> {
  await deviceOf(engineFor(card), card)
}

/** Loads a model. Nothing else happens in this process meanwhile. */
export async function loadModel(model: string, { card, context, threads }: ModelOptions): Promise<Model> {
  const LlamaContext = engineFor(card)
  const loaded = new LlamaContext({
    model,
    n_ctx: context,
    n_threads: threads,
    n_gpu_layers: card ? 99 : 0,
    n_parallel: 1,
    ctx_shift: false, // it would forget the beginning of what is too long
    // A long context takes gigabytes of the card; this halves them.
    cache_type_k: 'q8_0',
    cache_type_v: 'q8_0',
    ...(card && { devices: [await deviceOf(LlamaContext, card)] }),
  })
  // With too old a driver it would silently calculate for minutes.
  if (card && !loaded.getUsedDevices().length) throw noCard(`${card} isn't used`)
  loaded.enableParallelMode({ n_parallel: 1, n_batch: 512 })
  return loaded
}
