/*
 * Puts a company's stock into a state that today's code wouldn't leave, runs the upgrades over it
 * one by one, and reads back what they made of it. The setup fills the tables through the usual
 * functions, then overwrites or deletes by SQL what the upgrades have to restore. The figures
 * checked at the end follow from the few quantities entered there.
 */
import { expect, test } from 'vitest'
import type { WorkOrder } from '../../api/production/orders/work-orders'
import { shareWhatLiesAtLine } from '../production/orders/shared-at-line'
import { WORKORDERS } from '../production/orders/records'
import { shareTestApp } from '../testing/app'
import { openCompany } from '../testing/company'
import { material } from '../testing/materials'
import { stockShelf } from '../testing/shelf'
import { receiveBatch, usersOfBatch } from './batches'
import { MATERIALS } from './materials'
import { sharesFor } from './shares'
import { stockCents } from './values'
import {
  batchesWithinStores,
  forgetLineSideLines,
  goodsAtTheirStores,
  placeGoods,
  recordsOfBatches,
  valueStock,
} from './upgrades'
import { addDocument } from './document-log'
import { stockAt } from './stock-rows'

const app = await shareTestApp()

test('an older stock gets its shares, its value, and batches that fit into it', async () => {
  const { inside } = await openCompany(app, 940)
  const upgrade = (run: typeof valueStock) =>
    app.database.change((change) => run({ ...change, session: { company: 940 } }))
  const [sku, unit] = ['M', '公斤']
  await inside(async (change) => {
    const { sql, session } = change
    await MATERIALS.put(change, material({ sku, unit, name: '胶', price: 5, min: 30 }))
    const fresh = { name: '胶', unit, min: 30 }
    await stockShelf(change, [{ sku, wh: 'WH-01', qty: 90, fresh }, { sku, wh: 'WH-05', qty: 50, fresh }]) // prettier-ignore
    await sql`update stock set loc = '' where company = ${session.company} and wh = 'WH-05'`
    // Without rows here stockCents answers 0, so the value checked below has to come from an
    // upgrade.
    await sql`delete from stock_values where company = ${session.company}`
    for (const [batch_no, qty] of [['L1', 100], ['L2', 50]] as const) await receiveBatch(change, { sku, qty, batch_no }) // prettier-ignore
    await sql`update batch_moves set rel = 'PK-1 WO-1 生产领料' where company = ${session.company} and batch_no = 'L2'`
    // Nothing was shelved in WH-02, so an origin found at WH-01 afterwards has been moved there.
    await sql`update goods_origins set wh = 'WH-02' where company = ${session.company}`
    await addDocument(change, { kind: '出库', mat: '胶', sku, qty: 60, unit, loc: '', rel: '', st: '' })
    const order = { no: 'WO-1', order: 'SO-1', st: '生产中', ops: [], atLine: { [sku]: 20 } }
    await WORKORDERS.put(change, order as unknown as WorkOrder)
  })
  const ofStock = [
    forgetLineSideLines,
    batchesWithinStores,
    valueStock,
    goodsAtTheirStores,
    recordsOfBatches,
    placeGoods,
  ]
  // One after the other, so that each finds what the former left.
  for (const run of [shareWhatLiesAtLine, ...ofStock]) await upgrade(run)
  await inside(async (change) => {
    expect(await sharesFor(change, 'WO-1')).toEqual([{ sku, wo: 'WO-1', qty: 20, order_no: 'SO-1' }])
    expect(await WORKORDERS.get(change, 'WO-1')).not.toHaveProperty('atLine')
    expect(await stockAt(change, sku, 'WH-05')).toMatchObject({ min: 0, loc: '待分配' })
    // 90 + 50 shelved, less the 20 at the line for WO-1, are 120, at a price of 5, which is 500
    // cents.
    expect(await stockCents(change)).toBe(120 * 500)
    // The batch's user comes from the text of its move, "PK-1 WO-1 生产领料".
    expect(await usersOfBatch(change, 'L2')).toEqual([{ usedBy: 'WO-1', sku }])
    const { sql, session } = change
    expect(
      await sql`select wh, qty from goods_origins where company = ${session.company} and qty > 0`,
    ).toEqual([{ wh: 'WH-01', qty: 90 }])
    // The 100 + 50 received come down to 90, as much as WH-01 holds. The missing 60 all come off
    // L1, received first.
    expect(
      await sql`select batch_no, qty from batches where company = ${session.company} order by id`,
    ).toEqual([
      { batch_no: 'L1', qty: 40 },
      { batch_no: 'L2', qty: 50 },
    ])
  })
})
