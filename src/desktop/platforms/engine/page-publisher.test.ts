import assert from 'node:assert/strict'
import { test } from 'node:test'
import { aDelivery, aDraft } from '../../../../test/platforms/delivery.ts'
import { PAGE_WENT_ON, SCRIPT_FAILED } from '../../browser/platform-window.ts'
import { expectedVideo } from './files.ts'
import type { FileReceipts } from './in-page/receipts.ts'
import { type PageFlow, publishByPage, type UploadPageState } from './page-publisher.ts'
import type { PublishPage, PublishRun, SeenIdentity } from './publish-run.ts'
import { approvePublishReview } from './review.ts'
import { stampOf } from './work-file.ts'

const HOUR = 3_600_000

/** A form that is there as soon as its page has a video, and says what it is told. */
function openForm(values: Parameters<typeof aDelivery>[0] = {}) {
  const file = import.meta.filename
  const happens = { paused: () => {}, filledIn: () => {} } // what a test lets happen then
  const seen = {
    videos: 0,
    clicks: 0,
    receipts: {} as FileReceipts,
    fails: undefined as unknown,
    /** How the form is other than we know it. */
    isOther: {} as Partial<UploadPageState> & { fails?: Error },
    ...happens,
    isChanged: false,
    says: '',
    person: { loggedIn: true, loggedOut: false, name: '小岚' } as SeenIdentity,
  }
  const delivery = aDelivery({ source: stampOf(file), ...values })
  const page = {
    id: 'window',
    url: 'https://creator.test/upload',
    open: true,
    resetMirrors() {},
    navigate: async () => void (seen.receipts = {}),
    call: async () => seen.receipts,
    async setFile() {
      seen.receipts = { video: expectedVideo(run) }
      seen.videos++
    },
  } as unknown as PublishPage
  let now = 0
  const run = {
    delivery,
    page,
    stopped: false,
    person: { name: '小岚' },
    site: { origin: 'https://creator.test' },
    work: () => ({ file }),
    update: (changes: object) => Object.assign(delivery, changes),
    openPage: async () => page,
    closePage: async () => {},
    guard: async () => {},
    identity: async () => seen.person,
    rememberLogin() {},
    assertCanSubmit() {},
    now: () => now,
    async wait(time: number) {
      now += time
      seen.paused()
      return true
    },
  } as unknown as PublishRun
  const flow = {
    label: '平台',
    uploadPage: '/upload',
    form: { limit: 180_000, every: 1000 },
    steps: [
      async () => {
        seen.filledIn()
        return []
      },
    ],
    messages: { late: '请检查上传', notReady: '页面尚未就绪', published: '已发布', remoteError: String },
    async probe() {
      const { fails = seen.isOther.fails } = seen
      seen.fails = undefined
      if (fails) throw fails
      return {
        login: false,
        verificationRequired: false,
        remoteError: seen.says,
        fileCount: 1,
        publishButtonCount: 1,
        publishReady: !!seen.receipts.video,
        successFor: seen.clicks ? delivery.id : '',
        ...seen.isOther,
      }
    },
    videoInput: ({ fileCount }: UploadPageState) => (fileCount === 1 ? 'input' : undefined),
    isForm: () => !!seen.receipts.video,
    hasText: () => !seen.isChanged,
    issues: () => [],
    click: async () => void seen.clicks++,
  } as unknown as PageFlow<UploadPageState>
  const services = { uploadPage: flow.uploadPage } as Parameters<typeof publishByPage>[2]
  return { delivery, seen, run, publish: () => publishByPage(run, flow, services, { anew: false }) }
}

test('a page that went on after the click is asked again', async () => {
  const { delivery, seen, publish } = openForm()
  seen.paused = () => {
    if (!seen.clicks) return
    seen.fails = Object.assign(new Error('平台页面已重新加载'), { code: PAGE_WENT_ON })
    seen.paused = () => {}
  }
  await publish()
  assert.deepEqual([delivery.status, seen.clicks], ['published', 1], delivery.message)
})

test('a page that was loaded anew gets the video again, and the user looks before it is sent', async () => {
  for (const [moment, lacks] of [['paused'], ['filledIn'], ['filledIn', '标题输入框未就绪']] as const) {
    const { delivery, seen, publish } = openForm()
    seen[moment] = () => {
      if (seen.videos !== 1) return
      seen.receipts = {}
      if (lacks) throw new Error(lacks)
    }
    await publish()
    assert.deepEqual([delivery.status, delivery.message], ['review', '平台页面已重新加载，请继续准备'])
    await publish()
    assert.deepEqual([delivery.preparedForReview, seen.videos, seen.clicks], [true, 2, 0], delivery.message)
    Object.assign(delivery, approvePublishReview(delivery, { confirm: true, platformReviewed: true }))
    await publish()
    assert.deepEqual([delivery.status, seen.videos, seen.clicks], ['published', 2, 1], delivery.message)
  }
})

test('what the user changed on the page is not put back, and sent only if they say that they looked at it', async () => {
  const { delivery, seen, publish } = openForm({ reviewBeforePublish: true })
  await publish()
  seen.isChanged = true
  seen.filledIn = () => assert.fail('it is put back')
  for (const platformReviewed of [false, true]) {
    assert.equal(delivery.preparedForReview, true, delivery.message)
    Object.assign(delivery, approvePublishReview(delivery, { confirm: true, platformReviewed }))
    await publish()
    assert.equal(seen.clicks, Number(platformReviewed), delivery.message)
  }
  assert.equal(delivery.status, 'published')
})

test('a cover that is refused costs no second upload', async () => {
  const { delivery, seen, publish } = openForm()
  seen.filledIn = () => {
    seen.says = '封面上传失败：服务繁忙'
    throw new Error('封面尚未完成保存')
  }
  await assert.rejects(publish(), /封面/)
  seen.filledIn = () => {}
  await publish()
  assert.deepEqual([delivery.status, delivery.message], ['review', seen.says])
  seen.says = ''
  await publish()
  assert.deepEqual([delivery.status, seen.videos], ['published', 1], delivery.message)
})

test('an upload that hangs is made again in the end, one that is slow goes on', async t => {
  const { delivery, seen, publish } = openForm()
  t.mock.timers.enable({ apis: ['Date'], now: Date.now() })
  seen.isOther = { publishReady: false }
  for (let tries = 0; tries < 3; tries++) {
    await publish()
    assert.deepEqual([delivery.message, seen.videos], ['请检查上传', 1])
    t.mock.timers.tick(HOUR / 10)
  }
  seen.paused = () => {
    if (seen.videos === 2) seen.isOther = {}
  }
  await publish()
  assert.deepEqual([delivery.preparedForReview, seen.videos, seen.clicks], [true, 2, 0], delivery.message)
})

test('a page that is other than expected says so in seconds, and what is missing there', async () => {
  const fails = Object.assign(new Error("Cannot read properties of undefined (reading 'value')"), {
    code: SCRIPT_FAILED,
  })
  const cases = [
    [{ fails }, '页面尚未就绪'],
    [{ fileCount: 0 }, '平台未找到视频上传入口，请检查发布画面后继续'],
    [{ fileCount: 2 }, '平台出现多个视频上传入口，请检查发布画面后继续'],
    [{ publishButtonCount: 2, publishReady: false }, '页面尚未就绪'],
  ] as const
  for (const [isOther, message] of cases) {
    const { delivery, seen, run, publish } = openForm()
    seen.isOther = isOther
    const said = await publish().then(
      () => delivery.message,
      (error: Error) => error.message,
    )
    assert.equal(said, message)
    assert.ok(run.now() < 60_000, `${said}: ${run.now()} ms`)
  }
})

test('a platform that was asked too often is left alone, and no login counts as lost', async () => {
  const { seen, publish } = openForm()
  seen.person = { loggedIn: false, loggedOut: false, name: '', issue: 'rate_limited' }
  await assert.rejects(publish(), /访问频繁，请稍后再试/)
  assert.equal(seen.videos, 0)
})

test('a work whose time went by while somebody looked at it is not posted', async t => {
  const scheduleAt = new Date(Date.now() + 3 * HOUR).toISOString()
  const { delivery, seen, publish } = openForm({ reviewBeforePublish: true, draft: aDraft({}, { scheduleAt }) })
  await publish()
  assert.equal(delivery.preparedForReview, true, delivery.message)
  Object.assign(delivery, approvePublishReview(delivery, { confirm: true, platformReviewed: true }))
  t.mock.timers.enable({ apis: ['Date'], now: Date.now() + 4 * HOUR })
  await publish()
  assert.deepEqual([delivery.status, seen.clicks], ['review', 0])
  assert.match(delivery.message, /时间已过.*请取消后重新发布/)
})
