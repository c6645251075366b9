export type FieldName = 'nickname' | 'email' | 'email_code' | 'password'

type Rule = [fits: (value: string) => boolean, message: string]

export const isEmail = (value: string) => value.trim().length <= 200 && /^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(value.trim())

const bytes = (value: string) => new TextEncoder().encode(value).length

/** What a new account must be like, in the order in which the form is looked through. */
const RULES: Record<FieldName, Rule[]> = {
  nickname: [
    [value => value.trim() !== '', '请输入昵称。'],
    [value => Array.from(value.trim()).length <= 24, '昵称不能超过24个字符。'],
    [value => !/[<>]/.test(value), '昵称不能包含尖括号。'],
    [value => !/[\p{Cc}\p{Cf}\p{Cs}\p{Zl}\p{Zp}]/u.test(value), '请移除昵称中的换行或不可见字符。'],
  ],
  email: [[isEmail, '请填写有效邮箱。']],
  email_code: [[value => /^[0-9]{6}$/.test(value), '请填写6位邮箱验证码。']],
  password: [[value => value.length >= 10 && bytes(value) <= 72, '密码需至少10位，且不超过72个UTF-8字节。']],
}

/** What is wrong with a value, or nothing. */
export const faultOf = (name: FieldName, value: string) => RULES[name].find(([fits]) => !fits(value))?.[1]

const ABOUT: [FieldName, RegExp][] = [
  ['email', /邮箱.*(已注册|已使用|无效|有效)|EMAIL_EXISTS/],
  ['email_code', /验证码/],
  ['nickname', /昵称/],
  ['password', /密码/],
]

/** The field that a refusal of the server speaks of; none when it is about something else. */
export const fieldOf = (message: string) => ABOUT.find(([, words]) => words.test(message))?.[0]

/** The address has an account already: signing in is what the user wants. */
export const isKnown = (message: string) => /已注册|已使用|EMAIL_EXISTS/.test(message)

/** Seconds until another code may be asked for. */
export const pauseOf = (answer: { retry_after?: unknown } | undefined) => {
  const pause = Number(answer?.retry_after)
  return Number.isInteger(pause) && pause >= 1 && pause <= 3600 ? pause : 60
}
