import { html, nothing, type TemplateResult } from 'lit-html'
import type { CallRecord, CallRequestRecord, HistoryEntry } from '../../../../shared/account/history.ts'
import { knownPublishing, readPublishing } from '../../../host/publishing.ts'
import { redraw, vcModal } from '../../../kit/dialog.ts'
import { shell } from '../../../state/shell-state.ts'
import { projectNameOf } from '../../publishing/queue/delivery-cells.ts'
import { priceText, unitOf } from '../prices.ts'
import { callName, elapsed, requestState } from './words.ts'

type Fact = [name: string, value: string | number | null | undefined]

const facts = (all: Fact[]): TemplateResult =>
  html`<dl>${all.map(([name, value]) => html`<dt>${name}</dt><dd>${value ?? '未采集'}</dd>`)}</dl>`

/** Those of which there is something to say. */
const known = (all: Fact[]) => all.filter(([, value]) => (value ?? '') !== '')

const isCount = (value: unknown): value is number => Number.isFinite(value) && (value as number) >= 0

/** Nothing for a price that says nothing. */
function priceFacts({ pricing }: CallRecord): TemplateResult | typeof nothing {
  const rule = priceText(pricing)
  if (!pricing || !rule) return nothing
  const { input_units: used, billed_units: billed } = pricing
  return facts([
    ['计费规则', rule],
    ...known([
      ['实际用量', isCount(used) ? `${Number(used.toFixed(2))} ${unitOf(pricing)}` : undefined],
      ['计费份数', isCount(billed) ? billed : undefined],
    ]),
  ])
}

function requestFacts(request: CallRequestRecord): TemplateResult {
  const { image_count, output_image_count } = request
  const tokens = (count?: number) => count ?? '未提供'
  return html`<section><h3>${request.purpose || '模型请求'}</h3>${facts([
    ['请求编号', request.request_key],
    ['服务端任务', request.provider_id],
    ['模型', request.model],
    ['渠道', request.channel],
    ['状态', requestState(request.state)],
    ['确认耗时', elapsed(request.elapsed_ms)],
    ['模型生成耗时', elapsed(request.provider_generation_ms)],
    ['输入 Token', tokens(request.input_tokens)],
    ['输出 Token', tokens(request.output_tokens)],
    ['总 Token', tokens(request.total_tokens)],
    ...known([
      ['视频输出秒数', request.output_seconds],
      ['图像数量', image_count ?? output_image_count],
    ]),
  ])}</section>`
}

/** The project whose work a charge for publishing was about: the account server knows only the publication. */
function publishedFrom(reference?: string): string | undefined {
  const { deliveries } = knownPublishing(shell.projectId).publishQueue
  const delivery = deliveries.find(({ id }) => id === reference)
  return delivery && projectNameOf(delivery)
}

/** Everything that is known of one change of the credits. */
export function openEvidence({ id, kind, reference, call }: HistoryEntry): void {
  const { project_name, creation_title, character_name, asset_name } = call?.context ?? {}
  const summary = () =>
    facts([
      ['用途', call ? callName(call) : '积分变动'],
      ...known([
        ['工程', project_name ?? publishedFrom(reference)],
        ['创作', creation_title],
        ['出镜形象', character_name],
        ['素材', asset_name],
        ['返还原因', call?.refund_reason],
      ]),
      ['凭证编号', reference || id],
      ...(call ? [['调用确认耗时', elapsed(call.elapsed_ms)] satisfies Fact] : []),
    ])
  const dialog = vcModal(
    '调用明细',
    () =>
      html`<section aria-label="调用概况">${summary()}</section>${call ? [priceFacts(call), call.requests?.map(requestFacts)] : nothing}`,
    undefined,
    { width: '640px' },
  )
  const isOfPublishing = kind.startsWith('PUBLISH_') && !publishedFrom(reference)
  if (isOfPublishing)
    readPublishing(shell.projectId).then(
      () => redraw(dialog),
      () => {},
    )
}
