import { html, nothing } from 'lit-html'
import { projectPresenters, vc, vcChoose } from '../../../frame/product.ts'
import { render } from '../../../frame/render.ts'
import { deleteLocal } from '../../../host/deletion.ts'
import { nameVoices, vocaretLive } from '../../../host/live.ts'
import { kestoConfirm, mayDiscard } from '../../../kit/confirm.ts'
import { vcModal } from '../../../kit/dialog.ts'
import { listed } from '../../../kit/format.ts'
import { icon } from '../../../kit/icon-runtime.ts'
import { status } from '../../../kit/notice.ts'
import { options, select } from '../../../kit/select.ts'
import { field } from '../../../kit/ui-components.ts'
import { working } from '../../../kit/working.ts'
import { keepPlayer } from '../../../player/player.ts'
import { dropMedia, videoStage } from '../../../player/video-stage.ts'
import { shell } from '../../../state/shell-state.ts'
import { vocaretLocal } from '../../../state/store.ts'
import { unsavedVideos } from '../../creator/list/list.ts'
import { newCreation } from '../../creator/list/opening.ts'
import { creator } from '../../creator/state.ts'
import { nameField } from '../name-field.ts'
import { assertPrice, understandingCost, understandingCredits } from '../prices.ts'
import { fileSize, frameSize, shapeVoice, voiceChoices } from './facts.ts'

const CHANGED = '工程内容已变化，请重新打开详情'

/** Shows a presenter's video with all that the user says of it. Nothing is kept before they save. */
export function showDetails(id: string): void {
  const projectId = shell.projectId
  const find = () => (shell.projectId === projectId ? projectPresenters() : []).find(one => one.appearance.id === id)
  const opened = find()
  if (!opened) return
  const { appearance } = opened
  let { name, description = '' } = appearance
  let voice = shapeVoice(opened)
  const work = working<'understanding' | 'removing'>(() => dialog, { drawn: () => player.mount() })
  const { show } = work

  const understand = () =>
    work.run(async () => {
      await assertPrice(() => understandingCredits(duration))
      const answer = await vocaretLive.analyzeCharacter(appearance.sourceCharacterId ?? id, projectId)
      description = answer.character.description ?? description
      status('形象理解已完成', 'done')
    }, 'understanding')

  /** Keeps what the dialog says; answers the presenter unless something stands in the way. */
  const save = () => {
    const now = find()
    const wanted = naming.typed() ?? name
    work.error = now ? (wanted ? '' : '请填写形象名称') : CHANGED
    if (!now || work.error) return show()
    Object.assign(now.appearance, { name: wanted, description, voiceId: voice })
    if (vc.appearance === id) vc.voice = voice
    nameVoices()
    vocaretLocal.persist()
    dialog.close()
    return now
  }
  const saveOnly = () => {
    if (!save()) return
    render()
    status('出镜形象已保存', 'done')
  }
  const create = () => {
    const now = save()
    if (!now) return
    vcChoose(now.person, now.appearance)
    if (creator.showList) return newCreation()
    shell.route = 'ai' // the open creation has taken the presenter
    render()
  }

  const remove = async () => {
    const unsaved = unsavedVideos(projectId, id)
    const { projectPeople, exampleSampleCharacterIds } = vocaretLocal.state
    const isElsewhere = Object.entries(projectPeople).some(
      ([project, list]) => project !== projectId && list.includes(opened.person.id),
    )
    const hasOriginal = !appearance.avatarTaskId && !exampleSampleCharacterIds?.includes(opened.person.id)
    const stays = `${hasOriginal ? '电脑上的原视频和' : ''}已保存的作品不受影响。`
    const { response } = await kestoConfirm({
      title: '移除出镜形象？',
      message: [
        isElsewhere
          ? `“${appearance.name}”会从当前工程移除，其他工程仍可使用。已保存的作品不受影响。`
          : `“${appearance.name}”会从岚音口播中删除，不能恢复。${stays}`,
        ...(unsaved.length ? ['以下视频还没有保存到我的作品，移除后仍可在 AI 创作中打开并保存：'] : []),
        ...listed(unsaved, '条视频'),
        ...(appearance.avatarTaskId ? ['它的音色会一起删除，除非还有内容在使用。'] : []),
      ].join('\n'),
      buttons: ['取消', '移除形象'],
      type: 'warning',
    })
    if (response !== 1 || !find()) return
    dropMedia(dialog)
    await work.run(async () => {
      await deleteLocal('appearance', id, { projectId })
      dialog.close()
      render()
    }, 'removing')
  }

  const naming = nameField({
    name: () => name,
    rename: wanted => wanted !== '' && (name = wanted),
    redraw: show,
  })
  const isChanged = () => {
    const now = find()
    if (!now) return false
    const { appearance } = now
    return name !== appearance.name || description !== (appearance.description ?? '') || voice !== shapeVoice(now)
  }
  const { duration = 0, detection } = appearance
  const content = () => html`
    ${videoStage({ label: '人物视频', ...appearance, url: work.now === 'removing' ? '' : appearance.video })}
    <section class="editor">
      <dl><dt>视频时长</dt><dd>${duration.toFixed(1)} 秒</dd><dt>画面尺寸</dt><dd>${frameSize(appearance)}</dd>
        <dt>视频大小</dt><dd>${fileSize(appearance.fileBytes)}</dd><dt>人物检测</dt><dd>${detection ? '已识别清晰人脸' : '待检测'}</dd></dl>
      ${field(
        '绑定音色',
        select(
          html`<select aria-label="绑定音色" @change=${(event: Event) => {
            voice = (event.target as HTMLSelectElement).value
          }}>${options(voiceChoices(), voice)}</select>`,
        ),
      )}
      ${field(
        '形象描述',
        html`<textarea rows="6" maxlength="500" placeholder="服装、场景、适用内容…" .value=${description}
          @input=${(event: Event) => {
            description = (event.target as HTMLTextAreaElement).value
          }}></textarea>`,
      )}
      ${
        (find() ?? opened).appearance.description
          ? nothing
          : html`<button type="button" class="kx-ai-action" ?disabled=${!!work.now} aria-busy=${work.now === 'understanding' || nothing}
            @click=${understand}>${icon('sparkles')}AI 理解形象${understandingCost(duration)}</button>`
      }
      <p class="error" role="alert">${work.error}</p>
    </section>`
  const dialog = vcModal(
    '出镜形象详情',
    content,
    () => html`<button type="button" class="plain danger" ?disabled=${!!work.now} @click=${remove}>${icon('trash-2')}移除形象</button>
      <div class="end"><button type="button" class="plain" data-vc-close>取消</button><button type="button" ?disabled=${!!work.now}
        @click=${saveOnly}>保存</button><button type="button" class="primary" ?disabled=${!!work.now} @click=${create}>${icon('sparkles')}用此形象创作</button></div>`,
    {
      width: '880px',
      layout: 'split',
      head: (title, closer) => html`${title}${naming.view(!!work.now)}${closer}`,
      mayClose: () => !isChanged() || mayDiscard('放弃形象修改？'),
      closed: () => player.release(),
    },
  )
  const player = keepPlayer(() => dialog.querySelector('.stage'))
  player.mount()
}
