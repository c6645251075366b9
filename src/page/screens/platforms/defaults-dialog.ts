/*
 * Opens the dialog for publishing defaults, either of one account or, without an account id, of
 * the platforms' templates. The edited values live in `form`, which saves them and asks for a
 * redraw; the functions here only draw them and pass on changes. Copying templates, refreshing
 * options and switching platforms go through `attempt`, which first waits until pending edits are
 * saved. Answers from the host replace the lists in `shell.data`, from which the next drawing
 * reads.
 */
import { html, nothing, type TemplateResult } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { kestoErrors } from '../../../shared/errors/error-texts.ts'
import type { PlatformAccount } from '../../../shared/publishing/account.ts'
import { unsupportedSettings } from '../../../shared/publishing/extra-settings.ts'
import { type PlatformId, platformIds, platformMetadata } from '../../../shared/publishing/platforms.ts'
import { kesto } from '../../host/adapter.ts'
import { redraw } from '../../kit/dialog.ts'
import { fresh } from '../../kit/scope.ts'
import { options, select } from '../../kit/select.ts'
import { tabs } from '../../kit/ui-components.ts'
import { shell } from '../../state/shell-state.ts'
import { accountBoxes } from '../publishing/account-boxes.ts'
import { accountLabel, accountOf, platformName } from '../publishing/accounts.ts'
import { openDialog } from '../publishing/dialogs.ts'
import { helpButton, publishRule } from '../publishing/field-help.ts'
import { platformLogo } from '../publishing/pictures.ts'
import { session } from '../publishing/scope.ts'
import { showOutcome } from '../publishing/sync.ts'
import {
  isUnsure,
  repostsWithMark,
  savedValues,
  settingChoices,
  settingLabel,
  startingValues,
} from './default-settings.ts'
import { defaultsForm, saveTemplate, templateOf } from './defaults-form.ts'

// What every new publication starts from: for one account, or as a template for all accounts of a platform. It saves
// itself while the user edits.

const TYPING = 350
/**
 * Limits the free text inputs and is also told to the help text, so that both name the same
 * length.
 */
const LONGEST_TEXT = 500
const OF_THE_WORK = '标题、描述、封面和话题随作品设置。'

export const openAccountDefaults = (account: PlatformAccount): void => openDefaults(account.platform, account.id)

/** The templates of all platforms, and a way to copy them into accounts. */
export const openGlobalDefaults = (platform: PlatformId): void => openDefaults(platform)

/**
 * Without `accountId` the dialog works on templates: only then are there platform tabs, the choice
 * of accounts and the button for copying.
 */
function openDefaults(first: PlatformId, accountId?: string): void {
  // The callback uses `dialog`, which is declared at the end of this function, so the form must
  // not call it before the dialog is open.
  const form = defaultsForm(first, accountId, () => redraw(dialog))
  let busy = false
  let refreshing = false

  /** One thing at a time, and only after everything is saved. */
  const attempt = (work: () => unknown) => async () => {
    busy = true
    redraw(dialog)
    try {
      await form.settle()
      // A failure of the work itself is told in the dialog. If `settle` rejects instead, the work
      // doesn't start at all, so nothing is copied or switched on top of unsaved edits.
      await Promise.resolve(work()).catch(error => form.tell(kestoErrors.message(error)))
    } catch {} // it stays as it is until it can be saved
    busy = false
    redraw(dialog)
  }

  const accounts = () => shell.data.platformAccounts
  // All accounts are picked at the start. `accountBoxes` gets this same object, so a replaced
  // `picked` set reaches it with the next drawing.
  const picking = { picked: new Set(accounts().map(({ id }) => id)), changed: () => redraw(dialog) }
  // Filters the present accounts rather than listing the picked ids, so an account removed in the
  // meantime drops out.
  const chosen = () => accounts().filter(({ id }) => picking.picked.has(id))
  const pickAll = (all: boolean) => () => {
    picking.picked = new Set(all ? accounts().map(({ id }) => id) : [])
    redraw(dialog)
  }
  const copyToAccounts = attempt(async () => {
    // The platforms among the chosen accounts that have no template yet, each once: two Douyin
    // accounts without a template and one Bilibili account with one give just Douyin.
    const without = new Set(chosen().flatMap(({ platform }) => (templateOf(platform) ? [] : platform)))
    // These platforms get their starting values saved as a template, one after the other and
    // before the sync, so that there is something to copy for each.
    for (const id of without) await saveTemplate(id, savedValues(id, startingValues(id)))
    const answer = await fresh(kesto.syncGlobalPublishDefaults(chosen().map(({ id }) => id)), session)
    shell.data.platformAccounts = answer.accounts
    form.tell(`已覆盖同步 ${answer.count} 个账号`)
  })

  const catalogs = () => {
    const known = shell.data.bilibiliCatalogs ?? {}
    // One account sees only its own catalog; the templates take all known ones together, so a
    // choice is open only if every one of these accounts may use it. An account without a catalog
    // adds nothing, and without any catalog the permissions count as unknown.
    return (accountId ? [accountId] : Object.keys(known)).flatMap(id => known[id] ?? [])
  }
  const refreshOptions = attempt(async () => {
    // For a template any account on a platform with partitions will do; the first one is asked.
    const target = accountId ?? accounts().find(({ platform }) => platformMetadata[platform].hasPartitions)?.id
    // Caught by `attempt`, which shows the text in the dialog.
    if (!target) throw new Error('请先添加B站账号')
    refreshing = true
    redraw(dialog)
    // `refreshing` is reset on failure as well, or the button would look busy for good. The redraw
    // at the end of `attempt` then shows it.
    const answer = fresh(kesto.refreshBilibiliPartitions(target), session).finally(() => (refreshing = false))
    shell.data.bilibiliCatalogs = (await answer).catalogs ?? {}
    form.tell('投稿选项已刷新')
  })

  const setting = (key: string): TemplateResult => {
    const { platform, values } = form
    const id = `default-${key}`
    const name = settingLabel(platform, key)
    const choices = settingChoices(platform, key, values, catalogs())
    // The list knows only strings, so the choice is looked up by its id to get the real value
    // back: `true` comes from the text "true", and `undefined` from the empty one.
    const choose = ({ target }: Event) =>
      form.set(key, choices!.find(({ id }) => id === (target as HTMLSelectElement).value)!.value)
    // Text passes a delay of 350 along with each keystroke; choices from a list pass none.
    const type = ({ target }: Event) => form.set(key, (target as HTMLInputElement).value, TYPING)
    // In the text input `live` compares with what the field really holds, not with what was drawn
    // last, so a redraw sets the value only where the two differ.
    return html`<div class="setting"><label for=${id}>${name}</label>${helpButton(publishRule(key, platform, { maxLength: LONGEST_TEXT }), name)}${
      choices
        ? select(html`<select id=${id} @change=${choose}>${options(choices, String(values[key] ?? ''))}</select>`)
        : html`<input id=${id} maxlength=${LONGEST_TEXT} placeholder="未填写" .value=${live(String(values[key] ?? ''))} @input=${type}>`
    }</div>`
  }

  const leftovers = () => {
    const rows = unsupportedSettings(form.platform, form.values)
    const clear = () => {
      // Sets every unsupported setting to its neutral value, and only on the user's click; until
      // then the old values are kept.
      for (const { key, default: neutral } of rows) form.set(key, neutral)
    }
    return rows.length
      ? html`<p class="line warning">旧设置中的 ${rows.map(({ label }) => label).join('、')} 暂不支持自动发布，原值已保留。<button
          type="button" class="end" ?disabled=${busy} @click=${clear}>清除不支持的旧设置</button></p>`
      : nothing
  }

  const bilibiliNotes = () =>
    html`${repostsWithMark(form.values) ? html`<p class="warning" role="status">B站转载稿件不支持添加水印，请明确改为“不添加水印”或“跟随平台”后发布。</p>` : nothing}
      <div class="line"><small>${
        isUnsure(catalogs()) ? '部分账号权限尚未确认，请刷新投稿选项后选择。' : '未开放的账号选项不可新选。'
      } 已保存的选择会保留，不会自动改为公开。</small><button type="button" class="plain end" ?disabled=${busy}
        aria-busy=${refreshing || nothing} @click=${refreshOptions}>刷新分区、声明与权限</button></div>`

  const content = () => html`${accountId ? nothing : platformTabs()}
    <div class="settings sheet">${platformMetadata[form.platform].accountFields.map(setting)}</div>
    ${leftovers()}${platformMetadata[form.platform].hasPartitions ? bilibiliNotes() : nothing}
    ${accountId ? nothing : copies()}`

  const platformTabs = () =>
    tabs({
      name: '平台',
      items: platformIds.map(id => ({ id, name: platformName(id), picture: platformLogo(id) })),
      chosen: form.platform,
      // The form turns to the other platform only after the edits on the present one are saved; if
      // that fails, the present one stays open.
      choose: id => void attempt(() => form.begin(id as PlatformId))(),
    })

  const copies =
    () => html`<small>修改后自动保存；点击下方“覆盖同步到所选账号”才会替换账号单独设置。 ${OF_THE_WORK}</small>
    <section>
      <div class="line"><h3>账号设置同步</h3><small>已选 ${chosen().length} / ${accounts().length} 个账号</small><div class="end"><button
        type="button" class="plain" @click=${pickAll(true)}>全选账号</button><button type="button" class="plain"
        @click=${pickAll(false)}>清空选择</button></div></div>
      ${accountBoxes(accounts(), picking)}
    </section>`

  const account = accountId && accountOf(accountId)
  // Worked out once at opening, so the heading keeps this text, while `form.message` in the footer
  // is read anew at each drawing.
  const note = account ? accountLabel(account) : '统一维护五个平台的发布模板'
  const dialog = openDialog(
    accountId ? '账号发布设置' : '平台全局设置',
    content,
    () =>
      html`<small><b role="status">${form.message}</b><br>${
        accountId
          ? `所有工程的新任务使用这些设置。 ${OF_THE_WORK}`
          : '同步将覆盖所选账号的单独设置，历史发布任务不会改变。'
      }</small>${
        accountId
          ? nothing
          : html`<button type="button" class="primary" ?disabled=${busy} @click=${copyToAccounts}>覆盖同步到所选账号</button>`
      }`,
    {
      id: 'publish-defaults',
      width: '760px',
      head: (title, closer) => html`${title}<small class="cut" title=${note}>${note}</small>${closer}`,
      closed() {
        // The outcome is fetched only after the form has finished closing. A failure there is
        // passed over silently, as the dialog that could show it is gone.
        form.close().then(showOutcome, () => {}) // an older answer may still be on its way
      },
    },
  )
}
