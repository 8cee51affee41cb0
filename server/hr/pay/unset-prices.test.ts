/*
 * Checks how a step without a price differs from one whose price is 0. Each test reports work in a
 * plant of its own and compares two readings of it: margins against the pay basis, or the plant's
 * wages against those from pieceWork. People are enrolled first, since pieceWork reckons only for
 * the employees it is given.
 */
import { expect, test } from 'vitest'
import { thisMonth } from '../../../api/times'
import { sum } from '../../../api/money'
import { employeesOf } from '../../org/employees'
import { shareTestApp } from '../../testing/app'
import { openPlant } from '../../testing/plant'
import { pieceWork } from './piece-work'

const app = await shareTestApp()

test('pay and margins name the steps that were paid before anybody had set their price', async () => {
  const { post, get, dispatch, order } = await openPlant(app, 7160)
  await post('/hr/emp/enrol')
  // The shelf's routing says what cutting pays; nobody has said it of welding.
  for (const [made, name] of [
    ['货架', '裁切'],
    ['托盘', '焊接'],
  ] as const) {
    // prettier-ignore
    const no = await dispatch(made, 100, name)
    const [{ id }] = (await order(no)).ops
    await post('/prod/op/start', { no, id }, 'manager')
    await post('/prod/op/report', { no, id, qty: 100 }, 'manager')
  }
  expect(await get('/prod/wo/margins')).toMatchObject({
    unset: ['焊接'],
    rows: [{ operations: 12 }, { operations: 50 }],
  })
  const basis = await get(`/hr/pay/basis?month=${thisMonth()}`)
  expect(basis.flatMap(({ unset = [] }: { unset?: string[] }) => unset)).toEqual(['焊接'])
})

test('a price of 0 is a price: whoever works there has a salary', async () => {
  // Both rates are 0, but only the first step is also marked unpaid: 100 pieces there earn 0,
  // while 100 at the second still earn 12.
  const steps = [
    { rate: 0, unpaid: true },
    { name: '装配', rate: 0 },
  ]
  const { post, inside, ways, wages } = await openPlant(app, 7161, '货架', steps)
  await post('/hr/emp/enrol')
  const earned = () =>
    inside(async (change) => {
      const employees = await employeesOf(change.sql, change.session.company)
      const workOf = await pieceWork(change, thisMonth(), employees)
      return sum(employees, ({ no }) => workOf(no).wages)
    })
  await ways.工序报工(100, '', 1)
  expect([await wages(), await earned()]).toEqual([0, 0])
  await ways.工序报工(100, '', 2)
  expect([await wages(), await earned()]).toEqual([12, 12])
  // In the library, it is one for any unit.
  await post('/routing/save', { name: '装配', wage_type: 'piece', unit: 'kg', wage: 0 })
  // The total stays at 12 instead of rising to 24, because the 0 saved for 装配 now counts as its
  // price.
  await ways.工序报工(100, '', 2)
  expect([await wages(), await earned()]).toEqual([12, 12])
})
