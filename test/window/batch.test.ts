import assert from 'node:assert/strict'
import { test } from 'node:test'
import { signIn } from '../../dev/stand-ins/account/sign-in.ts'
import { startServices } from '../../dev/stand-ins/account/start.ts'
import { askControl } from '../../dev/stand-ins/account/workshop.ts'
import { pictures } from '../../dev/stand-ins/models/talk.ts'
import type { Operation, TaskStatus } from '../../src/shared/tasks/task.ts'
import { dataFolder } from './application.ts'
import { launch, type Process } from './process.ts'

pictures.small = true

test('three videos are ordered with one click; killed in the middle, they are finished and paid once', async t => {
  let running: Process | undefined
  t.after(() => running?.kill()) // before its folder goes
  const folder = dataFolder(t)
  const { origin, stop } = await startServices({ faults: true })
  t.after(stop)

  let { page } = (running = await launch(folder, origin))
  await signIn(page)
  await page.click('[data-creator=autopilot-new]')
  await page.fill('dialog textarea', '手冲咖啡的三个误区')
  await page.selectOption('dialog [aria-label=目标时长]', '15', { force: true })
  await page.selectOption('dialog [aria-label=创作数量]', '3', { force: true })
  await page.click('dialog footer .primary:enabled')

  const reached = (operation: Operation, status: TaskStatus, count = 1) =>
    page.waitForFunction(
      ([operation, status, count]) => {
        const { tasks } = window.vocaretLive.resources
        const own = tasks.filter(task => task.operation === operation && task.status === status && !task.internal)
        return own.length >= count
      },
      [operation, status, count] as const,
    )
  /** Waits for each step by itself: each may take its time. */
  const made = async (video: number) => {
    for (const operation of ['speech', 'talk', 'render'] as const) await reached(operation, 'succeeded', video)
  }
  const again = async () => {
    await running!.kill()
    ;({ page } = running = await launch(folder, origin))
  }
  // In the middle of the first talking video, and again of the second one's composition.
  await reached('talk', 'running')
  await again()
  await made(1)
  await reached('talk', 'succeeded', 2)
  await reached('render', 'running')
  await again()
  await made(2)
  await made(3)
  await reached('autopilot-batch', 'succeeded')
  await page.waitForFunction(() => document.querySelectorAll('.creations li').length === 3)
  const done = await page.evaluate(() =>
    window.vocaretLive.resources.tasks.filter(({ internal }) => !internal).map(({ operation }) => operation),
  )
  const counted = Object.fromEntries(
    ['write', 'speech', 'talk', 'render'].map(one => [one, done.filter(other => other === one).length]),
  )
  assert.deepEqual(counted, { write: 3, speech: 3, talk: 3, render: 3 })
  const { ledger } = await askControl(origin, 'insight')
  const paid = ledger.flatMap(({ kind, reference }) => (kind === 'TASK_DEBIT' ? reference : []))
  assert.equal(new Set(paid).size, paid.length, 'nothing was paid for twice')
})
