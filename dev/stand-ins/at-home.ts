import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { lastingPort } from '../../src/desktop/base/ports.ts'
import { type Services, type ServicesOptions, startServices } from './account/start.ts'
import { DEMO_USER, type Mail } from './account/store.ts'
import { rememberIn } from './models/memory.ts'

/**
 * The development services, with everything that they know in a folder. Always at the same address: a person of another
 * server is somebody else, without works and accounts.
 */
export async function startAtHome(folder: string, given: ServicesOptions = {}): Promise<Services> {
  mkdirSync(folder, { recursive: true })
  rememberIn(join(folder, 'models')) // so that jobs outlive the application
  const file = join(folder, 'store.json')
  const home = join(folder, 'port')
  const port = existsSync(home) ? Number(readFileSync(home, 'utf8')) : await lastingPort()
  const onMail = ({ to, subject, text }: Mail) => console.log(`邮件 ${to}：${subject} ${text}`)
  const started = await startServices({ ...given, file, port, onMail }).catch(() =>
    startServices({ ...given, file, onMail }),
  )
  if (!existsSync(home)) writeFileSync(home, new URL(started.origin).port)
  console.log(`本机演示服务已启动，登录账号 ${DEMO_USER.email}，密码 ${DEMO_USER.password}`)
  return started
}

if (import.meta.url === pathToFileURL(process.argv[1]!).href) await startAtHome(process.argv[2]!)
