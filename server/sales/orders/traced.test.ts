import { expect, test } from 'vitest'
import { demoWorkOrders } from '../../production/orders/demo'
import { WORKORDERS } from '../../production/orders/records'
import { OTHER_COMPANY, shareTestApp } from '../../testing/app'
import { bookStock } from '../../warehouse/stock'
import { addCustomer } from '../customers/parties'

const app = await shareTestApp()
const token = await app.signIn('admin', OTHER_COMPANY)
const session = { company: OTHER_COMPANY, user: 1, name: '岚峪' }

test('goods left over from a work order are found in the trace of the customer who got them', async () => {
  const [first, second] = await app.database.change(async ({ sql }) => {
    const change = { sql, session }
    const [work] = demoWorkOrders()
    for (const [no, qty] of [
      ['WO-甲', 30],
      ['WO-乙', 20],
    ] as const) {
      // prettier-ignore
      await WORKORDERS.put(change, { ...work!, no, order: '', cus: '李老板' })
      const line = { sku: 'FG-1', wh: 'WH-02', qty, unit: '盒', fresh: { name: '礼盒' }, paid: 0 }
      await bookStock(change, [line], { as: 'other', rel: '完工入库', serves: { kind: 'work', no } })
    }
    return [await addCustomer(change, { name: '李老板' }), await addCustomer(change, { name: '周公司' })]
  })
  const ship = async (party: string, qtyN: number) => {
    const goods = { sku: 'FG-1', whId: 'WH-02', loc: '', qtyN, qty: `${qtyN} 盒`, amount: 0 }
    const body = { party, order: '', ...goods, carrier: '', st: '已发货', confirmed: true }
    return (await app.call('POST /sales/shipment/save', { token, body })).data as { no: string }
  }
  await ship(first!.id, 25)
  const { no } = await ship(second!.id, 10)

  const shipped = async (wo: string) =>
    (await app.call(`GET /sales/shipped?order=&wo=${encodeURIComponent(wo)}`, { token })).data
  expect(await shipped('WO-甲')).toMatchObject([{ no, cus: '周公司' }, { cus: '李老板' }])
  expect(await shipped('WO-乙')).toMatchObject([{ no }])
  for (const kw of ['周公司', no]) {
    const { rows } = (await app.call(`GET /prod/wo/names?kw=${encodeURIComponent(kw)}`, { token })).data!
    expect(rows.map((row: { no: string }) => row.no).sort()).toEqual(['WO-乙', 'WO-甲'])
  }
})
