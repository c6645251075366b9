import assert from 'node:assert/strict'
import { test } from 'node:test'
import { aDelivery } from '../../../../test/platforms/delivery.ts'
import type { Delivery } from '../../../shared/publishing/delivery.ts'
import { personOf, strangerIssue } from './person.ts'

const X = { platformUserId: '1001', platformName: '小满说茶' }
const Y = { platformUserId: '1002', platformName: '山野骑行' }
const nameOf = ({ platformName }: Partial<typeof X>) => ({ platformName })
const seen = ({ platformUserId, platformName = '' }: Partial<typeof X>) => ({
  loggedIn: true,
  loggedOut: false,
  name: platformName,
  platformUserId,
})

test('a work goes to its person, however they and others are called', () => {
  const cases: [
    what: string,
    made: Partial<Delivery>,
    account: Partial<typeof X>,
    there: Partial<typeof X>,
    ok: boolean,
  ][] = [
    ['them', X, X, X, true],
    ['them, with a new name', X, X, { ...X, platformName: '小满喝茶' }, true],
    ['a namesake', X, X, { ...Y, platformName: X.platformName }, false],
    [
      'a namesake, by the id that the account has learnt since',
      nameOf(X),
      X,
      { ...Y, platformName: X.platformName },
      false,
    ],
    [
      'a namesake, by the id that the services told',
      { douyinApiUid: '1001' },
      nameOf(X),
      { ...X, platformUserId: '1002' },
      false,
    ],
    [
      'no id, the name that the account has now',
      nameOf(X),
      { platformName: '小满喝茶' },
      { platformName: '小满喝茶' },
      true,
    ],
    ['no id, another name', nameOf(X), nameOf(X), nameOf(Y), false],
    ['whoever the account has become since', X, nameOf(Y), nameOf(Y), false],
  ]
  for (const [what, made, account, there, ok] of cases)
    assert.equal(strangerIssue(personOf(aDelivery(made), account), seen(there)) === undefined, ok, what)
})
