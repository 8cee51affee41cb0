/** Goods that suppliers have promised for a day that has passed. Their buyer asks for them. */
import { BUYERS } from '../../api/purchasing/duties'
import type { Order } from '../../api/purchasing/hub/records'
import { HUB_ORDER_STATES } from '../../api/purchasing/hub/states'
import { PURCHASE_STATES } from '../../api/purchasing/orders/states'
import { dayText } from '../../api/times'
import type { TodoItems } from '../../api/workbench/todos'
import type { InCompany } from '../base/lists'
import { firstOf, type Waiting } from '../base/subsystem'
import { PURCHASES } from './orders/orders'

export const latePurchases: Waiting<'late'> = {
  type: 'late',
  icon: '⏳',
  name: '采购逾期未到',
  title: '过了交期还没有到齐的采购，请催供应商；不会再来的，登记「不再到货」',
  sub: '有采购逾期未到',
  right: BUYERS,
  async find(reading, most) {
    const late = [...(await lateInStores(reading)), ...(await lateInHub(reading))]
    return firstOf(
      late.toSorted((a, b) => a.due.localeCompare(b.due)),
      most,
      (item) => item,
    )
  },
}

/** Where no day was agreed on, the buyer asks after a week. */
const PATIENCE = 7

async function lateInStores(reading: InCompany): Promise<TodoItems['late'][]> {
  return (await PURCHASES.open(reading)).flatMap(({ no, vendor, mat: goods, st, at, due }) => {
    // The record then names the day of the order.
    const isAgreed = due !== at
    const isLate = PURCHASE_STATES[st].awaited && due < dayText(isAgreed ? 0 : -PATIENCE)
    return isLate ? [{ no, vendor, goods, due, ...(!isAgreed && { undated: true as const }) }] : []
  })
}

async function lateInHub({ sql, session }: InCompany): Promise<TodoItems['late'][]> {
  const rows = await sql<{ data: string }>`select data from hub_orders
    where company = ${session.company} and is_full = 0 and late_after < ${dayText()}`
  return rows.flatMap(({ data }) => {
    const { no, sup: vendor, st, items, expectDate, shipments }: Order = JSON.parse(data)
    // What the supplier has sent since comes on its own day.
    const due = [expectDate, ...shipments.map(({ eta }) => eta)].sort().at(-1)!
    const goods = items.map(({ name }) => name).join('、')
    return HUB_ORDER_STATES[st].over || due >= dayText() ? [] : { no, vendor, goods, due, hub: true }
  })
}
