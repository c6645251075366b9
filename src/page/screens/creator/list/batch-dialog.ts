import { html, nothing } from 'lit-html'
import { operationEstimate } from '../../../../shared/account/pricing.ts'
import { type Presenter, vcSelected } from '../../../frame/product.ts'
import { newProject } from '../../../frame/projects.ts'
import { confirmedAccount } from '../../../host/account.ts'
import { host } from '../../../host/bridge.ts'
import { vcModal } from '../../../kit/dialog.ts'
import { icon } from '../../../kit/icon-runtime.ts'
import { status } from '../../../kit/notice.ts'
import { type Choice, options, select } from '../../../kit/select.ts'
import { field } from '../../../kit/ui-components.ts'
import { working } from '../../../kit/working.ts'
import { shell } from '../../../state/shell-state.ts'
import { vocaretLocal } from '../../../state/store.ts'
import { candidates } from '../content/appearances.ts'
import {
  accountScope,
  highQualityAvailable,
  highQualityRule,
  qualityHardwareState,
  refreshTalkCapabilities,
  standardQualityAvailable,
  talkAbility,
} from '../content/quality.ts'
import { filmCredits } from '../fees.ts'
import { beginBatch, type Quote, type Wish } from './batch.ts'

/** What a batch costs to begin with. Throws why it can't begin. */
function quoteOf({ quality, resolution }: Wish): Quote {
  const device = qualityHardwareState()
  if (device === 'checking') throw new Error('正在检查创作配置…')
  if (device === 'error' || !quality) throw new Error('创作配置尚未就绪，请重新打开后重试')
  const terms =
    quality === 'high'
      ? { configVersion: talkAbility.video?.config_version, priceVersion: highQualityRule(resolution)?.version }
      : {}
  if (quality === 'high' && !(highQualityAvailable(resolution) && Object.values(terms).every(Number.isInteger)))
    throw new Error('所选高质量口播配置暂未就绪，请稍后重试')
  if (quality === 'standard' && !(standardQualityAvailable() && talkAbility.resolutions.includes(resolution)))
    throw new Error('所选标准口播配置暂未就绪，请稍后重试')
  const fee = operationEstimate(shell.data.account.creationPricing, 'SCRIPT')
  if (fee === null) throw new Error('文案费用尚未读取，请稍后重试')
  return { fee, terms }
}

const covers = ({ fee }: Quote) => (shell.data.account.balance ?? -1) >= fee

const QUALITIES = { high: '高质量', standard: '标准质量' }
const RESOLUTIONS = { high: ['768p', '2k'], standard: ['720p', '1080p', '2k', '4k'] }
const USUAL = { high: '768p', standard: '1080p' }
const numbered = (values: number[], unit: string): Choice[] =>
  values.map(value => ({ id: String(value), name: `${value} ${unit}` }))
const DURATIONS = numbered([15, 30, 60, 120, 180, 300], '秒')
const COUNTS = numbered([1, 3, 5, 10, 20, 50, 100], '条')

/** A subject that was typed and not used yet, and where: it is there again the next time. */
let left = { place: '', topic: '' }

export async function openAutopilot(): Promise<void> {
  if (!shell.projectId) return newProject()
  if (!host.live) return status('请在正式客户端中使用一键创作', 'note')
  const people = candidates()
  if (!people.length) return status('请先添加出镜形象', 'note')
  const place = () => `${shell.projectId}|${accountScope()}`
  const opened = place()

  const allowed = () => talkAbility.qualities?.allowed ?? []
  const usual = () => {
    const preferred = talkAbility.qualities?.cloud_standard ? 'high' : 'standard'
    const quality = allowed().includes(preferred) ? preferred : allowed()[0]
    return { quality, resolution: USUAL[quality ?? 'standard'] }
  }
  const { a } = vcSelected()
  const wish: Wish = {
    topic: left.place === opened ? left.topic : '',
    appearance: (people.find(({ appearance }) => appearance === a) ?? people[0]!).appearance.id,
    duration: 30,
    count: 5,
    ...usual(),
  }
  const work = working(() => dialog)
  const set = (change: Partial<Wish>) => {
    Object.assign(wish, change)
    work.error = ''
    work.show()
  }

  /** The price of the moment, or what stands in the way. */
  const offer = () => {
    try {
      const quote = quoteOf(wish)
      const one = filmCredits(wish)
      const whole = one === null ? '' : ` · 做完一条约 ${one} 积分，全部约 ${one * wish.count} 积分`
      return { quote, words: `共 ${wish.count} 条 · 每条文案 ${quote.fee} 积分${whole}` }
    } catch (problem) {
      return { words: (problem as Error).message }
    }
  }

  const submit = () =>
    work.run(async () => {
      const direction = wish.topic.trim()
      const { fee } = quoteOf(wish)
      if (!direction) throw new Error('请填写创作主题')
      const moved = new Error('工程或账号已变化，请重新打开批量创作')
      if (place() !== opened) throw moved
      const candidate = people.find(({ appearance }) => appearance.id === wish.appearance)!
      const voice = voiceOf(candidate)
      if (!voice) throw new Error('请先给形象选择口播音色')
      await confirmedAccount()
      if (place() !== opened) throw moved
      const quote = quoteOf(wish)
      if (quote.fee !== fee) throw new Error('文案费用已更新，请确认后重新开始')
      if (!covers(quote)) throw new Error('积分不足，请充值后再创作')
      dialog.close()
      left = { place: '', topic: '' }
      beginBatch({ ...wish, topic: direction }, candidate, voice, quote)
    })

  const list = (label: string, name: string, choices: Choice[], value: string, change: (value: string) => void) =>
    field(
      label,
      select(
        html`<select aria-label=${name} ?disabled=${!choices[0]?.id} @change=${(event: Event) =>
          change((event.target as HTMLSelectElement).value)}>${options(choices, value)}</select>`,
      ),
    )
  const form = () => {
    const { quality } = wish
    const { quote, words } = offer()
    const qualities = allowed().map(id => ({ id, name: QUALITIES[id] }))
    const resolutions = quality ? RESOLUTIONS[quality].map(id => ({ id, name: id.toUpperCase() })) : []
    const presenters = people.map(({ person, appearance: { id, name } }) => ({ id, name: name || person.name }))
    return html`${field(
      '创作主题',
      html`<textarea rows="4" maxlength="1000" placeholder="例如：给刚开始养花的人，分享三个延长鲜花花期的方法"
        .value=${wish.topic} @input=${(event: Event) => {
          set({ topic: (event.target as HTMLTextAreaElement).value })
          left = { place: opened, topic: wish.topic }
        }}></textarea>`,
    )}<div class="pairs">
      ${list('出镜形象', '出镜形象', presenters, wish.appearance, appearance => set({ appearance }))}
      ${list('目标时长', '目标时长', DURATIONS, String(wish.duration), value => set({ duration: Number(value) }))}
      ${list('创作数量', '创作数量', COUNTS, String(wish.count), value => set({ count: Number(value) }))}
      ${list(
        '口播质量',
        '批量口播质量',
        qualities.length ? qualities : [{ id: '', name: '配置待检查' }],
        quality ?? '',
        value => {
          const quality = value === 'high' ? 'high' : 'standard'
          set({ quality, resolution: USUAL[quality] })
        },
      )}
      ${list('视频清晰度', '批量视频清晰度', resolutions, wish.resolution, resolution => set({ resolution }))}</div>
      <p role="status">${words}</p>
      ${
        !quote
          ? nothing
          : covers(quote)
            ? html`<small>文案、配音、视频及成片编排分阶段计费，每个阶段开始前计算费用并检查余额，余额不足时停止后续生成。</small>`
            : html`<p class="warning">积分不足，请充值后再创作。</p>`
      }${work.error ? html`<p class="error" role="alert">${work.error}</p>` : nothing}`
  }
  const dialog = vcModal(
    '批量一键创作',
    form,
    () => {
      const { quote } = offer()
      return html`<button type="button" class="plain" data-vc-close>取消</button><button type="button" class="primary kx-ai-action"
        aria-busy=${!!work.now || nothing} ?disabled=${!!work.now || !quote || !covers(quote)} @click=${submit}>${icon('sparkles')}开始创作 ${wish.count} 条</button>`
    },
    { width: '560px' },
  )
  dialog.querySelector('textarea')!.focus()
  await refreshTalkCapabilities()
  if (dialog.open && !work.now) set(wish.quality ? {} : usual())
}

const voiceOf = ({ person, appearance }: Presenter) =>
  appearance.voiceId || person.voice || vocaretLocal.state.voices[0]?.id
