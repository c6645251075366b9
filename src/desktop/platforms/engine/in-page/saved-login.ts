import { only, setValue } from './elements.ts'

/** Writes a saved login into the page's form; not so unless there is exactly one place for each part. */
export function fillLogin({ username, password }: { username: string; password: string }): boolean {
  const fields = [...document.querySelectorAll('input')].filter(field => field.getBoundingClientRect().width > 0)
  const isName = ({ type, placeholder, ariaLabel }: HTMLInputElement) =>
    type !== 'password' && /手机号|账号|用户名|邮箱/.test(placeholder || ariaLabel || '')
  const [name, secret] = [only(fields.filter(isName)), only(fields.filter(({ type }) => type === 'password'))]
  return !!name && !!secret && setValue(name, username) && setValue(secret, password)
}
