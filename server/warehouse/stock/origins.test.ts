/*
 * Checks which purchases a work order's material is traced to, by booking real receipts and issues
 * and then reading the recorded uses back. Both tests share one app and company, so each keeps to
 * a material code of its own. Within a test every issue uses up stock, so the expected origins
 * depend on the order of the calls.
 */
import { expect, test } from 'vitest'
import { dayText } from '../../../api/times'
import { COMPANY, shareTestApp } from '../../testing/app'
import { newStore } from '../../testing/materials'
import { originsFor } from './origins'
import { bookStock } from './stock'

const app = await shareTestApp()
const session = { company: COMPANY, user: 1, name: '' }
const paper = { sku: 'X-1', wh: 'WH-01', unit: '张', fresh: { name: '试样纸' } }

const buy = (no: string, qty: number, goods = paper) =>
  app.database.change(({ sql }) =>
    bookStock({ sql, session }, [{ ...goods, qty, paid: 0 }], {
      as: 'purchase',
      rel: `${no} 质检合格入库`,
      serves: { kind: 'purchase', no },
    }),
  )
/** From which purchases a work order got what it took. */
async function usedBy(wo: string, qty: number, goods = paper) {
  await app.database.change(({ sql }) =>
    bookStock({ sql, session }, [{ ...goods, qty: -qty }], {
      as: 'issue',
      no: `PL-${wo}`,
      rel: `${wo} 生产领料`,
      serves: { kind: 'work', no: wo },
    }),
  )
  return originsFor({ sql: app.database.sql, session }, { usedBy: wo, sku: goods.sku, paper: `PL-${wo}` })
}

test('a work order knows the purchases that its material came with, also by the batch that was used', async () => {
  await buy('PO-A', 100)
  await buy('PO-B', 40)
  // Leaves 40 of PO-A, so the next 50 take those and 10 of PO-B.
  expect(await usedBy('WO-A', 60)).toEqual(['PO-A'])
  expect(await usedBy('WO-B', 50)).toEqual(['PO-A', 'PO-B'])

  await buy('PO-C', 20)
  // The quantity must equal PO-C's receipt: naming a batch picks the newest unnamed receipt of
  // just that size.
  const batch = { sku: paper.sku, qty: 20, batch_no: 'L-C', exp_date: dayText(9) }
  expect((await app.call('POST /inv/batch/in', { token: app.admin, body: batch })).ok).toBe(true)
  expect(await usedBy('WO-C', 15)).toEqual(['PO-C'])
  // Only 5 of the batch are left, so the other 5 come from PO-B, the oldest without a batch.
  expect(await usedBy('WO-D', 10)).toEqual(['PO-C', 'PO-B'])
})

test('goods that are carried from store to store, in parts too, keep their purchase', async () => {
  const must = async (road: string, body: object): Promise<any> => {
    const reply = await app.call(`POST /wms/${road}`, { token: app.admin, body })
    expect(reply).toMatchObject({ ok: true })
    return reply.data
  }
  const film = { ...paper, sku: 'X-2', fresh: { name: '试样膜' } }
  const stores = []
  for (const name of ['东仓', '西仓']) stores.push((await must('warehouse/save', newStore(name, '原料'))).id)
  const [east, west] = stores.map((wh) => ({ ...film, wh })) as [typeof film, typeof film]
  await buy('PO-A', 100, film)
  await buy('PO-B', 100, east)
  await buy('PO-C', 100, west)
  const sent = { sku: film.sku, fromWh: east.wh, toWh: west.wh, qty: 80, toLoc: '', note: '' }
  const { no } = await must('move/send', sent)
  // The 80 on their way don't count as west's yet; 70 of PO-C remain.
  expect(await usedBy('WO-E', 30, west)).toEqual(['PO-C'])
  await must('move/receive', { no, qty: 50 })
  // The 30 that weren't received return to east, which then holds 20 + 30 = 50 of PO-B.
  await must('move/receive', { no, back: true })
  expect(await usedBy('WO-F', 50, east)).toEqual(['PO-B'])
  // Carried goods keep their age, so PO-B's 50 leave west before the younger PO-C.
  expect(await usedBy('WO-G', 50, west)).toEqual(['PO-B'])
  expect(await usedBy('WO-H', 70, west)).toEqual(['PO-C'])
  expect(await usedBy('WO-I', 100, film)).toEqual(['PO-A'])
})
