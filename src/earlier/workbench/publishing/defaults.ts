/*
 * Opens a dialog that edits publishing defaults, either of one account or of the platform
 * templates, and can copy the templates onto chosen accounts. The closure holds the platform
 * shown, its values, the status text and the selected account ids; draw() renders the body from
 * these. Listeners on the dialog element handle clicks, changes and keys, so they go on working
 * after a redraw. Every write to an account or a template runs inside list.commit, and the values
 * in the closure move on only when it reports success.
 */
import { html, nothing, render } from 'lit-html'
import { data } from '../../../page/kit/html.ts'
import { choice } from '../../../page/kit/ui.ts'
import { type PlatformId, platformIds } from '../../../shared/publishing/platforms.ts'
import type { SettingValue } from '../../../shared/publishing/settings.ts'
import { button, drawAnew, type Markup } from '../kit.ts'
import {
  type AccountList,
  avatar,
  logoOf,
  PLATFORMS,
  platformRow,
  tabName,
  type WorkbenchAccount,
  type WorkbenchPublishDefaults,
} from './account-list.ts'
import { platformCatalog } from './catalogue.ts'

// How posts of an account are set when nothing else is said: for one account, or as a template for each platform.

const BASE: WorkbenchPublishDefaults = {
  visibility: 'public',
  allowDownload: true,
  collection: '',
  copyright: 'original',
  partitionId: '',
  creationStatementId: '-1',
}
/**
 * Shown until the first save, and again after a change of tab, because the status belongs to the
 * values on screen.
 */
const UNTOUCHED = '填写后自动保存'

type Options = readonly (readonly [value: SettingValue, label: string])[]

const VISIBILITIES: Record<string, string> = { public: '公开', friends: '好友可见', private: '仅自己' }

/** Those that the catalogue doesn't define. */
const own: Record<string, { label: string; options(platform: PlatformId): Options }> = {
  visibility: {
    label: '谁可以看',
    options: platform => platformCatalog.platforms[platform].visibility.map(id => [id, VISIBILITIES[id] ?? id]),
  },
  allowDownload: {
    label: '允许下载',
    // Real booleans, though a select hands back text: read() turns 'true' and 'false' into
    // booleans again before they are stored.
    options: () => [
      [true, '允许'],
      [false, '不允许'],
    ],
  },
  copyright: {
    label: '投稿类型',
    options: () => [
      ['original', '自制'],
      ['repost', '转载'],
    ],
  },
  partitionId: { label: '投稿分区', options: () => [['', '请选择']] },
  creationStatementId: { label: '创作声明', options: () => [['-1', '不添加声明']] },
}

/**
 * Lies between BASE and the stored values when a dialog starts, so a catalogue default beats BASE
 * and gives way to what the user saved.
 */
const catalogDefaults = Object.fromEntries(
  Object.entries(platformCatalog.fields).map(([key, { default: value }]) => [key, value]),
)

export const defaultFields = (platform: PlatformId): string[] =>
  platformCatalog.platforms[platform].accountFields.filter(key => key !== 'declaration')

/** What can be chosen for a setting; a value that is none of it shows as nothing chosen. */
export function choicesFor(platform: PlatformId, key: string, value: SettingValue): Options | undefined {
  // The dialog's own definition wins, then the platform's options, then the general ones. With
  // none of them the result is undefined, and setting() draws a free input instead of a select.
  const known = platformCatalog.fields[key]
  const options = own[key]?.options(platform) ?? known?.optionsByPlatform?.[platform] ?? known?.options
  const isKnown = options?.some(([option]) => String(option) === String(value) || option === '')
  return options && !isKnown ? [['', '请选择'], ...options] : options
}

/**
 * allowDownload is named because its options come from the table above and not from the
 * catalogue's type. For a boolean setting, any text but 'true' reads as false.
 */
const read = (key: string, text: string): SettingValue =>
  key === 'allowDownload' || platformCatalog.fields[key]?.type === 'boolean' ? text === 'true' : text

/** Without an account it edits the templates of all platforms. */
export function openDefaults(list: AccountList, tab: PlatformId, account?: WorkbenchAccount) {
  const { host, accounts } = list
  // All accounts start out selected, so a sync pressed straight away overwrites each of them.
  const selected = new Set(accounts.map(({ id }) => id))
  let platform = account?.platform ?? tab
  // A function and not a value, since platform changes with the tab.
  const stored = () => (account ? account.publishDefaults : list.defaults[platform])
  // Later spreads win. The clone keeps edits away from the stored object until keep() writes them,
  // and an absent object spreads to nothing.
  const starting = () => ({ ...BASE, ...catalogDefaults, ...structuredClone(stored()) })
  let values: WorkbenchPublishDefaults = starting()
  let state = UNTOUCHED

  const { el } = host.dialog(account ? '账号发布设置' : '平台全局设置')
  el.classList.add('kx-defaults-dialog')
  if (!account) el.classList.add('kx-global-defaults-dialog')
  el.style.setProperty('--dialog', '880px')
  const heading = el.querySelector('.ui-dialog-heading h2')!
  const titled = document.createElement('div')
  // The wrapper has to take the heading's place before the heading moves into it; the other way
  // round, an element would have to be put inside itself.
  heading.replaceWith(titled)
  titled.append(heading)
  // lit-html inserts after the children already there, so the heading stays above this line.
  render(html`<small>${account ? account.alias : '统一维护五个平台的发布模板'}</small>`, titled, { renderBefore: null })
  const body = el.querySelector<HTMLElement>('.ui-dialog-body')!

  function setting(key: string): Markup {
    const known = platformCatalog.fields[key]
    const label = own[key]?.label ?? known?.label ?? key
    const value = values[key] ?? ''
    const options = choicesFor(platform, key, value)
    const help = platformCatalog.hints[platform][key] ?? '请选择当前账号可用的选项。'
    // Settings listed as automated for the platform lose the confirmation note even when the
    // catalogue marks them for review.
    const isReviewed = known?.review && !platformCatalog.automatedFields[platform]?.includes(key)
    return html`<div class="field kx-default"><span>${label}<button type="button" class="plain help" aria-label="${label}规则说明" aria-expanded="false" ${data({ kxHelp: help })}>?</button></span>${
      options
        ? html`<select aria-label=${label} data-kx-default=${key}>${options.map(([option, name]) => html`<option value=${String(option)} ?selected=${String(option) === String(value)}>${name}</option>`)}</select>`
        : html`<input type=${known?.type === 'time' ? 'time' : 'text'} maxlength="500" aria-label=${label} data-kx-default=${key} value=${String(value)}>`
    }${isReviewed ? html`<small>发布前需在平台确认</small>` : nothing}</div>`
  }

  const sync = () => html`<section class="kx-sync"><h3>账号设置同步</h3>
    <div class="line"><span>已选 <span data-kx-selected>${selected.size}</span> / ${accounts.length} 个账号</span>${button('全选账号', { small: true, variant: 'ghost', data: { kxSelect: 'all' } })}${button('清空选择', { small: true, variant: 'ghost', data: { kxSelect: 'none' } })}</div>
    <p>同步将覆盖所选账号的单独设置，历史发布任务不会改变。</p>
    <div class="line">${PLATFORMS.map(({ id, name }) => button(`全选${name}（${accounts.filter(account => account.platform === id).length}）`, { small: true, variant: 'ghost', data: { kxSelectPlatform: id } }))}</div>
    ${accounts.length ? accounts.map(({ id, alias, platform = 'douyin' }) => html`<label class="choice">${choice(html`<input type="checkbox" data-kx-sync-account=${id} ?checked=${selected.has(id)}>`)}${avatar(alias)}<span><b>${alias}</b><small>${platformRow(platform).name} · 粉丝 — · 作品 —</small></span>${logoOf(platform)}</label>`) : html`<p>暂无可同步账号。</p>`}</section>`

  function draw() {
    const hint = account
      ? '填写后自动保存，所有工程的新任务使用这些设置。'
      : '修改后自动保存；点击下方“覆盖同步到所选账号”才会替换账号单独设置。'
    drawAnew(
      body,
      html`${
        account
          ? nothing
          : html`<div role="tablist" aria-label="平台发布模板">${platformIds.map(id => html`<button type="button" role="tab" aria-selected=${id === platform} tabindex=${id === platform ? 0 : -1} ${data({ kxDefaultsTab: id })}>${logoOf(id)}<span class="tab-label">${tabName(id)}</span></button>`)}</div>`
      }
        <p>${hint} 标题、描述、封面、章节和话题随作品设置。</p>
        <div class="lib-fields">${defaultFields(platform).map(setting)}</div>
        ${platform === 'bilibili' ? html`<div class="line">${button('刷新分区与声明', { small: true, data: { kxCatalog: '' } })}<small>发布前请刷新平台目录。</small></div>` : nothing}
        ${account ? nothing : sync()}
        <footer class="line"><span role="status" aria-live="polite" data-kx-save-status>${state}</span>${account ? nothing : html`<span class="end">${button('覆盖同步到所选账号', { variant: 'primary', data: { kxSync: '' } })}</span>`}</footer>`,
    )
  }

  // Stores the text and also writes it to the page: the node shows it now, and the next draw()
  // repeats it.
  const say = (text: string) => {
    state = text
    body.querySelector('[data-kx-save-status]')!.textContent = text
  }
  // Has to run inside list.commit. The clone keeps the stored object separate from the one the
  // dialog goes on using.
  const keep = (next: WorkbenchPublishDefaults) => {
    if (account) account.publishDefaults = structuredClone(next)
    else list.defaults[platform] = structuredClone(next)
  }

  function save(key: string, text: string) {
    // Built aside, so that values still holds the last committed state when the commit fails.
    const next = { ...values, [key]: read(key, text) }
    const isSaved = list.commit(() => keep(next))
    if (isSaved) values = next
    say(isSaved ? '已保存到此浏览器' : '保存失败，请修改后重试')
  }

  /** Also what is typed and not saved yet. */
  function overwrite() {
    if (!selected.size) return say('请先选择要同步的账号')
    // A text input fires change only when it is left or confirmed, so the fields are read
    // directly. They belong to the platform on screen.
    const typed = Array.from(body.querySelectorAll<HTMLInputElement>('[data-kx-default]'), field => [
      field.dataset.kxDefault!,
      read(field.dataset.kxDefault!, field.value),
    ])
    const next = { ...values, ...Object.fromEntries(typed) }
    const isSaved = list.commit(() => {
      // Comes before the loop, which reads the templates back; otherwise accounts of the shown
      // platform would get the template without the latest edits.
      keep(next)
      for (const one of accounts.filter(({ id }) => selected.has(id))) {
        // Each account receives the template of its own platform, not of the open tab. The whole
        // object is replaced, so its separate settings are lost, and BASE fills in what the
        // template leaves out.
        one.publishDefaults = { ...BASE, ...structuredClone(list.defaults[one.platform!]) }
        one.publishDefaultsUpdatedAt = Date.now()
      }
    })
    if (isSaved) values = next
    say(isSaved ? `已覆盖同步到 ${selected.size} 个账号` : '覆盖同步失败，未修改账号设置，请重试')
  }

  // Tells whether a bubble was open, which lets the Escape listener decide if the key is used up.
  function hideHelp(): boolean {
    const bubble = el.querySelector('[data-kx-help-bubble]')
    bubble?.remove()
    for (const button of el.querySelectorAll('[data-kx-help]')) button.ariaExpanded = 'false'
    return !!bubble
  }

  function showHelp(button: HTMLElement) {
    // Read before hideHelp(), which resets it to 'false'; without that order a second press would
    // reopen the bubble instead of closing it.
    const wasShown = button.ariaExpanded === 'true'
    hideHelp()
    if (wasShown) return
    const bubble = document.createElement('div')
    Object.assign(bubble, { role: 'tooltip', textContent: button.dataset.kxHelp })
    bubble.dataset.kxHelpBubble = ''
    button.closest('.kx-default')!.append(bubble)
    button.ariaExpanded = 'true'
  }

  function show(next: PlatformId) {
    // Set before starting(), which finds the stored values through it. Focus comes last because
    // the tab has to be looked up in the fresh drawing.
    platform = next
    values = starting()
    state = UNTOUCHED
    draw()
    el.querySelector<HTMLElement>(`[data-kx-defaults-tab="${next}"]`)!.focus()
  }

  // With others the ids are added to the selection, so picking two platforms in turn selects both;
  // without it they replace the selection, and an empty list clears it.
  const select = (ids: string[], others = false) => {
    if (!others) selected.clear()
    for (const id of ids) selected.add(id)
    draw()
  }
  /** What the dialog's buttons do, by the mark that they carry. */
  const presses: Record<string, (value: string) => void> = {
    kxDefaultsTab: id => show(id as PlatformId),
    kxSelect: which => select(which === 'all' ? accounts.map(({ id }) => id) : []),
    kxSelectPlatform: id =>
      select(
        accounts.filter(({ platform }) => platform === id).map(({ id }) => id),
        true,
      ),
    kxSync: overwrite,
    kxCatalog: () => host.notify('暂时无法获取平台目录，请稍后重试'),
  }

  el.addEventListener('click', ({ target }) => {
    const pressed = (target as Element).closest('button')
    if (!pressed) return
    // Handled before the general hideHelp(), or the button would already look closed when
    // showHelp() checks it.
    if (pressed.dataset.kxHelp !== undefined) return showHelp(pressed)
    hideHelp()
    // Tested against undefined because marks such as kxSync carry an empty value, which is falsy.
    const mark = Object.keys(presses).find(mark => pressed.dataset[mark] !== undefined)
    if (mark) presses[mark]!(pressed.dataset[mark]!)
  })
  el.addEventListener('change', ({ target }) => {
    const field = target as HTMLInputElement
    const { kxDefault, kxSyncAccount: id } = field.dataset
    if (kxDefault) save(kxDefault, field.value)
    if (!id) return
    if (field.checked) selected.add(id)
    else selected.delete(id)
    // Only the number is rewritten here, so ticking a box needs no redraw.
    body.querySelector('[data-kx-selected]')!.textContent = String(selected.size)
  })
  el.addEventListener('keydown', event => {
    // Other keys leave the bubble alone. Escape is held back only when it closed one; otherwise it
    // goes on to whoever else listens.
    if (event.key !== 'Escape' || !hideHelp()) return
    event.preventDefault()
    event.stopPropagation()
  })
  draw()
}
