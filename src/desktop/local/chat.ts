import { mkdir, readFile, stat } from 'node:fs/promises'
import { join } from 'node:path'
import type { ModelAnswer } from '../../shared/model-answer.ts'
import { hash } from '../base/digest.ts'
import { replaceFile } from '../base/files.ts'
import { http } from '../base/http.ts'
import type { ChatQuestion } from '../models/language-model.ts'
import type { ChargedRecord } from '../models/scope.ts'
import { definitive, type LocalCharging, type Usage } from './charge.ts'
import { byEngine } from './local-failure.ts'
import { answerTokens, countTokens, limits, promptBound } from './token-budget.ts'
import type { InstalledModel, Runtime } from './types.ts'

// Questions to the language model on this machine. An answer is on disk before anybody has it, so that a crash doesn't
// cost it. Who asks the same again in one process had no use for the answer, and gets another.

const PROTOCOL = 2
const LONGEST = 900_000 // milliseconds of an answer

export interface ChatOptions {
  runtime: Runtime
  run: Runtime['run']
  /** Fails, with the reason, while this machine can't answer. */
  prepare(task: ChargedRecord): Promise<void>
  charging: LocalCharging
  context: number // tokens that the model sees at once
  model(): InstalledModel
  /** What belongs to the work of a task. */
  folderOf(task: ChargedRecord): string
}

export type Chat = (task: ChargedRecord, question: ChatQuestion) => Promise<ModelAnswer>

export function localChat({ runtime, run, prepare, charging, context, model, folderOf }: ChatOptions): Chat {
  const pending = new Map<string, Promise<ModelAnswer>>()
  const given = new Set<string>()

  async function ask(task: ChargedRecord, question: ChatQuestion, key: string, file: string): Promise<ModelAnswer> {
    const known = given.has(file) ? undefined : await stored(file)
    if (known) return known
    await prepare(task)
    const identity = await identityOf(model())
    return run('qwen', async signal => {
      if ((await identityOf(model())) !== identity) throw new Error('本地模型配置已变化，请继续原任务')
      const { baseUrl, apiKey } = runtime.server
      const post = async (url: string, body: object, timeout: number) => {
        const headers = { 'Content-Type': 'application/json', Authorization: `Bearer ${apiKey}` }
        const call = { method: 'POST', headers, body: JSON.stringify(body), timeout, signal }
        const response = await http(url, call).catch(cause => {
          throw byEngine(new Error('本地智能模型没有答完，请重试', { cause }))
        })
        if (response.ok) return (await response.json()) as never
        await response.body?.cancel()
        const refusal = definitive(`本地智能模型返回 HTTP ${response.status}`)
        throw response.status < 500 ? refusal : byEngine(refusal)
      }
      const counted = countTokens((path, body) => post(new URL(path, baseUrl).href, body, 10_000), question)
      const prompt = await counted.catch(() => promptBound(question))
      signal.throwIfAborted()
      const max_tokens = answerTokens(limits(task, question, context), prompt)
      const answer = await charging.inference<ModelAnswer & { usage?: Usage }>(task, key, model().name, () =>
        post(`${baseUrl}/chat/completions`, { ...question, model: model().name, stream: false, max_tokens }, LONGEST),
      )
      await mkdir(folderOf(task), { recursive: true })
      await replaceFile(file, JSON.stringify(answer))
      return answer
    })
  }

  return async (task, asked) => {
    const question = task.operation === 'render' ? { ...asked, response_format: { type: 'json_object' } } : asked
    const identity = await identityOf(model())
    const key = hash(JSON.stringify([PROTOCOL, identity, context, limits(task, question, context), question]))
    const file = join(folderOf(task), `${key}.json`)
    let answer = pending.get(file)
    if (!answer) {
      answer = ask(task, question, key, file).finally(() => pending.delete(file))
      pending.set(file, answer)
    }
    const came = await answer
    given.add(file)
    return came
  }
}

async function stored(file: string): Promise<ModelAnswer | undefined> {
  try {
    const answer: ModelAnswer = JSON.parse(await readFile(file, 'utf8'))
    return Array.isArray(answer.choices) ? answer : undefined
  } catch {
    return undefined // there is none yet
  }
}

/** Tells whether it is still the same model: a repair or another version makes other answers. */
async function identityOf({ files }: InstalledModel): Promise<string> {
  const facts = files.map(file =>
    stat(file).then(
      ({ size, mtimeMs }) => `${size} ${mtimeMs}`,
      () => 'missing',
    ),
  )
  return (await Promise.all(facts)).join()
}
