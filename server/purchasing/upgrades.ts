/** Brings records of older versions up to date. */
import { toCents } from '../../api/money'
import type { Order } from '../../api/purchasing/hub/records'
import type { HubOrderState } from '../../api/purchasing/hub/states'
import type { Upgrade } from '../base/upgrades'
import { bookInUpgrade } from '../finance/ledger/old-entries'
import { SUPPLIER_PAYMENTS } from './hub/records'

/** An order that was over once had the state of one whose goods had all been accepted. */
export const nameOrdersThatAreOver: Upgrade = async ({ sql, session }) => {
  const st: HubOrderState = '不再到货'
  const stored = await sql<{ no: string; data: string }>`
    select no, data from hub_orders where company = ${session.company} and data like '%"ended":{%'`
  for (const { no, data } of stored) {
    const order: Order = { ...JSON.parse(data), st }
    await sql`update hub_orders set st = ${st}, data = ${JSON.stringify(order)}
      where company = ${session.company} and no = ${no}`
  }
}

/** An offset was once booked with the payment that followed it. */
export const bookOffsets: Upgrade = async (change) => {
  for (const { no, sup, offset } of await SUPPLIER_PAYMENTS.open(change))
    if (offset)
      await bookInUpgrade(change, {
        source: 'payment',
        summary: `预付款冲抵 ${no} ${sup}`,
        debit: '2202',
        credit: '1123',
        cents: toCents(offset),
      })
}
