import { PRICES, SUMMARY } from './prices.ts'
import { type Call, Refusal, type Route, text } from './service.ts'
import type { User } from './store.ts'

const PRODUCT = 'talking-video'

const shown = ({ id, username, email, nickname }: User) => ({ id, username, email, nickname })

function logIn({ store, body }: Call) {
  const user = store.findUser(text(body.username))
  if (!user || !store.hasPassword(user, text(body.password)))
    throw new Refusal(400, 'INVALID_CREDENTIALS', '邮箱或密码有误')
  const sameDevice = store.userOf(text(body.resume_token))?.id === user.id
  if (store.hasSession(user) && !sameDevice && body.confirm_switch !== true)
    throw new Refusal(409, 'CONFIRM_SWITCH', '该账号已在其他设备登录')
  return { token: store.openSession(user), user: shown(user) }
}

function register({ store, body }: Call) {
  const [email, password, nickname] = [text(body.email).trim(), text(body.password), text(body.nickname)]
  if (store.findUser(email)) throw new Refusal(409, 'EMAIL_EXISTS', '该邮箱已注册，请直接登录')
  if (!/^\d{6}$/.test(text(body.email_code))) throw new Refusal(400, 'EMAIL_CODE', '验证码有误')
  if (!/^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(email) || password.length < 10)
    throw new Refusal(400, 'INVALID_REGISTRATION', '请填写有效邮箱和至少10位密码')
  return { user: shown(store.addUser({ email, password, nickname })) }
}

function history({ store, user, query }: Call) {
  const rows = store.state.ledger.filter(row => row.user === user.id)
  const from = Number(query.get('cursor')) || 0
  const to = from + Number(query.get('limit') ?? 10)
  const items = rows.slice(from, to).map(({ user: _, ...row }) => {
    const operation = store.state.operations[`${user.id}/${row.reference}`]
    return { ...row, call: operation && callRecord(operation) }
  })
  return { items, has_more: to < rows.length, next_cursor: to < rows.length ? String(to) : '' }
}

function callRecord({ admission, createdAt, settlement, requests }: Call['store']['state']['operations'][string]) {
  const { request_key, capability, context } = admission
  const status = !settlement ? 'RUNNING' : settlement.charge ? 'SUCCEEDED' : 'FAILED'
  return { id: request_key, request_key, capability, status, created_at: createdAt, context, requests }
}

export const accountRoutes: Route[] = [
  { method: 'POST', path: '/api/auth/login', open: true, answer: logIn },
  { method: 'POST', path: '/api/auth/register', open: true, answer: register },
  {
    method: 'POST',
    path: '/api/auth/register/email-code',
    open: true,
    answer: () => ({ message: '本机演示服务不发送邮件，任意6位数字均可注册', retry_after: 60 }),
  },
  { method: 'POST', path: '/api/auth/forgot', open: true, answer: () => ({}) },
  {
    method: 'GET',
    path: '/api/auth/me',
    answer: ({ user }) => ({
      product_id: PRODUCT,
      user: shown(user),
      wallets: [{ product_id: PRODUCT, balance: user.balance }],
    }),
  },
  {
    method: 'POST',
    path: '/api/auth/logout',
    answer({ store, user }) {
      store.endSessions(user)
      return {}
    },
  },
  {
    method: 'POST',
    path: '/api/auth/profile',
    answer({ store, user, body }) {
      user.nickname = text(body.nickname).trim()
      store.save()
      return { user: shown(user) }
    },
  },
  { method: 'GET', path: `/api/products/${PRODUCT}/creation-prices`, answer: () => PRICES },
  {
    method: 'GET',
    path: '/api/vocaret/account',
    answer: ({ store: { state } }) => ({
      ...SUMMARY,
      publishing_pricing: { configured: true, unit: 'platform_account_video', ...state.publishPrice },
    }),
  },
  { method: 'GET', path: '/api/vocaret/history', answer: history },
]
