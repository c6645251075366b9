/*
 * Sorts a failure by its code, its text and up to three causes, and picks a sentence in a fixed
 * order: low balance, full disk, cancellation, network, HTTP status, and last the failure's own
 * Chinese text if the technical and secret patterns let it through. result rewrites a whole record
 * and failure builds the reply of one failed call; both take their words from a say function,
 * which is message or, in kestoErrors, pageMessage. diagnostic stands apart: it masks parts of a
 * text and keeps the rest. Patterns used with test carry no g flag, which would make them remember
 * a position between calls.
 */
import { DISK_FULL, isDiskFull } from './disk-full.ts'

// Turns any failure into one short Chinese sentence for the user, and takes secrets out of diagnostics.
// Work that may have been charged or posted is never shown as plainly failed: sending it again could cost twice.

export interface MessageOptions {
  /** The operation that failed; sign-in and paid operations have wordings of their own. */
  operation?: string
  /** What is known of the work that the failure belongs to. */
  status?: unknown
  /**
   * Only 'NOT_CHARGED' changes the sentence, and it then outranks the warning for paid operations.
   */
  billing?: unknown
  /**
   * True when the outcome is open: a network failure or a cancellation then asks the user to look
   * up the task first.
   */
  uncertain?: boolean
}

type Message = (failure: unknown, options?: MessageOptions) => string
type Fields = Record<string, unknown>

const GENERIC = '操作暂未完成，请稍后重试'
const UNCERTAIN = '网络连接中断，任务结果尚未确认。请稍后查询原任务状态，请勿重复提交'

/**
 * Names are compared exactly with the operation option. One missing here gets the plain "retry
 * later" wording after a lost connection, unless the options or the text say more.
 */
const PAID = new Set([
  'generateMusic',
  'synthesize',
  'analyzeContent',
  'analyze',
  'aiTask',
  'generatePersona',
  'generatePlan',
  'createAIBatch',
  'regenerateCreationTask',
  'rewriteCreationTaskPlan',
  'generatePublishDraft',
  'publishWork',
  'publishBatch',
  'resumePublish',
  'resumePublishes',
  'approvePublish',
])

const isRecord = (value: unknown): value is Fields => typeof value === 'object' && value !== null

/**
 * Gives an empty string for null, for numbers and for records without a message, which message
 * passes on as "says nothing".
 */
function rawText(failure: unknown): string {
  if (typeof failure === 'string') return failure
  return isRecord(failure) && failure.message ? String(failure.message) : ''
}

/**
 * Drops the prefix that Electron puts before an error from ipcRenderer.invoke; the back reference
 * wants the same quote at both ends. What follows, such as "Error: ...", stays for the caller to
 * strip.
 */
const withoutBridge = (text: string) => text.replace(/^Error invoking remote method (["']).*?\1:\s*/, '')

/**
 * The order of the keys is the order of the tests. UND_ERR_CONNECT_TIMEOUT also fits the network
 * pattern, so timeout has to come first.
 */
const NETWORK = {
  timeout: /TimeoutError|ETIMEDOUT|ERR_TIMED_OUT|UND_ERR_(?:CONNECT|HEADERS|BODY)_TIMEOUT|timed?\s*out|超时/i,
  canceled: /AbortError|ABORT_ERR|ERR_ABORTED|operation was aborted|操作已取消/i,
  network: new RegExp(
    [
      'fetch failed|failed to fetch|NetworkError|network request failed|socket hang up',
      'network (?:is )?(?:unreachable|offline)|Internet disconnected|net::ERR_',
      'ECONNREFUSED|ECONNRESET|ECONNABORTED|ENETUNREACH|EHOSTUNREACH|ENOTFOUND|EAI_AGAIN|UND_ERR_SOCKET|UND_ERR_CONNECT',
      'certificate|CERT_|TLS|unable to verify|self.signed',
    ].join('|'),
    'i',
  ),
}

/** Whether a failure, or one of the three causes behind it, is one of the network. */
export function networkKind(failure: unknown): keyof typeof NETWORK | '' {
  let text = rawText(failure)
  let level = failure
  // Four levels are the failure and three causes; the limit also ends a chain of causes that runs
  // in a circle.
  for (let depth = 0; depth < 4 && isRecord(level); depth++) {
    text += ` ${level.name ?? ''} ${level.code ?? ''} ${rawText(level)}`
    level = level.cause
  }
  const kinds = Object.keys(NETWORK) as (keyof typeof NETWORK)[]
  return kinds.find(kind => NETWORK[kind].test(text)) ?? ''
}

const NAMES = '(?:api[_-]?(?:key|token)|(?:access|refresh)[_-]?token|token|password|passwd|secret|authorization|cookie)'
const JWT = 'eyJ[\\w-]{10,}\\.[\\w-]+\\.[\\w-]+'
/**
 * A name counts only with a colon or equals sign after it, so a sentence that merely mentions a
 * token can still be shown.
 */
const SECRET = new RegExp(`${NAMES}["']?\\s*[:=]|\\b(?:Bearer|Basic)\\s+\\S|\\bsk-[\\w-]+|${JWT}`, 'i')
const FOLDERS = 'Users|home|tmp|var|opt|etc|usr|srv|run|mnt|Volumes|private|Applications|Library|root|data|app'
/**
 * Three shapes: a drive letter, a network share, and a slash before a known folder, so that "和/或"
 * is no path. Four backslashes here match a single one in the text.
 */
const PATH = `(?:[A-Za-z]:\\\\|\\\\\\\\[^\\\\\\s]+\\\\|/(?:${FOLDERS})/)`
const LOCAL_PATH = new RegExp(PATH)
/**
 * Case matters: "TypeError:" fits but a bare "Error:" does not. The m flag lets a line that starts
 * with a bracket count anywhere in the text.
 */
const TECHNICAL = new RegExp(
  [
    'Traceback|\\b(?:[A-Z][A-Za-z]*Error|Exception):|Cannot read propert|\\bat (?:async |[\\w.$]+\\s*\\()',
    '\\b(?:ENOENT|EACCES|EPERM|MODULE_NOT_FOUND|SQLITE_\\w+|ERR_[A-Z\\d_]+)\\b|^\\s*[{[]',
  ].join('|'),
  'm',
)

/** The sentence that the user reads; empty for a failure that says nothing. */
export function message(failure: unknown, { operation = '', status, billing, uncertain }: MessageOptions = {}): string {
  const fields = isRecord(failure) ? failure : {}
  // Stands before the check for text because this code alone, without a message, is enough for a
  // sentence.
  if (fields.code === 'INSUFFICIENT_BALANCE') return '积分不足，请充值后继续'
  const raw = rawText(failure)
  if (!raw) return ''
  if (isDiskFull(raw)) return DISK_FULL
  const text = withoutBridge(raw).replace(/^(?:Type|Range|Syntax)?Error:\s*/, '')
  const kind = networkKind(failure)
  const signingIn = operation === 'accountLogin'

  if (kind === 'canceled')
    return uncertain || /原任务|保留云端调用编号|已停止查询|服务器任务可能仍在处理/.test(text)
      ? '已停止等待，任务可能仍在处理。请稍后查询原任务状态，请勿重复提交'
      : '操作已取消'
  // From what is known best to what is known least: finished work first, then work that was not
  // charged, then open outcomes, and only then the sentences that invite another try.
  if (kind) {
    if (status === 'published') return '发布已成功，后续状态同步暂未完成，请勿重复发布'
    if (['success', 'succeeded', 'completed', 'SUCCEEDED'].includes(status as string))
      return '任务已完成，后续状态同步暂未完成，请勿重复提交'
    if (billing === 'NOT_CHARGED') return '网络连接中断，本次调用未扣费。请稍后查看任务状态'
    if (text.includes('积分已返还')) return '连接服务暂未完成，请稍后查看原任务和积分记录，请勿重复提交'
    // The s flag lets a match run over a line break, as in "发布请求已送出\n没有收到回执".
    const open = /原任务|保留云端调用编号|不会自动重新生成|发布请求.*(?:回执|确认)|发布结果.*(?:核对|确认)/s
    if (PAID.has(operation) || uncertain || open.test(text)) return UNCERTAIN
    if (kind === 'timeout') return signingIn ? '登录请求超时，请稍后重试' : '连接服务超时，请稍后重试'
    return signingIn ? '无法连接登录服务，请检查网络后重试' : '无法连接服务，请检查网络后重试'
  }

  // A status field wins over "HTTP 429" in the text. With neither this is NaN, which fails both
  // comparisons; a 404 passes them too and keeps its own message.
  const http = Number(fields.status) || Number(/HTTP\s+(\d{3})/i.exec(text)?.[1])
  if (http >= 500) return '服务暂时不可用，请稍后重试'
  if (http === 429) return '请求过于频繁，请稍后重试'
  // Tests the raw text again because text has already lost a leading "TypeError:", which is the
  // very sign to look for.
  if (TECHNICAL.test(withoutBridge(raw).replace(/^Error:\s*/, ''))) return GENERIC
  if (SECRET.test(text) || LOCAL_PATH.test(text)) return GENERIC
  // The bracketed form goes first; removing the bare "HTTP 400" before it would leave empty
  // brackets behind.
  const clean = text
    .replace(/[(（]HTTP\s+\d{3}[)）]/gi, '')
    .replace(/HTTP\s+\d{3}/gi, '')
    .replace(/https?:\/\/[^\s，。；<>"']+/gi, '服务连接')
    .replace(/调用\s*[\da-f]{8}-[\da-f-]{27,}/gi, '该任务')
    .replace(/^(模型任务)(?:未完成：| )[a-z_]+$/, '$1未完成，请重新生成')
    .replace(/\p{Cc}/gu, ' ')
    .trim()
  // Without a Chinese character, or beyond 500 characters, the text gives way to the generic
  // sentence.
  return /[\u3400-\u9fff]/.test(clean) && clean.length <= 500 ? clean : GENERIC
}

const HIDDEN = '[已隐藏]'
const QUOTED = `"(?:[^"\\\\]|\\\\.)*"|'(?:[^'\\\\]|\\\\.)*'`
/**
 * Takes the rest of the line, since a cookie holds several pairs: "a=1; b=2" must go as a whole.
 * It therefore has to run before line breaks are turned into spaces.
 */
const HEADER = new RegExp(`((?:authorization|cookie)["']?[^\\S\\n]*[:=][^\\S\\n]*)(?:${QUOTED}|[^\\r\\n]*)`, 'gi')
/**
 * The value ends before a closing bracket, so an already hidden one is captured as "[已隐藏" without
 * its end. The replacement looks for just that and leaves it alone; otherwise the bracket would
 * double.
 */
const ASSIGNMENT = new RegExp(`(${NAMES}["']?\\s*[:=]\\s*)(${QUOTED}|[^\\r\\n,;}\\]]+)`, 'gi')

/** What may stand in a log: no address, credential or local path. */
export const diagnostic = (failure: unknown): string =>
  rawText(failure)
    .replace(/https?:\/\/[^\s<>"']+/gi, '[服务地址]')
    .replace(HEADER, `$1${HIDDEN}`)
    .replace(ASSIGNMENT, (all, name: string, value: string) => (value.startsWith('[已隐藏') ? all : name + HIDDEN))
    .replace(/\b(Bearer|Basic)\s+[^\s,;]+/gi, `$1 ${HIDDEN}`)
    .replace(new RegExp(`\\bsk-[\\w-]+|${JWT}`, 'g'), HIDDEN)
    .replace(/\p{Cc}/gu, ' ')
    .replace(new RegExp(`${PATH}[^\\s)]*`, 'g'), '[本地路径]')
    .slice(0, 1000)

const DROPPED = new Set(['stack', 'stderr', 'stdout', 'traceback', 'cause', 'request', 'response', 'headers', 'config'])
const SPOKEN = new Set([
  'error',
  'lastError',
  'last_error',
  'errorMessage',
  'analysis_error',
  'probeError',
  'localFontStatus',
  'reason',
  'suggestion',
  'phase',
])
const OPEN = new Set<unknown>(['unknown', 'submitting', 'verification_required'])

/** A copy of a record in which every text about a failure is one for the user. Shared and circular parts stay so. */
export function result<T>(value: T, say: Message = message): T {
  const copies = new Map<object, object>()
  const walk = (value: unknown, spoken: boolean): unknown => {
    if (typeof value === 'string') return spoken ? say(value) : value
    // Binary data is handed on as the same object, not copied.
    if (!isRecord(value) || value instanceof ArrayBuffer || ArrayBuffer.isView(value)) return value
    const known = copies.get(value)
    if (known) return known
    const copy = Array.isArray(value) ? [] : {}
    // Has to be entered before the fields are walked, or a record that contains itself would
    // recurse without end.
    copies.set(value, copy)
    for (const [key, field] of Object.entries(value)) {
      if (spoken && DROPPED.has(key)) continue
      // Defining the field keeps a key such as "__proto__" an ordinary one; assigning it would
      // change the prototype of the copy.
      Object.defineProperty(copy, key, { value: walkField(value, key, field, spoken), ...ORDINARY })
    }
    return copy
  }
  const walkField = (owner: Fields, key: string, field: unknown, spoken: boolean): unknown => {
    // A word such as 'login_required' is for programs, so reason and phase keep it; under other
    // failure keys it is put into words.
    const machineWord = typeof field === 'string' && /^[a-z][a-z\d_]{0,60}$/.test(field)
    if (machineWord && (key === 'reason' || key === 'phase')) return field
    // A message counts as a failure text only inside a failure or beside a status, phase or error;
    // elsewhere it may be the user's own content.
    const aboutFailure = spoken || ['status', 'phase', 'error'].some(name => name in owner)
    const speaks = SPOKEN.has(key) || (key === 'message' && aboutFailure)
    if (speaks && field && typeof field === 'string')
      return say(field, { status: owner.status, billing: owner.billing, uncertain: OPEN.has(owner.status) })
    // Everything below a failure is spoken too, except the fields that programs compare.
    const within = spoken && !['code', 'status', 'kind'].includes(key)
    return walk(field, speaks || within || key === 'localFailure')
  }
  return walk(value, false) as T
}

const ORDINARY = { enumerable: true, writable: true, configurable: true }

/** What a failed call may tell the page: the sentence, and the few fields that the page answers to. */
export function failure(error: unknown, operation: string, say: Message = message): Fields {
  const fields = isRecord(error) ? error : {}
  const { code, status } = fields
  // Returns an object to spread, empty if the number is missing, fractional or out of range.
  const whole = (name: string, least: number, most = Number.MAX_SAFE_INTEGER) => {
    const value = fields[name] as number
    return Number.isSafeInteger(value) && value >= least && value <= most ? { [name]: value } : {}
  }
  // Codes not listed here do not reach the page. The lookup takes own keys only, so a code like
  // "toString" finds nothing.
  const details: Record<string, () => Fields> = {
    INSUFFICIENT_BALANCE: () => ({ code, action: 'recharge', ...whole('balance', 0), ...whole('required', 0) }),
    PRICE_CHANGED: () => ({ code, ...whole('unitPrice', 0, 1_000_000), ...whole('priceVersion', 1) }),
    INVALID_CREDENTIALS: () => (operation === 'accountLogin' ? { code } : {}),
    CONFIRM_SWITCH: () => (operation === 'accountLogin' ? { code } : {}),
    MODEL_QUOTE_CHANGED: () => ({ code, requiresConfirmation: true }),
    MODEL_QUOTE_EXPIRED: () => ({ code, requiresConfirmation: true }),
    MODEL_QUOTE_INVALID: () => ({ code, requiresConfirmation: true }),
    LOCAL_RESOURCES_NOT_READY: () => ({ code, localRepairable: fields.localRepairable === true }),
  }
  return {
    __kestoIPCErrorV1: true,
    message: say(error, { operation }),
    ...(Number.isInteger(status) && { status }),
    ...(Object.hasOwn(details, String(code)) && details[String(code)]!()),
  }
}

/** In the page a name of its own code in a message means that a feature is missing. */
function pageMessage(failure: unknown, options?: MessageOptions): string {
  const missing = /is not a function|星鹿|\bkesto\b|\bwindow\.kesto/i.test(rawText(failure))
  // A low balance keeps its own sentence even if its message names the program.
  const short = isRecord(failure) && failure.code === 'INSUFFICIENT_BALANCE'
  return missing && !short ? '此功能暂不可用，请更新岚音口播后重试' : message(failure, options)
}

/** The page's form of these texts. */
export const kestoErrors = Object.freeze({
  message: pageMessage,
  diagnostic,
  networkKind,
  result: <T>(value: T) => result(value, pageMessage),
  failure: (error: unknown, operation: string) => failure(error, operation, pageMessage),
})
