import assert from 'node:assert/strict'
import { test } from 'node:test'
import { type FakeWindow, fakeHost } from '../../../../test/publishing/fake-host.ts'
import { until } from '../../../../test/until.ts'
import type { PlatformAccount } from '../../../shared/publishing/account.ts'
import type { Delivery, DeliveryStatus, PublishAttempt } from '../../../shared/publishing/delivery.ts'
import { mayCostCredits } from '../../platforms/engine/evidence.ts'
import type { Publisher, PublishRun } from '../../platforms/engine/publish-run.ts'
import type { Publishing } from '../records/publishing.ts'
import { resumeAll } from './continue.ts'
import { Monitor } from './monitor.ts'
import { PublishQueue } from './queue.ts'
import { Recovery } from './recovery.ts'

const HOUR = 3_600_000
const FOREVER = 1000 * HOUR // an hour, as fast as the clock goes here

const check: Publisher['check'] = async () => ({ published: false, reason: 'pending' })

/** Publishes in the plainest way; `before` may hold it up. */
const publisher = (before: (run: PublishRun) => Promise<unknown> = async () => {}): Publisher => ({
  async publish(run) {
    run.update({ status: 'preparing' })
    const page = await run.openPage('https://creator.douyin.com/upload')
    run.update({ uploadSession: page.id, uploadWorkId: run.delivery.workId })
    await before(run)
    run.assertCanSubmit()
    run.update({ status: 'submitting' })
    await page.call('send')
    run.update({ status: 'published' })
    await run.closePage()
  },
  check,
})

test('twelve deliveries to five accounts: four at once, two of an account, in their order, none forgotten', async () => {
  const begun: string[] = []
  let most = 0
  const rows = Array.from({ length: 12 }, (_, at) => ({ accountId: `account-${at % 5}` }))
  const publish = publisher(async run => {
    begun.push(run.delivery.id)
    most = Math.max(most, queue.active.size)
    const mates = [...queue.active.values()].filter(one => one.delivery.accountId === run.delivery.accountId)
    assert.ok(mates.length <= 2)
    await run.wait(5000 + Math.random() * 10_000)
  })
  const { host, statuses, windows } = fakeHost(rows, publish)
  const queue = new PublishQueue(host)
  queue.open()
  await until('all are published', () => statuses().every(status => status === 'published') && !queue.active.size)
  assert.equal(most, 4)
  for (let account = 0; account < 5; account++) {
    const order = begun.map(Number).filter(id => (id - 1) % 5 === account)
    assert.deepEqual(
      order,
      [...order].sort((a, b) => a - b),
    )
  }
  assert.ok(windows.every(({ closed }) => closed))
})

test('what fails never looks as if it could be sent again once it may have been', async () => {
  const fails = (status: DeliveryStatus, message?: string) => async (run: PublishRun) => {
    run.update({ status, message })
    throw new Error('页面已变化')
  }
  const cases = [
    [publisher(fails('preparing')), 'review', '页面已变化'],
    [publisher(fails('submitting')), 'unknown', '发布结果尚未确认，请先检查抖音作品列表（页面已变化）'],
    [publisher(fails('unknown', '可能已发布')), 'unknown', '可能已发布'],
    [publisher(run => run.closePage()), 'review', '此账号需要完成登录、安全验证或等待限流恢复，尚未发送本次请求'],
  ] as const
  for (const [publish, status, message] of cases) {
    const { host, deliveries, state } = fakeHost([{}], {
      ...publish,
      async publish(run) {
        state.diskFull = false
        await publish.publish(run).finally(() => {
          state.diskFull = true
          setTimeout(() => (state.diskFull = false), 20)
        })
      },
    })
    const queue = new PublishQueue(host)
    queue.open()
    await until(status, () => deliveries[0]!.status === status && !queue.active.size)
    assert.equal(deliveries[0]!.message, message)
  }
})

test('a delivery keeps why it stopped, shortly and without a secret, until it goes well', async () => {
  let isKnown = false
  const { host, deliveries } = fakeHost(
    [{}],
    publisher(async run => {
      const page = run.page!
      const long = Object.fromEntries(Array.from({ length: 30 }, (_, at) => [`field${at}`, 'x'.repeat(500)]))
      for (const op of ['rules', 'mode', 'topics']) await page.call('bridge', { op, ...long }, { readOnly: true })
      await page.call('bridge', { op: 'upload', kind: 'video', token: 'abc-123', to: 'https://up.test/?sign=abc-123' })
      await page.call('look', { titles: 2 }, { readOnly: true })
      if (isKnown) return
      const cause = Object.assign(new Error("Cannot read 'abc'; cookie: abc-123"), { code: 'PAGE_SCRIPT_FAILED' })
      throw new Error('failed to build', { cause })
    }),
  )
  const queue = new PublishQueue(host)
  queue.open()
  await until('it stops', () => deliveries[0]!.status === 'review' && !queue.active.size)
  const { message, diagnostics } = deliveries[0]!
  assert.equal(message, '任务准备未完成，请检查后继续')
  const { step, path, errors, page } = diagnostics!
  assert.deepEqual([step, path], ['upload video', '/upload'])
  assert.deepEqual(errors, ['failed to build', "PAGE_SCRIPT_FAILED: Cannot read 'abc'; cookie: [已隐藏]"])
  assert.equal(page.at(-1), 'look: {"titles":2}')
  assert.match(page.at(-2)!, /^upload video: .*"to":"\[服务地址\]"/)
  const kept = JSON.stringify(diagnostics)
  assert.ok(kept.length < 3000 && !kept.includes('abc-123'), kept)

  isKnown = true
  await queue.resume('1')
  await until('it is published', () => deliveries[0]!.status === 'published')
  assert.equal(deliveries[0]!.diagnostics, undefined)
})

test('after a stop with three waiting, each that the user continues gets its turn', async () => {
  const { host, statuses } = fakeHost([{}, {}, {}], publisher())
  const queue = new PublishQueue(host)
  host.records.stopAll()
  assert.deepEqual(statuses(), ['interrupted', 'interrupted', 'interrupted'])
  for (const id of ['1', '2', '3']) {
    host.records.update(id, { status: 'queued' })
    await queue.resume(id)
  }
  await until('all are published', () => statuses().every(status => status === 'published'))
})

test('a cancelled delivery sends nothing more, and its window closes', async () => {
  const { host, statuses, windows } = fakeHost(
    [{}, {}],
    publisher(run => run.wait(run.delivery.id === '1' ? FOREVER : 1)),
  )
  const queue = new PublishQueue(host)
  queue.open()
  await until('one of two is published', () => statuses()[1] === 'published' && windows.length === 2)
  await queue.cancel(['1'])
  await until('rest', () => !queue.active.size)
  assert.deepEqual(statuses(), ['canceled', 'published'])
  assert.ok(windows.every(({ closed }) => closed))
})

test('the end closes every window, also with a full disk and a window that will not go', async () => {
  const held = publisher(run => run.wait(FOREVER))
  const { host, windows, state } = fakeHost([{}, { accountId: 'other' }, { accountId: 'third' }], held)
  const queue = new PublishQueue(host)
  queue.open()
  await until('three windows', () => windows.length === 3 && queue.windows.ids().length === 3)
  windows[0]!.stuck = true
  state.diskFull = true
  await assert.rejects(queue.close(), /disk full/)
  assert.deepEqual(
    windows.map(({ closed }) => closed),
    [false, true, true],
  )
})

test('nothing is done in a window whose login, account or text is another one', async () => {
  const { host, deliveries, windows, state } = fakeHost(
    [{}],
    publisher(run => run.wait(FOREVER)),
  )
  const queue = new PublishQueue(host)
  queue.open()
  await until('a window', () => windows.length === 1)
  const [window] = windows
  const [delivery] = deliveries
  assert.equal(await window!.call('look', 7), 7)
  const late = window!.guard!(async () => {
    delivery!.draft = { ...delivery!.draft, title: '另一个标题' }
  }, true)
  await assert.rejects(late, /本条发布窗口或内容已变化/)
  queue.windows.pause(delivery!, window!.id)
  await assert.rejects(window!.call('click'), /已暂停后续操作/)
  assert.equal(await window!.call('look', 7, { readOnly: true }), 7)
  state.session++
  await assert.rejects(window!.call('look', 7, { readOnly: true }), /本条发布窗口或内容已变化/)
  await queue.close()
})

test('it goes on by itself: a login that came back, a pause that is over, a receipt that came late', async () => {
  let there = false
  const platform: Publisher = {
    async publish(run) {
      const page = await run.openPage('https://creator.douyin.com/upload')
      if (run.delivery.id === '1' && run.delivery.status === 'queued' && !there)
        return run.update({ status: 'login_required' })
      run.update({ status: 'submitting', uploadSession: page.id, uploadWorkId: 'work' })
      run.update({ status: 'unknown' })
    },
    check: async () => ({ published: there }),
  }
  const { host, statuses, state, deliveries } = fakeHost([{}, { accountId: 'other' }], platform)
  const queue = new PublishQueue(host, () => recovery.schedule())
  const recovery = new Recovery(host, queue)
  state.loggedIn = false
  queue.open()
  await until('both have stopped', () => statuses().join() === 'login_required,unknown')
  queue.windows.pause(deliveries[1]!, 'gone')
  const { blockedAt, retryAt } = deliveries[1]!.publishAccountBarrier!
  const ahead = { blockedAt: blockedAt + 8 * HOUR, retryAt: retryAt + 8 * HOUR } // by a clock that is right again
  Object.assign(deliveries[1]!.publishAccountBarrier!, ahead)
  there = state.loggedIn = true
  await until('both are published', () => statuses().join() === 'published,published')
  assert.deepEqual(queue.windows.pauses(), [])
  recovery.stop()
  await queue.close()
})

test('what somebody posts in a window of ours is never posted again, whatever the window shows of it', async () => {
  const list = 'https://creator.douyin.com/list'
  const request = (window: FakeWindow) => window.emit('posting')
  const goTo = (url: string) => (window: FakeWindow) => {
    window.url = url
    window.emit('moved')
  }
  const cases: [what: string, happens: (window: FakeWindow) => void, from: DeliveryStatus, to: DeliveryStatus][] = [
    ['a request', request, 'review', 'unknown'],
    ['a request while we are at work', request, 'uploading', 'unknown'],
    ['our own request', request, 'submitting', 'submitting'],
    ['the list of works', goTo(`${list}?from=publish`), 'review', 'unknown'],
    ['the list, before there was anything to post', goTo(list), 'login_required', 'login_required'],
    ['another page', goTo('https://creator.douyin.com/home'), 'review', 'review'],
    ['a notice of success', window => window.emit('info', 'KESTO_SUCCESS_NOTICE'), 'review', 'unknown'],
  ]
  for (const [what, happens, from, to] of cases) {
    const isActive = from === 'uploading' || from === 'submitting'
    const publish = async (run: PublishRun) => {
      const { id } = await run.openPage('https://creator.douyin.com/upload')
      run.update({ status: from, uploadSession: id })
      if (isActive) await run.wait(FOREVER)
    }
    const { host, deliveries, windows, state } = fakeHost([{}], { publish, check })
    host.accounts.addresses = () => ({ login: 'https://login', home: 'https://home', posted: [list] })
    const queue = new PublishQueue(host)
    queue.open()
    await until(what, () => deliveries[0]!.status === from && queue.active.size === Number(isActive))
    state.diskFull = what === 'a request'
    happens(windows[0]!)
    state.diskFull = false
    if (from !== to) await until(what, () => deliveries[0]!.status === to)
    assert.equal(deliveries[0]!.status, to, what)
    await queue.close()
  }
})

test('once a post has left, another follows only where the platform has refused it', async () => {
  const publish = async (run: PublishRun) => {
    await run.openPage('https://creator.douyin.com/upload')
    run.update({ status: 'unknown', message: '标题含敏感词' })
  }
  const { host, deliveries, windows } = fakeHost([{}], { publish, check })
  const queue = new PublishQueue(host)
  queue.open()
  await until('the end of our own', () => deliveries[0]!.status === 'unknown' && !queue.active.size)
  const [window] = windows
  const isHeld = (posted: FakeWindow['posted']) => {
    let held = false
    window!.posted = posted
    window!.emit('posting', () => {
      held = true
    })
    return held
  }
  assert.equal(isHeld('sent'), true)
  assert.equal(deliveries[0]!.message, '标题含敏感词')
  assert.equal(isHeld('refused'), false)
  await until('the user is told', () => /可能已经在抖音页面上发布/.test(deliveries[0]!.message))
  await queue.close()
})

test('what its user posts on the page and the platform refuses waits for them again, if nothing else is open', async () => {
  const attempt = { attemptId: 'ours', startedAt: 1 }
  const cases: [before: string, values: Partial<Delivery>, posted: FakeWindow['posted'], to: DeliveryStatus][] = [
    ['nothing', { status: 'review' }, undefined, 'review'],
    ['one of ours that was refused', { status: 'submitting' }, 'refused', 'review'],
    [
      'one of which nobody knows',
      { status: 'unknown', publishAttempt: attempt as PublishAttempt },
      undefined,
      'unknown',
    ],
  ]
  for (const [before, values, posted, to] of cases) {
    const publish = async (run: PublishRun) => {
      const { id } = await run.openPage('https://creator.douyin.com/upload')
      run.update({ uploadSession: id, uploadWorkId: run.delivery.workId, ...values })
      if (values.status === 'submitting') run.update({ status: 'unknown' })
    }
    const { host, deliveries, windows } = fakeHost([{}], { publish, check })
    const queue = new PublishQueue(host)
    queue.open()
    await until(before, () => windows.length > 0 && !queue.active.size)
    const [window] = windows
    window!.posted = posted
    window!.emit('posting')
    await until('the user is told', () => /可能已经在抖音页面上发布/.test(deliveries[0]!.message))
    window!.emit('refused')
    const { status, message, preparedForReview, publishAttempt } = deliveries[0]!
    assert.equal(status, to, before)
    if (to === 'review') assert.match(message, /抖音没有接受/)
    const isFree = to === 'review'
    assert.deepEqual([preparedForReview === true, !publishAttempt], [isFree, isFree], before)
    await queue.close()
  }
})

test('a post of which the user told the end keeps no place in its account', async () => {
  const unsure = async (run: PublishRun) => {
    await run.openPage('https://creator.douyin.com/upload')
    run.update({ status: run.delivery.id === '1' ? 'unknown' : 'published' })
  }
  const { host, statuses, windows, deliveries } = fakeHost([{}, { status: 'canceled' }, { status: 'canceled' }], {
    publish: unsure,
    check,
  })
  const queue = new PublishQueue(host)
  queue.open()
  await until('the question', () => statuses()[0] === 'unknown' && !queue.active.size)
  await windows[0]!.close()
  host.records.update('1', { status: 'published' })
  for (const delivery of deliveries.slice(1)) delivery.status = 'queued'
  queue.wake()
  await until('the others', () => statuses().join() === 'published,published,published')
  await queue.close()
})

test('an account that was asked to wait goes on, however late its page says who is there', async () => {
  const { host, statuses, state, deliveries } = fakeHost([{ status: 'interrupted' }], publisher())
  const { inspect } = host.accounts
  let looks = 0
  host.accounts.inspect = async (...where) =>
    ++looks < 4 ? { loggedIn: false, loggedOut: false, name: '' } : inspect(...where)
  state.loggedIn = true
  const queue = new PublishQueue(host, () => recovery.schedule())
  const recovery = new Recovery(host, queue)
  queue.open()
  queue.windows.pause(deliveries[0]!, 'gone')
  queue.windows.pauses()[0]!.retryAt = 0
  host.records.update('1', { status: 'queued' })
  queue.wake()
  await until('it is published', () => statuses().join() === 'published')
  recovery.stop()
  await queue.close()
})

test('a login with the name of somebody who was refused lets a work go on only if no id told them apart', async () => {
  const old = { status: 'login_required', platformName: '岚岚', refusedLogin: '小岚' } as const
  for (const [platformUserId, asked, goesOn] of [
    [undefined, false, true], // the account has its new name meanwhile
    ['1001', false, false],
    ['1001', true, true],
  ] as const) {
    const { host, deliveries } = fakeHost([{ ...old, platformUserId }], publisher())
    host.accounts.account = id => ({ id, platform: 'douyin', platformName: '小岚', platformUserId }) as PlatformAccount
    const queue = new PublishQueue(host)
    await queue.openLogin(deliveries[0]!)
    assert.equal(await queue.loginIsBack(deliveries[0]!, '', { asked }), goesOn)
    await queue.close()
  }
})

test('after a restart the user is shown where a waiting delivery logs in', async () => {
  const { host, windows } = fakeHost([{ status: 'login_required' }], publisher())
  const queue = new PublishQueue(host)
  await new Monitor(host, queue).expand('1')
  assert.deepEqual(
    windows.map(({ url, shown }) => [url, shown]),
    [['https://login', true]],
  )
  await queue.close()
})

test('after a restart one word lets go on what waits for accounts that are logged in again', async () => {
  const waiting = { status: 'login_required' } as const
  const { host, statuses, windows } = fakeHost(
    [waiting, waiting, { status: 'interrupted' }, { ...waiting, accountId: 'out' }],
    publisher(),
  )
  const { account } = host.accounts
  host.accounts.account = id => ({ ...account(id), loginStatus: id === 'out' ? 'not_logged_in' : 'logged_in' })
  const queue = new PublishQueue(host)
  const publishing = host.records as unknown as Publishing
  const deliveries = { publishing, credits: host.credits, queue, recovery: new Recovery(host, queue) }
  assert.equal(await resumeAll(deliveries, ['1', '2', '3', '4']), 3)
  await until('three are published', () => statuses().join() === 'published,published,published,login_required')
  assert.ok(windows.every(({ shown }) => !shown))
  await queue.close()
})

test('a post that the user did not find is prepared again, up to the look at it', async () => {
  const { host, deliveries } = fakeHost(
    [
      {
        status: 'interrupted',
        verification: 'user',
        verifiedAt: 2,
        douyinApiSubmission: { attemptId: 'a', startedAt: 1 },
      },
    ],
    { publish: async run => run.update({ status: 'review', reviewReason: 'user' }), check },
  )
  const queue = new PublishQueue(host)
  await new Recovery(host, queue).prepareAgain('1')
  await until('rest', () => !queue.active.size)
  const [delivery] = deliveries
  assert.equal(delivery!.status, 'review')
  assert.equal(delivery!.reviewBeforePublish, true)
  assert.equal(delivery!.douyinApiSubmission, null)
  assert.deepEqual((delivery!.douyinApiSubmissionHistory as object[]).length, 1)
})

test('one that the user had cancelled before waits for them, and is a new attempt all the same', async () => {
  const attempt = { verification: 'user', verifiedAt: 2, publishAttempt: { attemptId: 'a', startedAt: 1 } } as const
  const { host, deliveries } = fakeHost(
    [{ status: 'interrupted', canceledAfterSubmission: true, ...attempt } as Partial<Delivery>],
    { publish: async () => {}, check },
  )
  await new Recovery(host, new PublishQueue(host)).prepareAgain('1', { starts: false })
  const [delivery] = deliveries
  assert.deepEqual([delivery!.status, delivery!.reviewBeforePublish], ['interrupted', true])
  assert.equal(mayCostCredits({ ...delivery!, status: 'canceled', cancelPreviousStatus: 'interrupted' }, false), false)
})
