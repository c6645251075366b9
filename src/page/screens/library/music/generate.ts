/*
 * Holds the form for generated music, its price and the order itself. What is typed goes straight
 * into `wish`, from which the form, the price on the button and the order are all made. The price
 * depends on the account's pricing and the chosen length. Before ordering, the account is read
 * afresh and compared with the one the button was drawn from, so a change of user, project or
 * price stops the order.
 */
import { html, type TemplateResult } from 'lit-html'
import type { AccountSnapshot } from '../../../../shared/account/account.ts'
import { quote } from '../../../../shared/account/pricing.ts'
import * as musicDuration from '../../../../shared/library/music-duration.ts'
import { render } from '../../../frame/render.ts'
import { readAccount } from '../../../host/account.ts'
import { kesto } from '../../../host/adapter.ts'
import { actionButton } from '../../../kit/component-runtime.ts'
import { status } from '../../../kit/notice.ts'
import { options, select } from '../../../kit/select.ts'
import { field } from '../../../kit/ui-components.ts'
import { shell } from '../../../state/shell-state.ts'

/**
 * Makes a new object on each call, so that the defaults stay intact when `wish` is changed.
 */
const fresh = () => ({
  name: '',
  prompt: '',
  duration: 30, // seconds
  mood: '温暖',
  style: '轻音乐',
  instrument: '钢琴',
  rhythm: '舒缓',
})

/** Stays as it was typed while the page lives. */
const wish = fresh()

/**
 * Overwrites the fields in place, since the form and the price keep reading this same object.
 */
export const forgetMusicWish = (): void => void Object.assign(wish, fresh())

/**
 * Each key is also a field of `wish` and the end of the id of its select; all three must agree, or
 * a choice is lost. The first choice in each list is the default in `fresh`.
 */
const CHOICES = {
  mood: { name: '情绪', of: ['温暖', '轻松', '愉悦', '治愈', '沉静', '活力', '神秘'] },
  style: { name: '风格', of: ['轻音乐', '氛围音乐', '流行', '爵士', '电子', '国风', '电影感'] },
  instrument: { name: '乐器', of: ['钢琴', '吉他', '弦乐', '合成器', '民族乐器', '交给 AI'] },
  rhythm: { name: '节奏', of: ['舒缓', '适中', '轻快'] },
}

const lengths = () => musicDuration.options(shell.data.account.musicCapabilities)

/** Music is charged in steps of five credits, whatever its rule says of other work. */
const creditsFor = ({ musicPricing }: AccountSnapshot): number | null =>
  quote(musicPricing && { ...musicPricing, rounding_step: 5 }, wish.duration)

/**
 * An unknown price or balance counts as not affordable. A balance equal to the price is enough.
 */
const isAffordable = (account: AccountSnapshot): boolean => {
  const credits = creditsFor(account)
  return credits !== null && account.balance !== null && account.balance >= credits
}

export function generateButton(): TemplateResult {
  const { account } = shell.data
  const credits = creditsFor(account)
  const price = html`AI 生成音乐<span class="cost">· ${credits === null ? '费用待确认' : `${credits}积分`}</span>`
  return actionButton('music-generate', price, {
    kind: 'primary',
    disabled: !shell.projectId || !isAffordable(account) || !account.capabilities.music,
  })
}

export function musicForm(): TemplateResult {
  const typed = (event: Event) => {
    const { id, value } = event.target as HTMLInputElement
    // The id names the field: music-duration becomes `duration`, and its text 30 becomes the
    // number 30, which the price is reckoned from. A new control needs an id of this form.
    Object.assign(wish, { [id.slice('music-'.length)]: id === 'music-duration' ? Number(value) : value })
    if (id === 'music-duration') render() // it has another price
  }
  const list = (id: string, name: string, choices: { id: string; name: string }[], chosen: string) =>
    field(name, select(html`<select id="music-${id}">${options(choices, chosen)}</select>`))
  const seconds = lengths().map(value => ({ id: String(value), name: musicDuration.label(value) }))
  // One pair of listeners on the form serves all its fields, as their events bubble up. Submitting
  // is stopped, because Enter in the name field would otherwise load the page anew.
  return html`<form aria-label="背景音乐生成" @input=${typed} @change=${typed} @submit=${(event: Event) => event.preventDefault()}>
    <h2>AI 生成音乐</h2>
    <div class="pairs">${field(
      '音乐名称',
      html`<input id="music-name" maxlength="60" placeholder="例如：花市清晨" .value=${wish.name}>`,
    )}${list('duration', '目标时长', seconds, String(wish.duration))}</div>
    ${field(
      '音乐描述',
      html`<textarea id="music-prompt" rows="3" maxlength="1600" placeholder="例如：轻柔、明亮，有清晨逛花市的松弛感，适合口播背景"
        .value=${wish.prompt}></textarea>`,
    )}
    <div class="pairs">${Object.entries(CHOICES).map(([id, { name, of }]) =>
      list(
        id,
        name,
        of.map(choice => ({ id: choice, name: choice })),
        wish[id as keyof typeof CHOICES],
      ),
    )}</div>
    <small>预置音乐和导入音乐可直接使用。</small>
  </form>`
}

/** Orders the music when it still costs what the button said. */
export async function generateMusic(): Promise<void> {
  const { projectId, data } = shell
  const { name, prompt, duration, mood, style, instrument, rhythm } = wish
  // Project, wish and shown price are taken before the wait. The price is reckoned again
  // afterwards with the length chosen by then, so a length changed meanwhile to one of another
  // price also stops the order.
  const shown = creditsFor(data.account)
  const account = await readAccount()
  if (account.user?.id !== data.account.user?.id) throw new Error('账号已变化，请重新打开音乐生成')
  if (shell.projectId !== projectId) throw new Error('工程已变化，请重新生成')
  // Two unknown prices are equal and pass here; the next check stops them.
  if (creditsFor(account) !== shown) throw new Error('音乐费用已更新，请确认后重新生成')
  if (!isAffordable(account)) throw new Error('积分不足或费用尚未确认，请充值后再生成')
  const setting = '纯音乐，无人声，适合视频旁白背景'
  // With the default choices the text ends in 温暖；轻音乐；钢琴；舒缓节奏, after the user's words and the fixed
  // request for music without voices.
  const words = [prompt, setting, mood, style, instrument, `${rhythm}节奏`].join('；')
  await kesto.generateMusic(projectId, { name, prompt: words, duration })
  render()
  status('AI 生成音乐已开始创作，可以继续准备视频', 'done')
}
