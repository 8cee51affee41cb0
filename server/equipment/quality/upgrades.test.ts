/*
 * Builds a company whose returned goods are partly waiting and partly failed, removes the rows
 * that keep them, and lets the two upgrades work them out again from the older records. The order
 * of the upgrades matters: `keepDoubtful` inserts the rows, and `batchesOfKept` then fills in
 * their empty batch.
 */
import { expect, test } from 'vitest'
import { shareTestApp } from '../../testing/app'
import { openCompany } from '../../testing/company'
import { material } from '../../testing/materials'
import { keptOf } from '../../warehouse/stock/kept'
import { usableRowsOf } from '../../warehouse/stock/usable'
import { batchesOfKept, keepDoubtful } from './upgrades'

const app = await shareTestApp()

test('what came back or had failed before the upgrade stays kept, without what was thrown away since', async () => {
  const { inside, post, get } = await openCompany(app, 7990)
  const { sku } = await post('/mat/save', material({ name: '瓷罐', unit: '只' }))
  const paper = (kind: string, qty: number, order = '') =>
    post('/wms/doc/book', { kind, sku, wh: 'WH-02', qty, loc: '', rel: '', by: '', order })
  const { id: party } = await post('/bizdata/customer/save', { n: '茶庄', type: '', contact: '', ph: '', addr: '', term: '', note: '', credit: 0 }) // prettier-ignore
  await paper('入库', 200)
  await post('/inv/batch/in', { sku, qty: 200, batch_no: '春茶' })
  const goods = { party, order: '', sku, whId: 'WH-02', loc: '', amount: 0, carrier: '', st: '已发货' }
  for (const qty of [40, 30]) {
    const { no } = await post('/sales/shipment/save', { ...goods, qtyN: qty, qty: `${qty} 只` })
    await paper('入库', qty, no)
  }
  // The newest order comes first, which is the return of 30: 18 pass and 12 fail. The 40 stay
  // without a verdict.
  const [{ id }] = (await get('/qc/insp/list')).list
  await post('/qc/insp/submit', { id, ok_qty: '18', ng_qty: '12', defect_type: '', note: '' })
  await paper('出库', 5)
  await inside(({ sql }) => sql`delete from kept_goods where company = 7990`)
  for (const upgrade of [keepDoubtful, batchesOfKept])
    await app.database.change((change) => upgrade({ ...change, session: { company: 7990 } }))
  // 40 wait and 12 have failed, but 5 of these are gone.
  expect(await inside((change) => usableRowsOf(change, sku))).toMatchObject([{ qty: 0 }, { qty: 195 - 47 }])
  const kept = await inside((change) => keptOf(change, sku))
  expect(kept.map(({ batch_no }) => batch_no)).toEqual(['春茶', '春茶'])
})
