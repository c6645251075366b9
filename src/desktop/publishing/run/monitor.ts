import type { Delivery } from '../../../shared/publishing/delivery.ts'
import type { PublishPreviewFrame } from '../../../shared/publishing/operations.ts'
import { kestoMedia } from '../../../shared/publishing/publishing-media.ts'
import { statusRule } from '../../../shared/publishing/status.ts'
import type { PlatformWindow } from '../../browser/platform-window.ts'
import type { PublishHost } from './host.ts'
import type { PublishQueue } from './queue.ts'

const WIDTH = 320

/** Lets the user watch publications that work unseen, and step in where a platform asks for a person. */
export class Monitor {
  readonly #records: PublishHost['records']
  readonly #queue: PublishQueue
  readonly #pictures = new Map<string, Buffer>()
  readonly #heard = new WeakSet<PlatformWindow>()
  readonly #looks = new Map<PlatformWindow, Promise<PublishPreviewFrame>>()

  constructor({ records }: Pick<PublishHost, 'records'>, queue: PublishQueue) {
    this.#records = records
    this.#queue = queue
  }

  #windowOf(delivery: Delivery): PlatformWindow | undefined {
    return statusRule(delivery.status).watch && this.#queue.windows.windowOf(delivery)
  }

  #shown(id: string): PlatformWindow {
    const window = this.#windowOf(this.#records.delivery(id))
    if (!window) throw new Error('此任务当前没有可查看的发布画面')
    return window
  }

  /** What happens in its window now. Whoever asks while a picture is being taken gets that one. */
  async preview(id: string): Promise<PublishPreviewFrame> {
    const window = this.#windowOf(this.#records.delivery(id))
    if (!window) return { id, available: false }
    const under = this.#looks.get(window)
    if (under) return under
    const look = this.#look(id, window).catch(() => ({ id, available: false }))
    this.#looks.set(window, look)
    return look.finally(() => this.#looks.delete(window))
  }

  async #look(id: string, window: PlatformWindow): Promise<PublishPreviewFrame> {
    const [first, popup = first] = window.family
    const picture = await popup!.picture(WIDTH)
    const delivery = this.#records.delivery(id)
    if (!picture.length || this.#windowOf(delivery) !== window) return { id, available: false }
    this.#pictures.set(id, picture)
    const image = kestoMedia('publish-preview', id, Date.now())
    const { shown: expanded } = window
    return { id, available: true, image, expanded, muted: !this.#heard.has(window), status: delivery.status }
  }

  /** The last picture of a delivery that is still at work. */
  picture(id: string): Buffer | undefined {
    if (!this.#windowOf(this.#records.delivery(id))) this.#pictures.delete(id)
    return this.#pictures.get(id)
  }

  async expand(id: string): Promise<true> {
    const delivery = this.#records.delivery(id)
    // No window outlives a restart: where one logs in there is a new one.
    if (delivery.status === 'login_required' && !this.#windowOf(delivery)) await this.#queue.openLogin(delivery)
    else await this.#shown(id).show()
    return true
  }

  async collapse(id: string): Promise<true> {
    await this.#windowOf(this.#records.delivery(id))?.hide()
    return true
  }

  /** Turns the sound of a delivery's window on or off. */
  async toggleSound(id: string): Promise<{ muted: boolean }> {
    const window = this.#shown(id)
    const muted = this.#heard.has(window)
    await Promise.all(window.family.map(one => one.sound(!muted)))
    if (muted) this.#heard.delete(window)
    else this.#heard.add(window)
    return { muted }
  }

  /** Cancels all that can be cancelled, and says how much still has to be confirmed by its platform. */
  async cancelAll(projectId: string): Promise<{ canceled: number; confirming: number }> {
    const ofProject = () => this.#records.deliveries().filter(delivery => delivery.projectId === projectId)
    const open = ofProject().filter(({ status }) => statusRule(status).cancel)
    await this.#queue.cancel(open.map(({ id }) => id))
    const confirming = ofProject().filter(
      ({ status, cancellationNeedsReconcile }) =>
        status === 'submitting' || status === 'unknown' || cancellationNeedsReconcile === true,
    )
    return { canceled: open.length, confirming: confirming.length }
  }
}
