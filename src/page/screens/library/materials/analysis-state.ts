import { html, nothing, type TemplateResult } from 'lit-html'
import type { Asset } from '../../../state/types.ts'

// How far the back end has come with understanding a material.

const STATES: Record<string, [label: string, mark?: string]> = {
  pending: ['等待理解'],
  running: ['正在理解', 'running'],
  success: ['已理解'],
  failed: ['理解未完成', 'failed'],
}

const stateOf = (status: string | undefined) => STATES[status ?? ''] ?? ['待理解']

export const analysisLabel = (status: string | undefined): string => stateOf(status)[0]

export function analysisBadge(status: string | undefined): TemplateResult {
  const [label, mark] = stateOf(status)
  return html`<span class="status" data-status=${mark ?? nothing}>${label}</span>`
}

/** Names of programs and models that run on this machine; they mean nothing to the user. */
const TECHNICAL = /Qwen|Whisper|CosyVoice|torch|Python|Traceback|safetensors|gguf/i

/** Why a material is not understood; empty when nothing went wrong. */
export const analysisFault = ({ analysisStatus, analysisError = '' }: Asset): string =>
  TECHNICAL.test(analysisError)
    ? '创作资源暂不可用，请到本地资源中检查并修复后重试'
    : analysisError || (analysisStatus === 'failed' ? '素材理解未完成，请重新分析' : '')

/** 1080 × 1920 · 12.5 秒 */
export const dimensions = ({ kind, width = 0, height = 0, duration = 0 }: Asset): string =>
  `${width} × ${height}${kind === '视频' ? ` · ${duration.toFixed(1)} 秒` : ''}`
