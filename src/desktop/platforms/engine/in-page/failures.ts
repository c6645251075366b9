import type { PageObject } from './page-modules.ts'

// What leaves a page of a failure: no address, nothing long, nothing that could be a secret.

export const shortCode = (code: unknown): string =>
  String(code ?? '')
    .replace(/[^\w-]/g, '')
    .slice(0, 40) || 'request_failed'

export const shortMessage = (message: unknown): string =>
  String(message ?? '')
    .replace(/\w+:\/\/[^\s"'<>]+/g, '[平台请求]')
    .slice(0, 180)

/** What the platform itself answered, wherever the page's client put it. */
export function answerIn(failure: PageObject): { status_code?: number; status_msg?: string } {
  const places = [failure, failure?.data, failure?.response?.data]
  const found = (key: string) => places.find(place => place?.[key] !== undefined)?.[key]
  return { status_code: found('status_code'), status_msg: found('status_msg') }
}
