/*
 * Saves two copies of a demonstration order without receipts or payments, one marked as ended and
 * one not, runs the upgrade over both and reads them back. The ended one has to count as full with
 * nothing in transit, while the other has to stand at 待验收, which shows that the upgrade tells them
 * apart.
 */
import { expect, test } from 'vitest'
import { orderFigures } from '../../api/purchasing/hub/figures'
import { OTHER_COMPANY, shareTestApp } from '../testing/app'
import { demoFiles } from './hub/demo'
import { fileOf, orderByNumber, saveOrder } from './hub/records'
import { nameOrdersThatAreOver } from './upgrades'

const app = await shareTestApp()
const session = { company: OTHER_COMPANY, user: 1, name: '岚峪' }

test('an order that was over before it had a state of its own still awaits nothing', async () => {
  await app.database.change(async (given) => {
    const change = { ...given, session }
    const order = { ...demoFiles()[0]!.order, pays: [] }
    const ended = { date: '2026-01-05', by: '王海' }
    for (const each of [
      { ...order, no: 'PO-8', ended },
      { ...order, no: 'PO-9' },
    ])
      await saveOrder(change, { order: each, receipts: [], payments: [] })
    await nameOrdersThatAreOver(change)
    expect(orderFigures(await fileOf(change, 'PO-8'))).toMatchObject({ isFull: true, transitQty: 0 })
    expect((await orderByNumber(change, 'PO-9'))!.st).toBe('待验收')
  })
})
