/*
 * Answers the account routes: logging in and out, reading and renaming the user, and the prices
 * and account summary shown to a client. Login is the one open route here; the routes that need a
 * user take user and product from the call. A session belongs to a user and a product together, so
 * login and logout both hand the pair to the store.
 */
import { PRICES, SUMMARY } from './prices.ts'
import { type Call, Refusal, type Route, text } from './service.ts'
import type { User } from './store.ts'

const PRODUCT = 'talking-video'

export const shown = ({ id, username, email, nickname }: User) => ({ id, username, email, nickname })

function logIn({ store, body }: Call) {
  const user = store.findUser(text(body.username))
  if (!user || !store.hasPassword(user, text(body.password)))
    throw new Refusal(400, 'INVALID_CREDENTIALS', '邮箱或密码有误')
  const product = text(body.product_id) || PRODUCT
  // A resume token whose session is this user's counts as the same device, so a login with it
  // replaces the session without asking. Without such a token, confirm_switch must be exactly
  // true.
  const sameDevice = store.sessionOf(text(body.resume_token))?.user === user
  if (store.hasSession(user, product) && !sameDevice && body.confirm_switch !== true)
    throw new Refusal(409, 'CONFIRM_SWITCH', '该账号已在其他设备登录')
  return { token: store.openSession(user, product), user: shown(user) }
}

export const accountRoutes: Route[] = [
  { method: 'POST', path: '/api/auth/login', open: true, answer: logIn },
  {
    method: 'GET',
    path: '/api/auth/me',
    answer: ({ user, product }) => ({
      product_id: product,
      user: shown(user),
      wallets: [{ product_id: PRODUCT, balance: user.balance }],
    }),
  },
  {
    method: 'POST',
    path: '/api/auth/logout',
    answer({ store, user, product }) {
      store.endSessions(user, product)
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
    answer: ({ store: { state, edition } }) => ({
      ...SUMMARY,
      edition,
      publishing_pricing: { configured: true, unit: 'platform_account_video', ...state.publishPrice },
    }),
  },
]
