import type { Task } from '../../shared/tasks/task.ts'
import { clean } from '../deletion/local-cleanup.ts'
import { resumeAvatar } from '../library/digital-people/resume.ts'
import { queueMaterialAnalysis, resumeMaterialBatch } from '../library/materials/material-analysis.ts'
import { tidyRenders } from '../render/tidy.ts'
import { restoreEmptied } from '../tasks/emptied-outputs.ts'
import type { Engine } from '../tasks/engine.ts'
import { resume } from '../tasks/execution.ts'
import { TaskRecovery } from '../tasks/task-recovery.ts'

/** Asked for by the user, and nothing of it had left when the application ended. */
const isUnsent = ({ operation, status, detached }: Task) => operation === 'talk' && status === 'new' && !detached

const isTakingVoice = (task: Task) => task.operation === 'avatar-video' && task.voiceExtraction?.status === 'extracting'

/** Work that goes on by itself once the page is up, until the application ends. */
export class BackgroundWork {
  readonly #engine: Engine
  #recovery?: TaskRecovery

  constructor(engine: Engine) {
    this.#engine = engine
  }

  start(): void {
    if (this.#recovery) return
    const engine = this.#engine
    this.#recovery = new TaskRecovery(engine, {
      async remove(id) {
        await clean(engine, { kind: 'creation', id, archivePending: true }, { background: true })
      },
    })
    this.takeUp()
    this.#recovery.start()
    tidyRenders(engine).catch(() => {}) // nothing was ever rendered
  }

  /** Goes on with what the signed-in account had begun, after a start and after every login. */
  takeUp(): void {
    const engine = this.#engine
    const user = engine.account?.user?.id
    if (!this.#recovery || !user) return
    const isOwn = ({ billingOwner = user }: { billingOwner?: string }) => billingOwner === user
    const { materialBillings = {}, materials, tasks } = engine.state
    for (const batch of Object.values(materialBillings))
      if (!batch.billing?.settled && isOwn(batch)) resumeMaterialBatch(engine, batch.id).catch(() => {})
    for (const task of tasks) if (isTakingVoice(task) && isOwn(task)) resumeAvatar(engine, task.id).catch(() => {})
    for (const task of tasks) if (isUnsent(task) && task.billingOwner === user) resume(engine, task.id).catch(() => {})
    restoreEmptied(engine, isOwn).catch(() => {}) // each stands on its task
    const pending = materials.filter(material => material.analysisStatus === 'pending' && isOwn(material))
    queueMaterialAnalysis(
      engine,
      pending.map(({ id }) => id),
    )
  }

  stop(): void {
    this.#recovery?.stop()
  }
}
