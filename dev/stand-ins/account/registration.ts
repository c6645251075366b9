/*
 * Registers users and resets passwords by way of a secret that is mailed first. sendCode must come
 * before register, which compares the code; forget must come before setPassword, which looks up
 * the key of the link. The secrets are shared through secretsOf, live 15 minutes and are used up
 * on success only.
 */
import { randomBytes, randomInt } from 'node:crypto'
import { shown } from './account.ts'
import { type Call, Page, Refusal, type Route, text } from './service.ts'
import type { Store, User } from './store.ts'

// New accounts and forgotten passwords: both need a mail, which stays in the store for whoever plays its reader.

const LIFE = 15 * 60_000 // of a code or a link

interface Secrets {
  codes: Map<string, { code: string; until: number }> // by address
  links: Map<string, { user: User; until: number }> // by key
}

/**
 * Kept beside the store and not in its state, so codes and links are never written to its file and
 * end with the process. The weak key lets them go together with their store.
 */
const secrets = new WeakMap<Store, Secrets>()

function secretsOf(store: Store): Secrets {
  const known = secrets.get(store) ?? { codes: new Map(), links: new Map() }
  secrets.set(store, known)
  return known
}

/**
 * Codes are filed under the lower-case address, so a change of case between the two steps does no
 * harm; the account itself keeps the address as typed.
 */
const addressOf = ({ body }: Call) => text(body.email).trim().toLowerCase()

function sendCode(call: Call) {
  const to = addressOf(call)
  if (call.store.findUser(to)) throw new Refusal(409, 'EMAIL_EXISTS', '该邮箱已注册，请直接登录')
  // Draws 0 to 999999 and pads it, so 42 is sent as 000042. It has to stay a string, since
  // register compares it strictly with the body's field.
  const code = String(randomInt(1e6)).padStart(6, '0')
  // Replaces an earlier code for the address, which stops working.
  secretsOf(call.store).codes.set(to, { code, until: Date.now() + LIFE })
  call.store.send({ to, subject: '岚音口播注册验证码', text: code })
  return { message: '本机演示服务不发送邮件，验证码见启动程序的终端', retry_after: 60 }
}

function register(call: Call) {
  const { store, body } = call
  const [email, password, nickname] = [text(body.email).trim(), text(body.password), text(body.nickname)]
  if (store.findUser(email)) throw new Refusal(409, 'EMAIL_EXISTS', '该邮箱已注册，请直接登录')
  const { codes } = secretsOf(store)
  const sent = codes.get(addressOf(call))
  if (!sent || sent.code !== body.email_code || sent.until < Date.now())
    throw new Refusal(400, 'EMAIL_CODE', '验证码有误或已过期')
  if (!/^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(email) || password.length < 10)
    throw new Refusal(400, 'INVALID_REGISTRATION', '请填写有效邮箱和至少10位密码')
  // Comes after the checks, so a password that is too short doesn't cost the user the code.
  codes.delete(addressOf(call))
  return { user: shown(store.addUser({ email, password, nickname })) }
}

/** Answers the same whether or not the address is known. */
function forget(call: Call) {
  const user = call.store.findUser(addressOf(call))
  if (!user) return {}
  const key = randomBytes(24).toString('base64url')
  secretsOf(call.store).links.set(key, { user, until: Date.now() + LIFE })
  const link = `http://${call.headers.host}/reset-password?key=${key}`
  call.store.send({ to: user.email, subject: '岚音口播重置密码', text: link })
  return {}
}

/**
 * The key can come from the address bar. Stripping all but word characters and hyphens keeps it
 * from ending the attribute, and leaves a genuine base64url key unchanged.
 */
const form = (key: string, note = '') =>
  new Page(
    '设置新密码',
    `<h1>设置新密码</h1><p>${note}</p><form method="post" action="/reset-password">
<input type="hidden" name="key" value="${key.replace(/[^\w-]/g, '')}">
<input type="password" name="password" aria-label="新密码" placeholder="至少10位密码"><button>保存</button></form>`,
  )

function setPassword({ store, body }: Call) {
  const { links } = secretsOf(store)
  const [key, password] = [text(body.key), text(body.password)]
  const link = links.get(key)
  if (!link || link.until < Date.now()) return new Page('设置新密码', '<p>链接已失效，请重新申请</p>')
  if (password.length < 10) return form(key, '密码需至少10位')
  // The link works once; a password that was too short has returned above with the link intact.
  // setPassword then also ends all sessions of the user.
  links.delete(key)
  store.setPassword(link.user, password)
  return new Page('设置新密码', '<p>密码已更新，请回到岚音口播登录</p>')
}

export const registrationRoutes: Route[] = [
  { method: 'POST', path: '/api/auth/register/email-code', open: true, answer: sendCode },
  { method: 'POST', path: '/api/auth/register', open: true, answer: register },
  { method: 'POST', path: '/api/auth/forgot', open: true, answer: forget },
  { method: 'GET', path: '/reset-password', open: true, answer: ({ query }) => form(query.get('key') ?? '') },
  { method: 'POST', path: '/reset-password', open: true, answer: setPassword },
]
