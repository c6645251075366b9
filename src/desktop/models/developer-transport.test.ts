import assert from 'node:assert/strict'
import { existsSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import test from 'node:test'
import { developerTransport } from './developer-transport.ts'

// Answers with what it was asked; the route says how.
const PROGRAM = `
import base64, json, sys, time
call = json.load(sys.stdin)
how = call["path"].split("/")[-1]
if how == "slow": time.sleep(30)
if how == "broken": sys.exit("no answer")
status = int(how) if how.isdigit() else 200
json.dump({"status": status, "body": base64.b64encode(json.dumps(call).encode()).decode()}, sys.stdout)
`

test('without an account a program of the developer forwards the calls', async t => {
  if (!existsSync('/usr/bin/python3')) return t.skip('no /usr/bin/python3')
  const folder = mkdtempSync(join(tmpdir(), 'transport-'))
  const helper = join(folder, 'helper.py')
  writeFileSync(helper, PROGRAM)
  process.env.VOCARET_GATEWAY_HELPER = helper
  t.after(() => {
    delete process.env.VOCARET_GATEWAY_HELPER
    rmSync(folder, { recursive: true })
  })
  const type = 'application/json'
  const order = { path: '/v1/audio/tasks', method: 'POST', type, body: Buffer.from('{"a":1}') } as const
  const asked = JSON.parse((await developerTransport(order)).toString())
  assert.deepEqual(asked, { path: '/v1/audio/tasks', method: 'POST', type: 'application/json', body: 'eyJhIjoxfQ==' })

  const failures: [string, object][] = [
    ['/v1/audio/tasks/503', { status: 503, message: '模型服务返回 HTTP 503' }],
    ['/v1/audio/tasks/0', { message: '官网渠道或 Mac 网关暂不可用，未自动重试' }],
    ['/v1/audio/tasks/broken', { message: '网关返回不完整；结果未知，没有自动重试' }],
    ['/v1/audio/tasks/slow', { message: '网关响应超时，结果待查询；没有自动重新提交' }],
    ['/musetalk/tasks/../secret', { message: '模型请求路径无效' }],
    ['/music/tasks', { message: '模型请求路径无效' }],
  ]
  for (const [path, error] of failures)
    await assert.rejects(
      developerTransport({ path, method: 'GET', type, timeout: path.endsWith('slow') ? 500 : 60_000 }),
      error,
      path,
    )
})
