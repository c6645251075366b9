import { only } from '../../engine/in-page/elements.ts'
import type { PageObject } from '../../engine/in-page/page-modules.ts'
import { platforms } from '../../engine/in-page/platforms.ts'

// The page's own modules. It has loaded them from its static files by now, so that importing them by the same addresses
// answers the very same ones.

const SCRIPT = /^\/kos\/nlav11104\/onvideo-cp\/static\/js\/(index|uploader)-[\w-]+\.js$/

/** The page's scripts of one kind. */
function scripts(kind: 'index' | 'uploader'): URL[] {
  const loaded = new Set(performance.getEntriesByType('resource').map(({ name }) => name))
  return [...loaded]
    .filter(name => URL.canParse(name))
    .map(name => new URL(name))
    .filter(({ protocol, hostname, search, pathname }) => {
      const isStatic = `.${hostname}`.endsWith(`.${platforms.kuaishou.staticDomain}`)
      return protocol === 'https:' && isStatic && !search && SCRIPT.exec(pathname)?.[1] === kind
    })
}

/** What all of them export, each thing once. */
async function exported(addresses: URL[]): Promise<PageObject[]> {
  const modules = await Promise.all(addresses.map(({ href }) => import(href)))
  return [...new Set(modules.flatMap(module => Object.values(module)))]
}

const has = (object: PageObject, ...names: string[]) => names.every(name => typeof object?.[name] === 'function')

/** What the page sends its requests with, and what makes its uploaders; nothing while they are still on their way. */
export async function findServices(): Promise<{ client: PageObject; createUploader: PageObject } | undefined> {
  const index = scripts('index')
  const clients = (await exported(index)).filter(object => has(object, 'getAuthority', 'getPreInfo', 'publishVideo'))
  if (clients.length > 1) throw new Error('快手请求模块不唯一')
  const [client] = clients
  const uploader = only(scripts('uploader').filter(({ origin }) => index.some(script => script.origin === origin)))
  if (!has(client, '$getUrlWithSig4', 'postCoverUploadV4') || !uploader) return
  const words = ['chunkConcurrent', 'retryWhen', 'maxHashFileSize']
  const makers = (await exported([uploader])).filter(
    made => typeof made === 'function' && words.every(word => String(made).includes(word)),
  )
  const createUploader = only(makers)
  if (!createUploader) throw new Error('快手上传SDK结构已变化')
  return { client, createUploader }
}
