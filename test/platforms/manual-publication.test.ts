import assert from 'node:assert/strict'
import { join } from 'node:path'
import { test } from 'node:test'
import { setTimeout as sleep } from 'node:timers/promises'
import { AccountBrowser } from '../../src/desktop/browser/account-browser.ts'
import { watchManualPublication } from '../../src/desktop/platforms/engine/manual-publication.ts'
import { pageScripts } from '../../src/desktop/platforms/engine/page-scripts.ts'
import { DeliveryWindows } from '../../src/desktop/publishing/run/delivery-windows.ts'
import { Run } from '../../src/desktop/publishing/run/run.ts'
import type { DeliveryStatus } from '../../src/shared/publishing/delivery.ts'
import { fakeHost } from '../publishing/fake-host.ts'
import { until } from '../until.ts'
import { openPlatforms } from './account.ts'
import { makeVideo } from './rig.ts'

// How the two pages are filled and sent by somebody else than us: the services that do it leave such a record behind.

const pages = {
  channels: {
    upload: '/platform/post/create',
    uid: 'v2_1001@finder',
    input: 'input[type=file][accept*=video]',
    fill: `(id, uid) => {
      const content = document.querySelector('wujie-app').shadowRoot
      const { postCreate } = content.querySelector('.post-create-wrap').__vue__.$refs
      const [video] = postCreate.postObjDesc.originState.media
      if (!video) return false
      postCreate.updatePostDesc({ description: '先看豆子', shortTitle: [{ shortTitle: '手冲咖啡误区' }] })
      const videoKey = new URL(video.url).searchParams.get('encfilekey')
      globalThis.__kestoChannelsApi = { jobId: id, uid, videoKey }
      return true
    }`,
    button: '发表',
  },
  xiaohongshu: {
    upload: '/publish/publish?target=video',
    uid: '1001',
    input: 'input[type=file]',
    fill: `(id, uid) => {
      const { title, video } = publish.getDraftState()
      if (!video.value) return false
      publish.initUserInfo()
      title.value = '手冲咖啡误区'
      globalThis.__kestoCreatorApi = { jobId: id, uid, videoKey: video.value.fileid }
      return true
    }`,
    button: '发布',
  },
}

const press = `text => {
  const roots = [document, document.querySelector('wujie-app')?.shadowRoot].filter(root => root)
  const buttons = roots.flatMap(root => [...root.querySelectorAll('button:enabled')])
  const found = buttons.find(button => button.textContent.trim() === text)
  found?.click()
  return !!found
}`

test('what the user publishes by hand on a filled page is known, and never sent again', async t => {
  const platforms = await openPlatforms()
  const browsers: AccountBrowser[] = []
  t.after(async () => {
    await Promise.all(browsers.map(browser => browser.end()))
    await platforms.end()
  })
  const { settings, world, folder } = platforms
  const video = makeVideo(folder)
  for (const platform of ['channels', 'xiaohongshu'] as const) {
    const { upload, uid, input, fill, button } = pages[platform]
    const profile = join(folder, `by-hand-${platform}`)
    const scripts = `({ ...${pageScripts(settings, platform)}, fill: ({ id, uid }) => (${fill})(id, uid), press: ${press} })`
    const args = settings.browserArguments
    const own = new AccountBrowser({ profile, headless: true, args, scripts: () => scripts })
    browsers.push(own)
    const login = await own.open(platforms.pages[platform].login, { shown: false, trusts: () => true })
    await login.navigate(platforms.pages[platform].login)
    if (platform === 'xiaohongshu') await until('a code to scan', () => login.call('enterScanMode').catch(() => false))
    world.scan(platform, '1001')
    await until('the login', () => login.url.endsWith('/home'))

    const { host, deliveries } = fakeHost([{ platform, status: 'review', workId: 'work' }], undefined)
    const seen: DeliveryStatus[] = []
    const { update } = host.records
    let isFull = true
    host.records.update = (id, values) => {
      if (values.status === 'unknown' && isFull) {
        isFull = false
        throw new Error('disk full')
      }
      if (values.status) seen.push(values.status)
      return update(id, values)
    }
    host.accounts.account = id => ({ id, platform }) as ReturnType<typeof host.accounts.account>
    host.accounts.openWindow = async (_, url) => own.open(url, { shown: false, trusts: () => true })
    const run = new Run('1', host, new DeliveryWindows(host, () => {}))
    const page = await run.openPage(`${new URL(login.url).origin}${upload}`)
    run.update({ uploadSession: page.id })
    assert.equal(await watchManualPublication(run, page, uid), false) // nothing was filled in yet
    const given = () =>
      page.setFile(input, video, { pierce: true }).then(
        () => true,
        () => false,
      )
    await until('a place for the video', given)
    await until('the upload', () => page.call('fill', { id: '1', uid }))
    assert.equal(await watchManualPublication(run, page, 'somebody else'), false)
    assert.equal(await watchManualPublication(run, page, uid), true)
    await sleep(500)
    await until('the button', () => page.call('press', button))
    await until('the post is noticed', () => deliveries[0]!.status === 'published')
    const [post] = world.posts.filter(one => one.platform === platform)
    assert.deepEqual(seen, ['unknown', 'published'])
    assert.equal(deliveries[0]!.manualPublicationReceipt?.objectId, post!.id)
  }
})
