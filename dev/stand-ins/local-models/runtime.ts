import { join } from 'node:path'
import { LocalRuntime } from '../../../src/desktop/local/runtime.ts'
import type { InstalledModels } from '../../../src/desktop/local/types.ts'

/** There are engines for these systems only; elsewhere the cloud does it, and tests have nothing to try. */
export const enginesRunHere = process.arch === 'x64' && process.platform !== 'darwin'

/** The small models, where `makeModels` put them. */
const modelsIn = (folder: string): InstalledModels => ({
  qwen: { name: 'small-chat', folder, files: ['chat.gguf', 'eyes.gguf'].map(name => join(folder, name)) },
  tts: { name: 'small-voice', folder: join(folder, 'voice'), files: [] },
  asr: { name: 'small-ear', folder: join(folder, 'ear'), files: [] },
})

/** A runtime for the small models, calculated by the processor unless a card is named. */
export const smallRuntime = (folder: string, port: number, card?: string): LocalRuntime =>
  new LocalRuntime({ models: () => modelsIn(folder), card: () => card, logs: join(folder, 'logs'), port })
