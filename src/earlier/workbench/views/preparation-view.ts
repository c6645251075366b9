/*
 * Builds the preparation page from a person, a draft, the media and a finished readiness report.
 * preparationView draws the summary and the status buttons, then calls people, voices or assets
 * for the selected tab. The report's rows feed all of them: its states become chips and its
 * reasons become the text beside the materials. The view checks and stores nothing itself; buttons
 * and file inputs carry the actions and ids that handlers elsewhere need.
 */
import { html, nothing } from 'lit-html'
import { choice } from '../../../page/kit/ui.ts'
import type { MediaKind, WorkbenchDraft, WorkbenchPerson } from '../draft.ts'
import { button, type Icon, type Markup, pageHeading, select, statusMark, type Tone, tabs } from '../kit.ts'
import type { PreparationReadiness, Prepared, ReadinessRow } from '../production/preparation.ts'

// An overview of all that a creation is prepared with: the person's videos, the voice, and what frames the video.

interface PreparationOptions {
  person: WorkbenchPerson
  draft: WorkbenchDraft
  ready: PreparationReadiness
  tab: 'people' | 'voices' | 'assets'
  media: Prepared
}

/**
 * Text, tone and icon for a readiness state. A state that isn't listed, or a missing row, falls
 * back to the "still needed" warning in chip, so a new state looks unfinished until it gets an
 * entry.
 */
const CHIPS: Record<string, [text: string, tone: Tone, icon?: Icon]> = {
  ready: ['可用', 'success'],
  demo: ['可用', 'success'],
  off: ['未启用', 'neutral', 'info'],
  checking: ['校验中', 'warning'],
}
const chip = (row?: ReadinessRow) => statusMark(...(CHIPS[row?.state ?? ''] ?? (['待补齐', 'warning'] as const)))

/**
 * The keys are the values of a person's defaultVoice, the same three that the select in voices
 * offers.
 */
export const voiceNames = { clone: '人物原声', system: '温暖叙述 · 系统音色', sample: '自定义声音样本' }

const personChip = ({ name }: WorkbenchPerson) =>
  html`<p class="line"><img class="thumb" src="assets/presenter.jpg" alt=""><span><b>${name}</b><small>本机人物库</small></span></p>`

/**
 * The material state comes from the first row of the report, by position, while voices and assets
 * look their rows up by id. Reordering the rows would therefore change what is shown here. The
 * button for the video's description appears just for a local video.
 */
function people({ person, draft, ready }: PreparationOptions): Markup {
  // `at` becomes part of the action, so the two cards send source-0 and source-1.
  const source = (name: string, role: string, at: number) =>
    html`<article class="line"><img class="thumb" src="assets/presenter.jpg" alt="人物视频封面"><span><b>${name}</b><small>视频素材 · ${role}</small></span><span class="end">${button('预览', { action: `source-${at}`, small: true })}</span></article>`
  return html`<section class="lib-details"><header class="line"><h2>出镜人物与视频</h2><span class="end">${button('编辑人物', { action: 'edit-person', small: true })}</span></header>${personChip(person)}
      <p>同一人物的不同服装、背景和动作视频，可以轮换用于批量制作。</p>${source('自然讲述 · 正面', '默认视频', 0)}${source('日常分享 · 侧面', '批量轮换', 1)}
      <div class="line">${button('选择本地人物视频', { action: 'local-video', icon: 'upload' })}${button('选择人物视频', { action: 'demo-video', variant: 'ghost' })}${person.videoSource === 'local' ? button('查看视频理解', { action: 'understand-video', small: true }) : nothing}</div>
      <input type="file" accept="video/*" id="local-video" hidden><p>${draft.localVideoName || '当前人物档案'} · 选择文件不会上传。</p></section>
    <section class="lib-details"><h2>人物默认配置</h2><img class="thumb" src="assets/presenter.jpg" alt="周野肖像"><dl><div class="line"><dt>默认音色</dt><dd class="end">${voiceNames[person.defaultVoice]}</dd></div><div class="line"><dt>素材状态</dt><dd class="end">${ready.rows[0]?.reason ?? '尚未检查'}</dd></div></dl>
      ${button('准备默认声音', { action: 'prep-voices' })}<p>默认音色不会覆盖已提交任务。</p></section>`
}

/**
 * The player appears once the voice has a URL; until then there are just the buttons that pick or
 * play one.
 */
const voices = ({ person, ready, media }: PreparationOptions) =>
  html`<section class="lib-details"><h2>人物默认音色</h2>${personChip(person)}<p>在这里设定默认声音。创作时可以仅为本次口播覆盖。</p>
    ${select({
      id: 'person-voice',
      label: '默认声音来源',
      value: person.defaultVoice,
      options: [
        ['clone', '从人物视频克隆'],
        ['system', '选择系统音色'],
        ['sample', '上传声音样本'],
      ],
    })}
    <p class="line"><b>${voiceNames[person.defaultVoice]}</b>${chip(ready.rows.find(({ id }) => id === 'voice'))}</p>
    <div class="line">${button('选择声音样本', { action: 'voice-file', icon: 'upload' })}${button('试听声音', { action: 'listen', icon: 'play' })}${button('选择系统音色', { action: 'demo-voice', variant: 'ghost' })}</div>
    <input type="file" accept="audio/*" id="voice-file" hidden>${media.voice?.url ? html`<audio controls src=${media.voice.url}></audio>` : nothing}</section>`

/**
 * Extract ties these names to MediaKind: if one disappeared there, its entry in ASSETS would no
 * longer compile.
 */
type AssetKind = Extract<MediaKind, 'background' | 'music' | 'intro' | 'insert' | 'ending'>
/**
 * `off` is the text shown while the asset isn't in use, and `accept` limits what the file dialog
 * offers.
 */
const ASSETS: [kind: AssetKind, heading: string, off: string, accept: string][] = [
  ['background', '背景', '保留原背景，无需额外素材', 'image/*,video/*'],
  ['music', '背景音乐', '未添加音乐', 'audio/*'],
  ['intro', '片头视频', '未添加片头', 'video/*'],
  ['insert', '中间插入视频', '未添加插入素材', 'video/*'],
  ['ending', '片尾视频', '未添加片尾', 'video/*'],
]

function assets({ draft, ready, media }: PreparationOptions): Markup {
  const row = ([kind, heading, off, accept]: (typeof ASSETS)[number]) => {
    // The background has no switch of its own: anything other than the original counts as on. The
    // others read a field named after their kind, such as introEnabled, so a new kind needs
    // matching fields in the draft.
    const isOn = kind === 'background' ? draft.background !== 'original' : !!draft[`${kind}Enabled`]
    const name = draft[`${kind}Name`]
    // The three inserted videos have a description to show; the background, even when it is a
    // video, and the music don't.
    const isClip = kind !== 'background' && kind !== 'music'
    // A kind without media gives an empty object, so its description reads as still to come. An
    // intro that is on and has a name but no media entry shows exactly that.
    const { understanding, description } = media[kind] ?? {}
    const understood =
      understanding === 'confirmed'
        ? `已人工描述 · ${description}`
        : understanding === 'demo'
          ? '内容描述已保存'
          : '待理解，暂不参与自动选镜头'
    // Without a row for this kind, the chip shows the fallback warning and the reason stays empty.
    const found = ready.rows.find(({ id }) => id === kind)
    return html`<article class="lib-details"><header class="line"><h3>${heading}</h3>${chip(found)}<span class="end">${
      kind === 'background'
        ? select({
            id: 'background',
            label: '背景方式',
            value: draft.background,
            options: [
              ['original', '保留原背景'],
              ['image', '替换图片'],
              ['video', '替换视频'],
            ],
          })
        : html`<label class="choice">${choice(html`<input type="checkbox" data-asset-enable=${kind} ?checked=${isOn}>`)}启用${heading}</label>`
    }</span></header>
      <p>${isOn ? name || '尚未选择素材' : off} · ${found?.reason ?? ''}</p>${isClip && isOn && name ? html`<p>视频理解：${understood}</p>` : nothing}
      <div class="line">${button('选择素材', { action: `asset-${kind}`, small: true })}${isOn && isClip ? button('查看视频理解', { action: `understand-${kind}`, small: true }) : nothing}${isOn ? button('解除引用', { action: `remove-asset-${kind}`, small: true, variant: 'ghost' }) : nothing}</div>
      <input type="file" accept=${accept} id="asset-${kind}" data-asset-file=${kind} hidden></article>`
  }
  return html`${ASSETS.map(row)}<p>解除引用不删除用户原文件，也不改变已提交任务。</p>`
}

export function preparationView(options: PreparationOptions): Markup {
  const { ready, tab } = options
  // The report decides whether all is ready; the number comes from its list of missing items, so
  // two missing ones read "还有 2 项".
  const text = ready.ready
    ? '人物与声音已备好，可继续单条或批量创作。'
    : `还有 ${ready.missing.length} 项需要补齐，选择对应项目继续准备。`
  // All three take the same options, and just the selected one is called. The type of `tab` allows
  // no other key, so there is no fallback.
  const bodies = { people, voices, assets }
  // Each status button carries its row's tab as prepTarget, so a handler can lead from a missing
  // item to the tab where it is supplied.
  return html`${pageHeading('创作准备', text, button('去口播创作', { action: 'go-editor', variant: 'primary', icon: 'right' }))}
    <div class="line" role="group" aria-label="创作准备状态">${ready.rows.map(row => button(html`${row.label} ${chip(row)}`, { variant: 'ghost', data: { prepTarget: row.tab } }))}</div>
    ${tabs({
      id: 'preparation',
      label: '创作准备分类',
      selected: tab,
      items: [
        ['people', '人物视频'],
        ['voices', '声音音色'],
        ['assets', '素材与包装'],
      ],
    })}
    <div id="preparation-panel" role="tabpanel" aria-labelledby="preparation-${tab}">${bodies[tab](options)}</div>`
}
