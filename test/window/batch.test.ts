import assert from 'node:assert/strict'
import { test } from 'node:test'
import { signIn } from '../../dev/stand-ins/account/sign-in.ts'
import { startServices } from '../../dev/stand-ins/account/start.ts'
import { askControl } from '../../dev/stand-ins/account/workshop.ts'
import { pictures } from '../../dev/stand-ins/models/talk.ts'
import { dataFolder } from './application.ts'
import { reached, tasksOf } from './making.ts'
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
  await page.selectOption('dialog [aria-label=批量口播质量]', 'standard', { force: true }) // in small pictures
  await page.click('dialog footer .primary:enabled')

  const again = async () => {
    await running!.kill()
    ;({ page } = running = await launch(folder, origin))
  }
  // In the middle of the first talking video, and again of the second one's composition.
  await reached(page, { operation: 'talk', status: 'running' })
  await again()
  await reached(page, { operation: 'render', status: 'succeeded' })
  await reached(page, { operation: 'render', status: 'running' })
  await again()
  await reached(page, { operation: 'autopilot-batch', status: 'succeeded' })
  await page.waitForFunction(() => document.querySelectorAll('.creations li').length === 3)
  const done = (await tasksOf(page)).filter(({ internal }) => !internal)
  const counted = Object.fromEntries(
    ['write', 'speech', 'talk', 'render'].map(one => [one, done.filter(({ operation }) => operation === one).length]),
  )
  assert.deepEqual(counted, { write: 3, speech: 3, talk: 3, render: 3 })
  const { ledger } = await askControl(origin, 'insight')
  const paid = ledger.flatMap(({ kind, reference }) => (kind === 'TASK_DEBIT' ? reference : []))
  assert.equal(new Set(paid).size, paid.length, 'nothing was paid for twice')
})
