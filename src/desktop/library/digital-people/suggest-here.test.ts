import assert from 'node:assert/strict'
import test from 'node:test'
import { PRICES } from '../../../../dev/stand-ins/account/prices.ts'
import { openWorkshop } from '../../../../dev/stand-ins/account/workshop.ts'
import { defaultPerson } from '../../../shared/library/avatar-profile.ts'
import { localCharging } from '../../local/charge.ts'
import { cloudDevice } from '../../models/cloud-device.ts'
import { suggest } from './create.ts'
import { avatarKinds } from './kinds.ts'

test('the language model of this machine invents a person, at the price that was agreed to', async t => {
  const { engine, insight } = await openWorkshop(t, avatarKinds)
  const metering = localCharging({
    device: 'this machine',
    capabilityOf: () => 'AVATAR_PROFILE',
    prepareInference: async () => {},
    save: engine.save,
  })
  let says = ''
  const answer = async () => ({ usage: {}, choices: [{ message: { content: says } }] })
  engine.localManager = {
    ...cloudDevice,
    metering,
    authorized: run => run(),
    routeFor: () => ({ executionMode: 'local', billingMode: 'local_metered', routingVersion: 1 }),
    request: async task => (await metering.inference(task, 'question', 'small', answer)) as never,
  }
  const ask = async (content: string, priceVersion = PRICES.version) => {
    says = content
    const { id } = await suggest(engine, { projectId: 'p', priceVersion, configVersion: 1 })
    await engine.inflight.get(id)?.catch(() => {})
    const { status, name, message } = engine.find('avatar-profile', id)!
    const paid = (await insight()).ledger.filter(({ kind }) => kind === 'TASK_DEBIT').length
    return [status, name ?? message, paid]
  }
  const person = defaultPerson()
  const strange = JSON.stringify({ name: '林夏', person: { ...person, gender: 'OTHER' } })
  assert.deepEqual(await ask('', PRICES.version + 1), ['failed', '人物方案费用已变化，请重新打开后确认', 0])
  assert.deepEqual(await ask(strange), ['failed', '请完善性别', 0])
  assert.deepEqual(await ask(`\`\`\`json\n${JSON.stringify({ name: '林夏', person })}\n\`\`\``), [
    'succeeded',
    '林夏',
    1,
  ])
})
