// What went wrong in a model on this machine, and what the user can do about it.

const FAILURES = {
  LOCAL_SYSTEM_MEMORY: ['可用内存不足，无法开始本次本地创作', '请关闭其它占用内存的程序后重试，已完成的内容会保留'],
  LOCAL_GPU_MEMORY: ['显存不足，无法完成本次本地创作', '请关闭其它占用显卡的程序后重试，或减少同时处理的内容'],
  LOCAL_RESOURCE_MISSING: ['本地创作资源不完整或已损坏', '请到“本地资源”点击一键修复，然后重试'],
  LOCAL_START_FAILED: ['本地创作资源启动失败', '请到“本地资源”检查并修复；仍失败时请重启软件后重试'],
  LOCAL_PORT_TAKEN: ['创作引擎使用的本机端口被其它程序占用', '请关闭占用它的程序，或重新启动电脑后重试'],
  LOCAL_NO_CARD: ['创作引擎无法使用这台电脑的显卡', '请更新 NVIDIA 显卡驱动后重新检查'],
  LOCAL_TIMEOUT: ['本地创作处理超时', '请关闭高负载程序后重试，已完成的步骤会保留'],
  LOCAL_INTERRUPTED: ['本地创作任务已中断', '已保存完成的步骤，点击重试可继续处理'],
  LOCAL_SESSION_EXPIRED: [
    '账号已在其他设备登录，或当前登录已失效',
    '请在本设备重新登录后重试，同一账号仅允许一台设备在线',
  ],
  LOCAL_SESSION_NETWORK: ['暂时无法确认本设备的登录状态', '请恢复网络后重试，本地计算不扣云端积分'],
  LOCAL_DISK_FULL: ['磁盘空间不足，无法保存创作结果', '请清理存储空间后重试'],
  LOCAL_CONTENT_INVALID: ['本地创作返回的内容不完整', '请点击重试，必要时缩短创作要求'],
  LOCAL_INFERENCE_FAILED: ['本地创作未完成', '请点击重试；如重复失败，请到“本地资源”一键修复'],
} as const

type Known = keyof typeof FAILURES

export interface LocalFailure {
  code: Known | 'LOCAL_INPUT_INVALID'
  reason: string
  suggestion: string
  retryable: true
  billing: 'LOCAL_FREE'
}

/** How the workers' own words tell what happened; the first that fits counts. */
const SIGNS: [Known, RegExp][] = [
  [
    'LOCAL_GPU_MEMORY',
    /out of memory|cuda.*alloc|failed to allocate.*(?:device|vulkan)|(?:cuda|vulkan|ggml).*memory|显存不足/is,
  ],
  ['LOCAL_DISK_FULL', /ENOSPC|no space left|磁盘空间不足/i],
  [
    'LOCAL_RESOURCE_MISSING',
    /ENOENT|文件缺失|资源未安装|资源不完整|资源.*损坏|model.*not found|safetensors.*(?:missing|corrupt)/is,
  ],
  ['LOCAL_SESSION_EXPIRED', /登录已失效|会话已失效|已在其他设备|请先登录/],
  ['LOCAL_INTERRUPTED', /任务已取消|已中断|AbortError|aborted/i],
  ['LOCAL_TIMEOUT', /timeout|timed out|超时|ETIMEDOUT/i],
  ['LOCAL_CONTENT_INVALID', /JSON|未返回文字|内容不完整|未返回有效/],
  ['LOCAL_START_FAILED', /无法启动|启动失败|DLL load|No module named|WinError 126|CUDA unavailable/i],
]

const TECHNICAL = /Traceback|Qwen|Whisper|CosyVoice|torch|Python|\.py[:\\]|[a-z]:\\/i

interface WorkerError {
  message?: string
  code?: unknown
  localFailure?: LocalFailure
}

/** What to tell the user of a failure of local work. */
export function failure(error: unknown, stage = 'inference'): LocalFailure {
  const { localFailure, code, message } = (error ?? {}) as WorkerError
  if (localFailure) return localFailure
  const told = Object.hasOwn(FAILURES, String(code)) ? (code as Known) : undefined
  const text = message ?? String(error)
  const found =
    told ?? SIGNS.find(([, sign]) => sign.test(text))?.[0] ?? (stage === 'startup' ? 'LOCAL_START_FAILED' : undefined)
  const rest = { retryable: true, billing: 'LOCAL_FREE' } as const
  // The worker explains bad input in its own plain words.
  if (!found && /[\u4e00-\u9fff]/.test(text) && text.length < 500 && !TECHNICAL.test(text))
    return { code: 'LOCAL_INPUT_INVALID', reason: text, suggestion: '请检查素材或创作设置后重试', ...rest }
  const known = found ?? 'LOCAL_INFERENCE_FAILED'
  const [reason, suggestion] = FAILURES[known]
  return { code: known, reason, suggestion, ...rest }
}

/** The same as an error to throw; one that has its explanation stays as it is. */
export function localError(error: unknown, stage?: string): unknown {
  if ((error as WorkerError | undefined)?.localFailure) return error
  const localFailure = failure(error, stage)
  const { code, reason, suggestion } = localFailure
  return Object.assign(new Error(`${reason}。${suggestion}`, { cause: error }), { code, localFailure })
}
