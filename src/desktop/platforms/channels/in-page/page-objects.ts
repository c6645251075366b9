import { only } from '../../engine/in-page/elements.ts'
import { loaderOf, moduleWith, type PageObject } from '../../engine/in-page/page-modules.ts'
import { componentOf, distinct, personName } from '../../engine/in-page/reading.ts'
import { present } from './everywhere.ts'

// What 视频号's page for posts consists of, as far as we use it: its stores, its modules, and the components of its form.

const page = globalThis as PageObject

const has = (object: PageObject, ...names: string[]) => names.every(name => typeof object?.[name] === 'function')

/** Holds who is logged in, and the leave to upload. */
export const userStore = (): PageObject | undefined => page.$shareData?.getStores?.()?.userStore

export function signedIn(user: PageObject): { uid: string; name: string } | undefined {
  const { finderUsername, nickname } = user?.finder ?? {}
  return finderUsername && nickname ? { uid: String(finderUsername), name: personName(nickname) } : undefined
}

/** The application for content has its modules in a frame. */
export const contentChunks = (): unknown[] | undefined => page.frames.content?.webpackChunkcontent

export function findModules(chunks: unknown[]): { uploads: PageObject; posts: PageObject } {
  const load = loaderOf(chunks)
  const uploads = moduleWith(load, ['IsolatedFileUpload', 'uploadCompleteUrl'], '视频号上传SDK结构已变化')
  const changed = '视频号发布接口结构已变化'
  const services = moduleWith(load, ['postService', 'authService', 'userService'], changed)
  const found = Object.values<PageObject>(services).map(value => value?.postService)
  const posts = only(distinct(found.filter(service => has(service, 'createPost', 'post', 'getApiUrl'))))
  const isKnown =
    posts?.getApiUrl('create') === '/post/post_create' &&
    posts.baseURL === '/micro/content/cgi-bin/mmfinderassistant-bin'
  if (!isKnown) throw new Error(changed)
  return { uploads, posts }
}

/** The form holds what will be posted; the page is only painted from it. */
export const findForm = (): PageObject | undefined =>
  only(
    distinct<PageObject>(present('.post-create-wrap').map(componentOf)).filter(
      form => has(form, 'getPostPayload', 'transformPostPayload') && has(form.$refs?.postCreate, 'updatePostDesc'),
    ),
  )

const partsOf = (component: PageObject): PageObject[] =>
  (component.$children ?? []).flatMap((part: PageObject) => [part, ...partsOf(part)])

/** The one part of a component that can do all this. */
export const partWith = (component: PageObject, ...names: string[]): PageObject | undefined =>
  only(partsOf(component).filter(part => has(part, ...names)))
