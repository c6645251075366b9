import { shell } from '../state/shell-state.ts'

const TEXTS = {
  loading: { title: '正在准备你的创作空间', message: '正在读取账号与本地工程，请稍候…' },
  error: { title: '启动暂未完成', message: '' },
}

const part = (id: string) => document.getElementById(id)!

/** Does the card lie over the whole window? It does until the first page is drawn. */
export const isCovered = (phase = shell.appStartupPhase): phase is keyof typeof TEXTS => phase in TEXTS

/** Shows how far the start is. */
export function setStartupPhase(phase: typeof shell.appStartupPhase, message = ''): void {
  shell.appStartupPhase = phase
  const card = document.getElementById('app-startup')
  if (!card) return
  card.hidden = !isCovered(phase)
  card.ariaBusy = String(phase === 'loading')
  document.body.dataset.startup = phase
  if (!isCovered(phase)) return
  part('startup-title').textContent = TEXTS[phase].title
  part('startup-message').textContent = message || TEXTS[phase].message
  part('startup-progress').hidden = phase === 'error'
  part('startup-retry').hidden = phase !== 'error'
}
