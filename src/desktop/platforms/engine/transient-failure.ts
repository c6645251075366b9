import { NO_ANSWER, PAGE_WENT_ON, SCRIPT_FAILED } from '../../browser/platform-window.ts'

// Which failures say only that the network or the page was busy: then the same question may be asked again. Nothing is
// ever sent again because of one.

interface Failure {
  code?: unknown
  name?: unknown
  message?: unknown
  status?: unknown
  response?: { status?: unknown }
  cause?: Failure
}

const CODES = new Set([
  PAGE_WENT_ON,
  NO_ANSWER,
  'ERR_NETWORK',
  'EPIPE',
  'ETIMEDOUT',
  'ECONNRESET',
  'ECONNREFUSED',
  'ECONNABORTED',
  'ENETUNREACH',
  'EHOSTUNREACH',
  'ENOTFOUND',
  'EAI_AGAIN',
  'ERR_TIMED_OUT',
  'ERR_NETWORK_CHANGED',
  'ERR_INTERNET_DISCONNECTED',
  'ERR_CONNECTION_RESET',
  'ERR_CONNECTION_CLOSED',
  'ERR_CONNECTION_TIMED_OUT',
  'UND_ERR_CONNECT_TIMEOUT',
  'UND_ERR_HEADERS_TIMEOUT',
  'UND_ERR_BODY_TIMEOUT',
  'UND_ERR_SOCKET',
])
const MESSAGE = /^(timeout of \d+ms exceeded|Failed to fetch|fetch failed|Network Error|Network request failed)$/i
const BROWSER =
  /net::ERR_(TIMED_OUT|NETWORK_CHANGED|INTERNET_DISCONNECTED|CONNECTION_RESET|CONNECTION_CLOSED|CONNECTION_TIMED_OUT)\b/

const FINAL_CODE = /^(PUBLICATION_|ABORT_ERR|ERR_ABORTED|CERT_|ERR_CERT_|ERR_TLS_)/
const FINAL_MESSAGE = [
  /HTTP\s+(401|403)/,
  /账号.*(变化|不一致|失效)/,
  /身份.*(变化|不一致)/,
  /(窗口|会话|任务|载荷).*变化/,
  /回执.*不匹配/,
]

/** A script of ours failed in the page itself. Those that post something do so only as long as nothing has left. */
export const refusedByPage = (error: unknown): boolean => (error as Failure | undefined)?.code === SCRIPT_FAILED

/** The page was busy: what it was asked or told it does all the same, later. */
export const isLate = (error: unknown): boolean => (error as Failure | undefined)?.code === NO_ANSWER

/** For a look that failed: "unread" when the page may tell another time, nothing when it never will. */
export const unread = (error: unknown) => (transientPublicationReadError(error) ? ('unread' as const) : undefined)

/** Looks at the failure and three of its causes; one that can't pass by itself decides. */
export function transientPublicationReadError(error: unknown): boolean {
  const chain: Failure[] = []
  for (let cause = error as Failure | undefined; cause && chain.length < 4; cause = cause.cause) chain.push(cause)
  return !chain.some(isFinal) && chain.some(isTransient)
}

function isFinal({ code, name, message, status, response }: Failure): boolean {
  return (
    FINAL_CODE.test(String(code ?? '')) ||
    name === 'AbortError' ||
    [401, 403].includes(Number(status ?? response?.status)) ||
    FINAL_MESSAGE.some(said => said.test(String(message ?? '')))
  )
}

const isTransient = ({ code, name, message }: Failure): boolean =>
  CODES.has(String(code)) ||
  name === 'TimeoutError' ||
  name === 'NetworkError' ||
  MESSAGE.test(String(message ?? '')) ||
  BROWSER.test(String(message ?? ''))
