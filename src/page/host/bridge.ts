import type { Contract, Pushes, WindowContract } from '../../shared/contract.ts'
import type { PublishingOperation, PublishingOperations } from '../../shared/publishing/operations.ts'
import { browserHost } from './browser-host.ts'

// The way to the back end. Only this module reads it from the window; a stand-in can take its place there.

/** The calls of a table as the page makes them. */
type Asked<Table> = {
  [Name in keyof Table]: Table[Name] extends (...args: infer Args) => infer Answer
    ? (...args: Args) => Promise<Answer>
    : never
}

type Listening = { [Name in keyof Pushes]: (listener: (value: Pushes[Name]) => void) => () => void }

export interface CreatorHost extends Omit<Asked<Contract<File>>, 'publishingCall'>, Asked<WindowContract>, Listening {
  readonly live: boolean
  readonly platform: string
  readonly nativeTitlebar: boolean

  publishingCall<Name extends PublishingOperation>(
    name: Name,
    args: Parameters<PublishingOperations[Name]>,
  ): Promise<ReturnType<PublishingOperations[Name]>>
  /** Returns when the state is on disk; only for a window that is about to close. */
  saveStateSync(serialized: string): true
}

declare global {
  var creatorHost: CreatorHost | undefined
}

export const UNPREPARED = '本机资源准备失败，请重新启动客户端'

/** In the application's window a missing bridge is a fault: every call fails, and with the first one the start. */
const missing = new Proxy({ live: true, platform: '' } as CreatorHost, {
  get(fixed, name: string) {
    if (name in fixed) return Reflect.get(fixed, name)
    return name.startsWith('on') ? () => () => {} : () => Promise.reject(new Error(UNPREPARED))
  },
})

const ownWindow = () => ['127.0.0.1', 'localhost'].includes(globalThis.location?.hostname)

export const host = globalThis.creatorHost ?? (ownWindow() ? missing : browserHost)
