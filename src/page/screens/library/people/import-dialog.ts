import { html, nothing } from 'lit-html'
import { kestoErrors } from '../../../../shared/errors/error-texts.ts'
import { LONGEST_NAME } from '../../../../shared/library/library.ts'
import { vcChoose } from '../../../frame/product.ts'
import { newProject } from '../../../frame/projects.ts'
import { render } from '../../../frame/render.ts'
import { confirmedAccount } from '../../../host/account.ts'
import { host } from '../../../host/bridge.ts'
import { liveListeners, vocaretLive } from '../../../host/live.ts'
import { vcModal } from '../../../kit/dialog.ts'
import { fileZone } from '../../../kit/file-zone.ts'
import { status } from '../../../kit/notice.ts'
import { pickFiles } from '../../../kit/picked-video.ts'
import { options, select } from '../../../kit/select.ts'
import { field } from '../../../kit/ui-components.ts'
import { working } from '../../../kit/working.ts'
import { keepPlayer } from '../../../player/player.ts'
import { videoStage } from '../../../player/video-stage.ts'
import { shell } from '../../../state/shell-state.ts'
import { vocaretLocal } from '../../../state/store.ts'
import type { Appearance, Person } from '../../../state/types.ts'
import { assertPrice, understandingCost, understandingCredits } from '../prices.ts'
import { type FaceCheckResult, inspect } from './face-check.ts'
import { fileSize, frameSize, voiceChoices } from './facts.ts'

const titleOf = ({ name }: File) => name.replace(/\.[^.]*$/, '').slice(0, LONGEST_NAME)

/** A copy that came as a data address, under the name of its file. */
function fileOf(copy: string, { name }: File): File {
  const bytes = Uint8Array.from(atob(copy.slice(copy.indexOf(',') + 1)), letter => letter.charCodeAt(0))
  return new File([bytes], name, { type: 'video/mp4' })
}

/** A running check of a file; another file or the end of the dialog makes it count no more. */
interface Check {
  file: File
  told: string
  pictures: string[]
  result?: FaceCheckResult
  failed?: boolean
}

/** Makes a presenter of the open project from a video of the user's, once it shows a face. */
export function openImport(dropped?: File): void {
  const { projectId } = shell
  if (!projectId) return void newProject()
  const text = { name: '', description: '' }
  let isNamed = false
  let voice = vocaretLocal.state.voices[0]?.id ?? ''
  let check: Check | undefined
  let told = ''
  let closed = false
  const work = working(() => dialog, { holds: true, drawn: () => player.mount() })
  const { show } = work
  const release = (result = check?.result) => result && URL.revokeObjectURL(result.url)

  const choose = async (file: File) => {
    release()
    const mine: Check = { file, told: '', pictures: [] }
    check = mine
    work.error = ''
    if (!isNamed || !text.name.trim()) text.name = titleOf(file)
    show()
    const isCurrent = () => check === mine && !closed
    const watch = {
      tell: (told: string) => {
        mine.told = told
        if (isCurrent()) show()
      },
      seen: (picture: string) => void mine.pictures.push(picture),
    }
    try {
      watch.tell('正在读取视频信息')
      const { copy, ...facts } = host.live ? await host.openPresenter(file) : { copy: '' }
      const result = { ...(await inspect(copy ? fileOf(copy, file) : file, watch)), ...facts, fileBytes: file.size }
      if (!isCurrent()) return release(result)
      Object.assign(mine, { result, told: '人物检测通过，可以导入' })
    } catch (problem) {
      if (!isCurrent()) return
      Object.assign(mine, { failed: true, told: '人物检测未通过' })
      work.error = kestoErrors.message(problem)
    }
    show()
  }
  const another = async () => {
    const [file] = await pickFiles('video/*')
    if (file && !closed) choose(file)
  }

  /** Copies the video into the library; answers the presenter that it became. */
  const store = async ({ file, result }: Check): Promise<string> => {
    const presenter = await vocaretLive.importFile(file)
    if (!presenter) throw new Error('本机文件保存失败')
    await host.saveCharacterMetadata({ id: presenter.id, detection: result!.detection })
    if (closed || shell.projectId !== projectId) throw new Error('工程已变化，文件已保存，请重新打开素材库')
    return presenter.id
  }

  const bring = async () => {
    if (!check?.result || shell.projectId !== projectId) throw new Error('请重新选择视频并完成检测')
    const { file, result } = check
    // Without a connection the video comes in all the same, and is understood later.
    const read = () => confirmedAccount().catch(() => {})
    if (host.live) await assertPrice(() => understandingCredits(result.duration), read)
    told = '正在保存人物视频…'
    show()
    const presenter = host.live ? await store(check) : undefined
    const person = addPerson({ ...text, name: text.name.trim() || titleOf(file), voice, file, result, presenter })
    if (!presenter)
      check = undefined // its address goes on being used
    else vocaretLive.applyCharacters(vocaretLive.resources.characters)
    vcChoose(person, person.appearances[0])
    vocaretLocal.persist()
    dialog.close()
    render()
    status('出镜形象已导入，正在理解形象', 'done')
    if (presenter)
      vocaretLive
        .analyzeCharacter(presenter, projectId)
        .catch(problem => status(`形象已保留，理解待核对：${kestoErrors.message(problem)}`))
  }

  const report = ({ kind, stage }: { kind: string; stage: string }) => {
    if (!work.now || kind !== 'character') return
    told = stage === 'poster' ? '正在生成形象封面…' : '正在保存人物视频…'
    show()
  }
  liveListeners.importing.push(report)

  const stage = () =>
    check
      ? videoStage({
          label: '人物视频',
          about: html`<button type="button" class="plain end" ?disabled=${!!work.now} @click=${another}>更换</button>`,
          url: check.result?.url ?? '',
          poster: check.pictures[0],
          ...check.result,
        })
      : html`<section class="stage" aria-label="人物视频"><header class="line"><span>人物视频</span></header>${fileZone(
          {
            label: '拖入人物视频',
            icon: 'video',
            accept: 'video/*',
            take: ([file]) => choose(file!),
          },
        )}</section>`
  const progress = ({ told: checked, pictures, failed }: Check) => html`<div class="task">
    <span role="status" class=${failed ? 'error' : ''}>${work.now ? told : checked}</span>
    <div class="film">${Array.from({ length: 5 }, (_, place) =>
      pictures.length
        ? html`<img class=${pictures[place] ? '' : 'developing'} src=${pictures[place] ?? pictures[0]!} alt="">`
        : nothing,
    )}</div></div>`
  const facts = (result: FaceCheckResult) => html`<dl><dt>时长</dt><dd>${result.duration.toFixed(1)} 秒</dd>
    <dt>画面尺寸</dt><dd>${frameSize(result)}</dd><dt>文件大小</dt><dd>${fileSize(result.fileBytes)}</dd></dl>`
  const content = () => html`${stage()}
    <section class="editor">
      ${check ? progress(check) : nothing}
      <p class="error" role="alert">${work.error}</p>
      ${field(
        '形象名称',
        html`<input maxlength=${LONGEST_NAME} placeholder="默认使用视频文件名，可修改" .value=${text.name} ?disabled=${!!work.now}
          @input=${(event: Event) => {
            text.name = (event.target as HTMLInputElement).value
            isNamed = true
          }}>`,
      )}
      ${field(
        '绑定音色',
        select(
          html`<select aria-label="绑定音色" ?disabled=${!!work.now} @change=${(event: Event) => {
            voice = (event.target as HTMLSelectElement).value
          }}>${options(voiceChoices(), voice)}</select>`,
        ),
      )}
      ${field(
        '形象描述',
        html`<textarea rows="3" maxlength="500" placeholder="选填：服装、场景、适用内容…" ?disabled=${!!work.now}
          @input=${(event: Event) => {
            text.description = (event.target as HTMLTextAreaElement).value
          }}></textarea>`,
      )}
      ${check?.result ? facts(check.result) : nothing}
    </section>`
  const buttons = () => html`<button type="button" class="plain" data-vc-close ?disabled=${!!work.now}>取消</button>
    <button type="button" class="primary" ?disabled=${!check?.result || !!work.now} aria-busy=${!!work.now || nothing} @click=${() => work.run(bring)}>${
      work.now ? '正在导入…' : check?.result ? html`导入并理解${understandingCost(check.result.duration)}` : '导入形象'
    }</button>`

  const dialog = vcModal('导入出镜形象', content, buttons, {
    width: '880px',
    layout: 'split',
    closed() {
      closed = true
      liveListeners.importing.splice(liveListeners.importing.indexOf(report), 1)
      player.release()
      release()
    },
  })
  const player = keepPlayer(() => dialog.querySelector('.stage'))
  if (dropped) choose(dropped)
}

interface Brought {
  name: string
  description: string
  voice: string
  file: File
  result: FaceCheckResult
  /** The presenter of the back end that has the video; none where there is no back end. */
  presenter?: string
}

/** A person of their own, with this one appearance, in the open project. */
function addPerson({ name, description, voice, file, result, presenter }: Brought): Person {
  const { state, id: newId } = vocaretLocal
  const appearance: Appearance = {
    ...result,
    id: newId(),
    name,
    description,
    voiceId: voice,
    video: result.url,
    localFile: true,
    ...(presenter && { sourceCharacterId: presenter }),
  }
  const person = { id: newId(), originProjectId: '', name, description: '', voice, appearances: [appearance] }
  state.people.push(person)
  ;(state.projectPeople[shell.projectId] ??= []).push(person.id)
  vocaretLocal.ephemeral.set(appearance.id, file)
  return person
}
