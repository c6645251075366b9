import { spawn } from 'node:child_process'
import { homedir } from 'node:os'
import { join } from 'node:path'
import type { HttpCall } from './routes.ts'

// Without an account, a program of the developer's own forwards each model call: one JSON object in, one out.

const EXACT = new Set(['/v1/models', '/v1/chat/completions', '/musetalk/health', '/tts/voices', '/tts/audio/speech'])
const TASKS = /^\/(v1\/audio|musetalk)\/tasks(\/[^?#]*)?$/
const MODEL_TIMEOUT = 930_000
const LARGEST_ANSWER = 360 * 1024 * 1024

export const helper = (): string => process.env.VOCARET_GATEWAY_HELPER ?? join(homedir(), '.lanyin', 'model-gateway.py')

export async function developerTransport({
  path,
  method,
  body,
  type,
  timeout = MODEL_TIMEOUT,
}: HttpCall): Promise<Buffer> {
  if ((!EXACT.has(path) && !TASKS.test(path)) || path.includes('..')) throw new Error('模型请求路径无效')
  const envelope = { path, method, type, body: body?.toString('base64') ?? null }
  return answer(await exchange(JSON.stringify(envelope), timeout))
}

function exchange(question: string, timeout: number): Promise<string> {
  return new Promise((resolve, reject) => {
    const child = spawn('/usr/bin/python3', [helper()], { stdio: 'pipe' })
    const chunks: Buffer[] = []
    let bytes = 0
    const timer = setTimeout(() => {
      reject(new Error('网关响应超时，结果待查询；没有自动重新提交'))
      child.kill()
    }, timeout)
    child.stdout.on('data', (chunk: Buffer) => {
      chunks.push(chunk)
      bytes += chunk.length
      if (bytes <= LARGEST_ANSWER) return
      reject(new Error('模型返回内容过大'))
      child.kill('SIGKILL')
    })
    child.stderr.resume()
    child.on('error', cause => {
      clearTimeout(timer)
      reject(new Error('本机网关调用工具无法启动，请检查模型实验室的官网链路配置', { cause }))
    })
    child.on('close', () => {
      clearTimeout(timer)
      resolve(Buffer.concat(chunks).toString())
    })
    child.stdin.on('error', () => {}) // a program that ends early says why in its answer, or says nothing
    child.stdin.end(question)
  })
}

function answer(text: string): Buffer {
  let reply: { status?: number; body?: string }
  try {
    reply = JSON.parse(text)
  } catch (cause) {
    throw new Error('网关返回不完整；结果未知，没有自动重试', { cause })
  }
  const { status, body = '' } = reply
  if (status && status >= 200 && status < 300) return Buffer.from(body, 'base64')
  const message = status ? `模型服务返回 HTTP ${status}` : '官网渠道或 Mac 网关暂不可用，未自动重试'
  throw Object.assign(new Error(message), { status })
}
